/*
 * Shows an error as an alert line, beside the means that may clear its cause. The offer to reset
 * health comes from the sender's store and the offer to reconnect from the stream's live fields,
 * so the two appear independently of each other. Dismissing clears the stream's send error.
 */
import { X } from 'lucide-react';
import { useStore as useStoreOf } from 'zustand';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { styleForWords } from '../../foundation/kit/endless-words.ts';
import type { SessionStream } from '../../stream/session-stream.ts';
import { useLive } from '../../stream/use-live.ts';
import type { Sender } from '../send/send.ts';
import { useShownWhenNew } from './card-stack.tsx';
import styles from './send-error-card.module.css';

interface SendErrorCardProps {
  error: string;
  stream: SessionStream;
  sender: Pick<Sender, 'store' | 'resetHealth'>;
}

/** The session's one error line, with what would mend it. */
export function SendErrorCard({ error, stream, sender }: SendErrorCardProps) {
  const { healthReset, resetting } = useStoreOf(sender.store);
  const reconnect = useLive(stream.store, fields => fields.authReconnect);
  // The offer belongs to one message. If another error has taken the line meanwhile, the texts
  // differ and the button stays away, as it does when no provider is named.
  const canReset = healthReset?.message === error && healthReset.providerIDs.length > 0;
  // Keyed to the error's text, so a new message counts as new even though the line stays mounted.
  const line = useShownWhenNew<HTMLDivElement>(error);

  return (
    <div ref={line} className={styles.line} role="alert">
      <span className={styles.text} style={styleForWords(error)}>
        ⚠ {error}
      </span>
      {canReset && (
        <Button
          tone="default"
          size="sm"
          title="Reset health and run one bounded probe per affected provider"
          disabled={resetting}
          onClick={() => void sender.resetHealth()}
        >
          {resetting ? 'Resetting…' : 'Reset health'}
        </Button>
      )}
      {reconnect && (
        <Button
          tone="default"
          size="sm"
          title={`Open Accounts to reconnect ${reconnect.label}`}
          onClick={() => stream.openAuthReconnect()}
        >
          Reconnect
        </Button>
      )}
      <IconButton
        label="Dismiss error"
        title="Dismiss"
        icon={<X size={14} />}
        onClick={() => stream.setSendError(null)}
      />
    </div>
  );
}
