/** What has become of the user's sends, above the composer. */
import { X } from 'lucide-react';
import { useStore as useStoreOf } from 'zustand';
import type { ComposerController } from '../../composer/controller.ts';
import type { VoiceHost } from '../../composer/voice/late-views.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { PendingVoiceRow } from '../../transcript/voice/in-rows.tsx';
import type { PendingVoiceNote } from '../../transcript/voice/notes.ts';
import type { Admission } from './admission.ts';
import styles from './conversation.module.css';
import { bringIntoSight } from './into-sight.ts';
import type { PendingBubble } from './queue.ts';

/**
 * The `ref` acts when the line appears; a text that changes while it stands doesn't scroll again.
 */
const Notice = ({ tone, text, onDismiss }: { tone?: string; text: string; onDismiss: () => void }) => (
  <div ref={bringIntoSight} role="alert" className={classes(styles.notice, tone)}>
    <span>{text}</span>
    <IconButton label="Dismiss" icon={<X size={14} />} onClick={onDismiss} />
  </div>
);

/**
 * The lines live in the admission's store, not in this component: dismissing one writes null
 * there, and it stays gone if the view is mounted anew. `interruptAck` has no such button, so only
 * the store's other writers clear it.
 */
export function SendLines({ admission: { store } }: { admission: Admission }) {
  const { sendError, staleGenNotice, interruptAck } = useStoreOf(store);
  return (
    <>
      {sendError && (
        <Notice
          tone={styles.danger}
          text={`⚠ ${sendError}`}
          onDismiss={() => store.setState({ sendError: null })}
        />
      )}
      {staleGenNotice && (
        <Notice
          tone={styles.warn}
          text={staleGenNotice}
          onDismiss={() => store.setState({ staleGenNotice: null })}
        />
      )}
      {interruptAck && (
        <p role="status" className={styles.aside}>
          {interruptAck}
        </p>
      )}
    </>
  );
}

/**
 * `submitting` is true while anything is outgoing, and marks each Retry as disabled for assistive
 * technology.
 */
interface PendingRowsProps {
  rows: PendingBubble[];
  admission: Admission;
  submitting: boolean;
}

/**
 * Without rows it draws nothing, so no empty list is announced. Only retryable rows are brought
 * into sight, as they wait for the user; the others move on with the queue. The `key` of a row is
 * the send's id, which is why it can be handed to `retryUnknown` and `dismissUnknown` as it is.
 */
export const PendingRows = ({ rows, admission, submitting }: PendingRowsProps) =>
  rows.length > 0 && (
    <ul className={styles.sends} aria-label="Pending sends">
      {rows.map(({ key, text, status, unknown, retryable }) => (
        <li key={key} ref={retryable ? bringIntoSight : undefined}>
          {text && (
            <span className={styles.words} title={text}>
              {text}
            </span>
          )}
          <span className={classes(styles.aside, unknown && styles.warn)}>{status}</span>
          {retryable && (
            <>
              <Button
                tone="default"
                size="sm"
                ariaLabel="Retry send"
                ariaDisabled={submitting}
                onClick={() => void admission.retryUnknown(key)}
              >
                Retry
              </Button>
              <IconButton
                label="Dismiss unknown send"
                icon={<X size={14} />}
                onClick={() => admission.dismissUnknown(key)}
              />
            </>
          )}
        </li>
      ))}
    </ul>
  );

/**
 * `Required` because `voice.notes` is read outright when a note is discarded, while a plain
 * `VoiceHost` may lack some of its members. Discarding compares by identity, so `notes` has to
 * hold the very objects from that store.
 */
interface NotesProps {
  notes: PendingVoiceNote[];
  composer: ComposerController;
  voice: Required<VoiceHost>;
}

/** A recording that hasn't become words yet may be the only copy of what was said. */
export const NotesOnTheirWay = ({ notes, composer, voice }: NotesProps) =>
  notes.map((note, at) => (
    <PendingVoiceRow
      key={at}
      pending={note}
      onRetry={() =>
        void import('../../composer/voice/transcribe.ts').then(code => code.retryNote(note, composer, voice))
      }
      onDiscard={() => voice.notes.setState({ pending: notes.filter(each => each !== note) })}
    />
  ));
