import { ArrowDown, ArrowUp, ChevronDown, ChevronUp, Moon } from 'lucide-react';
import type { Ref } from 'react';
import type { TonightVerb } from '../../../shared/cto.ts';
import { boxApi } from '../../foundation/api.ts';
import { IconButton, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { Tag } from '../../foundation/kit/labels.tsx';
import { attempt } from '../attempt.ts';
import styles from '../panel.module.css';
import { ActionButton } from './pieces.tsx';
import type { OverviewData } from './use-overview.ts';

interface TonightProps extends Pick<OverviewData, 'tonight' | 'refreshCards'> {
  ref: Ref<HTMLUListElement>;
  count: number;
  onOpenSettings: () => void;
}

export function TonightSection({ ref, count, tonight, refreshCards, onOpenSettings }: TonightProps) {
  const { tasks, expanded, loading } = tonight;
  const act = (what: string, verb: TonightVerb, thrown?: string) =>
    attempt(what, () => boxApi().ctoTonightAct(verb), { thrown }).then(tonight.refresh);
  function move(from: number, to: number) {
    const ids = tasks.map(({ id }) => id);
    void act(
      'reorder',
      { action: 'reorder', ids: ids.with(from, ids[to]!).with(to, ids[from]!) },
      'reorder tasks',
    );
  }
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
          {!loading && tonight.known && tasks.length === 0 && <li>Nothing queued.</li>}
          {tasks.map(({ id, name, prompt, cls }, at) => (
            <li key={id}>
              <small>{at + 1}.</small>
              <span className={styles.line} title={prompt}>
                {name}
              </span>
              {cls && <Tag size="sm">{cls}</Tag>}
              <IconButton
                label={`Move ${name} earlier`}
                icon={<ArrowUp size={14} />}
                disabled={at === 0}
                onClick={() => move(at, at - 1)}
              />
              <IconButton
                label={`Move ${name} later`}
                icon={<ArrowDown size={14} />}
                disabled={at === tasks.length - 1}
                onClick={() => move(at, at + 1)}
              />
              <ActionButton
                tone="ghost"
                size="sm"
                act={() => act('remove the task', { action: 'remove', id })}
              >
                Remove
              </ActionButton>
            </li>
          ))}
          <li className={styles.foot}>
            <span className={styles.grow}>
              <ActionButton
                size="sm"
                act={() =>
                  act('cancel tonight', { action: 'cancel' }, 'cancel the overnight plan').then(refreshCards)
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
