/*
 * Draws the overnight plan as one list: a row that toggles it, then, when expanded, the tasks in
 * their order and a foot for cancelling. It keeps no state of its own. What it shows comes from
 * `tonight`, and moves, removals and the cancelling go back through that object's methods.
 */
import { ArrowDown, ArrowUp, ChevronDown, ChevronUp, Moon } from 'lucide-react';
import type { Ref } from 'react';
import { IconButton, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { Tag } from '../../foundation/kit/labels.tsx';
import { failureText } from '../../rules/failures.ts';
import styles from '../panel.module.css';
import { ActionButton } from './pieces.tsx';
import { type OverviewData, TONIGHT } from './use-overview.ts';

interface TonightProps extends Pick<OverviewData, 'tonight' | 'refreshCards' | 'decide' | 'deciding'> {
  /**
   * Lets the dashboard focus the list and scroll to it. The `tabIndex` of -1 on the list makes
   * that possible without adding a stop for the Tab key.
   */
  ref: Ref<HTMLUListElement>;
  /**
   * Comes from the CTO state and not from `tasks`, so the toggle can name a number before the
   * tasks have been read.
   */
  count: number;
  onOpenSettings: () => void;
}

export function TonightSection({
  ref,
  count,
  tonight,
  refreshCards,
  decide,
  deciding,
  onOpenSettings,
}: TonightProps) {
  // `move` takes a step: -1 for earlier, 1 for later. With three tasks, the one at 0 can't go
  // earlier and the one at 2 can't go later.
  const { tasks, expanded, loading, move, act } = tonight;
  // An error is told only when there are no tasks, so rows that were read before stay. Removing
  // hands `act` a test for success, that no task in the plan has this id; `every` is true of an
  // empty plan, so it holds for the last task too. Cancelling runs under the key `TONIGHT`, so a
  // decision under that key begun elsewhere disables the button as well, and the cards are read
  // again afterwards.
  return (
    <ul ref={ref} tabIndex={-1} className={styles.list}>
      <li>
        <button
          type="button"
          className={styles.toggle}
          aria-expanded={expanded}
          onClick={() => tonight.expand(!expanded)}
        >
          <Moon size={14} />
          <span className={styles.line}>
            {count} {count === 1 ? 'task' : 'tasks'} queued for tonight{' '}
            {tonight.windowOpen ? '(running now)' : '(window)'}
          </span>
          {tonight.pinned && (
            <Tag size="sm" title="Manual order pinned for this window">
              order pinned
            </Tag>
          )}
          {expanded && loading && <small>Loading…</small>}
          {expanded ? <ChevronUp size={14} /> : <ChevronDown size={14} />}
        </button>
      </li>
      {expanded && (
        <>
          {!loading && tasks.length === 0 && (
            <li>
              {tonight.error ? failureText(tonight.error, "Couldn't load the plan") : 'Nothing queued.'}
            </li>
          )}
          {tasks.map(({ id, name, prompt, cls }, at) => (
            <li key={id}>
              <small>{at + 1}.</small>
              <span className={styles.named}>
                <span className={styles.line} title={prompt}>
                  {name}
                </span>
                {cls && <Tag size="sm">{cls}</Tag>}
              </span>
              <IconButton
                label={`Move ${name} earlier`}
                icon={<ArrowUp size={14} />}
                disabled={at === 0}
                onClick={() => move(id, -1)}
              />
              <IconButton
                label={`Move ${name} later`}
                icon={<ArrowDown size={14} />}
                disabled={at === tasks.length - 1}
                onClick={() => move(id, 1)}
              />
              <ActionButton
                tone="ghost"
                size="sm"
                act={() =>
                  act('remove the task', { action: 'remove', id }, undefined, plan =>
                    plan.tasks.every(task => task.id !== id),
                  )
                }
              >
                Remove
              </ActionButton>
            </li>
          ))}
          <li className={styles.foot}>
            <span className={styles.grow}>
              <ActionButton
                size="sm"
                ariaDisabled={deciding.includes(TONIGHT)}
                act={() =>
                  decide(TONIGHT, () =>
                    act('cancel tonight', { action: 'cancel' }, 'cancel the overnight plan').then(
                      refreshCards,
                    ),
                  )
                }
              >
                Cancel tonight
              </ActionButton>
            </span>
            <button
              type="button"
              className={LINK_BTN}
              title="Overnight budget & forecast live in Settings → Adaptive CTO → Behavior"
              onClick={onOpenSettings}
            >
              budget & forecast in ⚙
            </button>
          </li>
        </>
      )}
    </ul>
  );
}
