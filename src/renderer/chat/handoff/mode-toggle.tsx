/*
 * Shows a session's handoff mode as a button and saves the next mode of the cycle when clicked.
 * The mode comes from the shared store, which the request changes before the box answers and
 * restores on failure, so the label moves at once and may move back. A failure stands beside the
 * button for a few seconds.
 */
import { ArrowLeftRight } from 'lucide-react';
import { useEffect } from 'react';
import type { HandoffMode } from '../../../shared/handoff.ts';
import { UPDATE_BOX_NOTE_TEXT } from '../../foundation/kit/notes.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { isUnknownChannelError } from '../../rules/failures.ts';
import { nextHandoffMode, normalizeHandoffMode } from './handoff.ts';
import styles from './mode-toggle.module.css';
import { useHandoffStore } from './records.ts';
import { setSessionHandoffMode } from './requests.ts';

const ERROR_SHOWN_MS = 6000;

const MEANINGS: Record<HandoffMode, string> = {
  auto: 'this conversation hands off to a fresh session on its own when it gets long',
  suggest: 'when this conversation gets long it shows a handoff card for you to start',
  off: 'nothing is automatic in this conversation; /handoff still works',
};

const describeHandoffMode = (mode: HandoffMode): string =>
  `Handoff: ${mode} — ${MEANINGS[mode]}. Applies to this conversation only. Click to switch to ${nextHandoffMode(mode)}.`;

/** For a chat's composer: the chat keeps what it shows current. */
export function HandoffModeToggle({ sessionId }: { sessionId: string }) {
  // A session without an entry, or with an unknown mode, counts as "suggest", so its first click
  // asks for "off".
  const mode = useHandoffStore(({ sessions }) => normalizeHandoffMode(sessions.get(sessionId)?.info?.mode));
  const { run, busy, error, clearError } = useAction("Couldn't save handoff mode", () =>
    setSessionHandoffMode(sessionId, nextHandoffMode(mode)).catch(failure => {
      // An unknown channel means the box lacks this call, so the note about updating replaces the
      // raw error.
      throw isUnknownChannelError(failure) ? new Error(UPDATE_BOX_NOTE_TEXT) : failure;
    }),
  );
  useEffect(() => {
    // The cleanup stops the old timer, so a different error gets its full six seconds.
    if (!error) return;
    const timer = setTimeout(clearError, ERROR_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [error, clearError]);

  return (
    <span className={styles.mode}>
      {error && <span role="alert">{error}</span>}
      <button type="button" title={describeHandoffMode(mode)} aria-disabled={busy} onClick={() => void run()}>
        <ArrowLeftRight size={14} />
        <span>
          <span className={styles.word}>Handoff: </span>
          {mode}
        </span>
      </button>
    </span>
  );
}
