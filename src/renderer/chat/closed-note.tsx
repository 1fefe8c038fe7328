/*
 * Tells whoever is in a chat that the box no longer lists that it isn't open, and offers to go on
 * in a new session. The store says whether the chat is missing; a local timer holds the note back
 * for two seconds.
 */
import { useEffect, useState } from 'react';
import { Button } from '../foundation/kit/buttons.tsx';
import { MeasureColumn } from '../foundation/kit/layout.tsx';
import { useStore } from '../foundation/store/store.ts';
import { withdrawError } from '../stream/action-errors.ts';
import type { SessionStream } from '../stream/session-stream.ts';
import styles from './chat-panel.module.css';
import { goOnInNewSession, isMissing, NOT_OPEN } from './closed-chats.ts';

/** Most that are missing are back before this: nothing moves for them. */
const PATIENCE_MS = 2000;

/** Above the field of a chat that another device has closed. */
export function ClosedNote({ sessionId, stream }: { sessionId: string; stream: SessionStream }) {
  const missing = useStore(() => isMissing(sessionId));
  const [isClosed, setClosed] = useState(false);
  // Back after 1.5 seconds, the timer is cleared and nothing has shown. Back after 3, the cleanup
  // hides the note, withdraws the "not sent" error and lets the next absence wait its full time.
  useEffect(() => {
    if (!missing) return;
    const timer = setTimeout(() => setClosed(true), PATIENCE_MS);
    return () => {
      clearTimeout(timer);
      setClosed(false);
      withdrawError(stream, NOT_OPEN);
    };
  }, [missing, stream]);
  if (!missing || !isClosed) return null;
  return (
    <MeasureColumn>
      <div className={styles.closed} role="status">
        <p>This session isn't open on your box. What you write stays here.</p>
        <Button tone="default" size="sm" onClick={() => goOnInNewSession(sessionId)}>
          Go on in a new session
        </Button>
      </div>
    </MeasureColumn>
  );
}
