/** The buttons of a handoff's card. One runs at a time. */
import { Check } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { HandoffHow, HandoffRecord } from '../../../shared/handoff.ts';
import { Button, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useIsShown } from '../../foundation/use-is-shown.ts';
import styles from './card.module.css';
import { copyHandoffText, openSessionWindow, retryHandoff, rewriteHandoff } from './card-actions.ts';
import { describeRewriteButton, handoffActionsEnabled } from './card-words.ts';
import { describeHandoffError, PINNED_STATES } from './handoff.ts';
import { keptRecord } from './records.ts';

const COPIED_MS = 1500;

/**
 * The `edit-` keys belong to starts that only fill a composer. No button compares itself with
 * them, so during `edit-clear` the buttons in the row rest, but none of them says "Starting…".
 */
type ActionKey = HandoffHow | `edit-${HandoffHow}` | 'copy' | 'rewrite' | 'retry' | 'dismiss' | 'open';

/** A card at the tail leaves when its handoff ends, at the very moment at which its start may fail. */
function keepsItsCard(id: string): boolean {
  // Read from the store at the moment of failure, since the record may have changed after the
  // press. A record that the agent triggered keeps its card in every state, others only in the
  // pinned ones, and an unknown id has no card.
  const record = keptRecord(id);
  return record !== undefined && (record.trigger === 'agent' || PINNED_STATES.has(record.state));
}

/** What fails is told in the card, or in a toast when that is gone. */
export function usePresses(id: string) {
  const [running, setRunning] = useState<ActionKey | null>(null);
  const [notice, setNotice] = useState<string | null>(null);
  const isShown = useIsShown();

  // Every action of a card goes through here. A press during another action is dropped, not
  // queued, and a new one clears the last notice. `running` is reset whether the action succeeds
  // or fails, so the buttons come back in both cases.
  function press(key: ActionKey, act: () => Promise<unknown>): void {
    if (running) return;
    setRunning(key);
    setNotice(null);
    act()
      .catch(error => {
        const message = describeHandoffError(error);
        // Asked only after the action has failed, because the user may have left the chat while it
        // ran.
        if (isShown() && keepsItsCard(id)) setNotice(message);
        else useStore.getState().pushAppToast({ tone: 'error', message });
      })
      .finally(() => setRunning(null));
  }

  /** The pressed button keeps the focus while the others rest. */
  const restOf = (key: ActionKey, isOffered = true) =>
    running === key ? { ariaDisabled: true } : { disabled: running !== null || !isOffered };

  // While `copy` runs, `restOf('copy')` gives ariaDisabled and `restOf('clear')` gives disabled.
  // With nothing running, only `isOffered` decides.
  return { running, notice, press, restOf };
}

interface ActionsProps {
  record: HandoffRecord;
  /**
   * The card calls usePresses once and passes the result down, so that its buttons share one
   * `running`. A call in each button would let two actions run side by side.
   */
  presses: ReturnType<typeof usePresses>;
}

function RewriteButton({ record, presses: { running, press, restOf } }: ActionsProps) {
  // Compared with true itself because readRecord passes this field on unchecked.
  if (record.canRewrite !== true) return null;
  const label = record.rewriteEstimate ? describeRewriteButton(record.rewriteEstimate) : 'Rewrite';
  return (
    <Button
      tone="default"
      hook={styles.rewrite}
      title="Write this handoff again in the conversation itself, re-reading its whole history on its own model"
      {...restOf('rewrite')}
      onClick={() => press('rewrite', () => rewriteHandoff(record.id))}
    >
      {running === 'rewrite' ? 'Rewriting…' : label}
    </Button>
  );
}

export function FailedActions({ record, presses }: ActionsProps) {
  const { running, press, restOf } = presses;
  return (
    <>
      <Button
        tone="default"
        {...restOf('retry')}
        onClick={() => press('retry', () => retryHandoff(record.id))}
      >
        {running === 'retry' ? 'Retrying…' : 'Retry'}
      </Button>
      <RewriteButton record={record} presses={presses} />
    </>
  );
}

/**
 * The card owns the choice between the two places to edit, so starting and editing are handed in,
 * not done here.
 */
interface StartActionsProps extends ActionsProps {
  isChoosing: boolean;
  onStart: (how: HandoffHow) => void;
  onEdit: () => void;
}

/**
 * Drawn for each state that is neither being written, failed nor dismissed. Outside `ready` the
 * start, copy and edit buttons stay visible but disabled, with the tooltip as the reason; a
 * committed handoff with a known successor also gets "Open session".
 */
export function StartActions({ record, presses, isChoosing, onStart, onEdit }: StartActionsProps) {
  const { running, press, restOf } = presses;
  const { state, successorId } = record;
  const isReady = handoffActionsEnabled(record);
  const tooltip = (whenReady?: string) => (isReady ? whenReady : 'Available once the handoff is ready');

  // A count and not a flag, so that another copy restarts the effect's timer. With copies at 0 ms
  // and 1000 ms the count goes from 1 to 2, the first timer is cleared, and the check mark leaves
  // at 2500 ms.
  const [copies, setCopies] = useState(0);
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copies]);
  const copy = async () => {
    await copyHandoffText(record.text);
    // Reached only when the copy has succeeded; a failure goes to `press`, and no check mark
    // appears.
    setCopies(count => count + 1);
  };

  return (
    <>
      <Button
        tone="ghost"
        hook={styles.copy}
        title={tooltip()}
        ariaLabel={copies > 0 ? 'Copied' : undefined}
        {...restOf('copy', isReady)}
        onClick={() => press('copy', copy)}
      >
        <span className={classes(copies > 0 && styles.covered)}>
          {running === 'copy' ? 'Copying…' : 'Copy'}
        </span>
        {copies > 0 && <Check size={16} />}
      </Button>
      <Button
        tone="primary"
        title={tooltip('Replace this conversation with a fresh session that starts from this prompt')}
        {...restOf('clear', isReady)}
        onClick={() => onStart('clear')}
      >
        {running === 'clear' ? 'Starting…' : 'Clear & start'}
      </Button>
      <Button
        tone="default"
        title={tooltip('Open a new session that starts from this prompt; this one keeps going')}
        {...restOf('new-session', isReady)}
        onClick={() => onStart('new-session')}
      >
        {running === 'new-session' ? 'Starting…' : 'Start in new session'}
      </Button>
      <RewriteButton record={record} presses={presses} />
      <span className={styles.links}>
        <button
          type="button"
          className={styles.edit}
          title={tooltip('Put the prompt in a new composer to edit before sending')}
          aria-expanded={isChoosing && isReady}
          disabled={!isReady || running !== null}
          onClick={onEdit}
        >
          Edit first
        </button>
        {state === 'committed' && successorId && (
          <button
            type="button"
            className={LINK_BTN}
            disabled={running !== null}
            onClick={() => press('open', () => openSessionWindow(successorId))}
          >
            {running === 'open' ? 'Opening…' : 'Open session'}
          </button>
        )}
      </span>
    </>
  );
}
