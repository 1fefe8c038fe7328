/*
 * Lists the messages that wait for the agent and lets the user send them now, hold them back,
 * cancel them or edit the newest. One hook merges what the box holds with the rows known only on
 * this side into a single list. The card at work adds the busy ids, the actions and the check of
 * what the box can do, and passes them to a card that only draws. That one decides for each row
 * whether its buttons can be used.
 */
import { ArrowUp, X } from 'lucide-react';
import { useMemo } from 'react';
import { useStore as useStoreOf } from 'zustand';
import { useBoxCapability } from '../../foundation/capabilities.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { UPDATE_BOX_NOTE_TEXT, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { Spin } from '../../foundation/kit/progress.tsx';
import { countOf } from '../../rules/format.ts';
import { useLive } from '../../stream/use-live.ts';
import type { ChatParts } from '../chat-parts.ts';
import { type PendingMessages, pendingItems } from '../send/pending.ts';
import {
  inboxBadgeLabel,
  inboxRowNote,
  type PendingMessage,
  pendingHeaderText,
  STOPPED_FOOTER_TEXT,
  showStoppedFooter,
} from '../send/pending-rules.ts';
import type { Sender } from '../send/send.ts';
import { useUnanswered } from '../send/unanswered.ts';
import { useShownWhenNew } from './card-stack.tsx';
import styles from './pending-card.module.css';

interface PendingMessagesCardProps {
  items: readonly PendingMessage[];
  running: boolean;
  /**
   * A message whose id is in here has its buttons disabled, as one that is being sent has.
   */
  busyIds: ReadonlySet<string>;
  onSendNow: (item: PendingMessage) => void;
  onWait: (item: PendingMessage) => void;
  onCancel: (item: PendingMessage) => void;
  onEditLast: () => void;
  /** A box that is too old only tells what waits. */
  actionsEnabled?: boolean;
  gateNote?: string | null;
}

/** What waits for the agent, newest last. */
function PendingMessagesCard({
  items,
  busyIds,
  onEditLast,
  actionsEnabled = true,
  gateNote,
  ...row
}: PendingMessagesCardProps) {
  // All three conditions must hold. Each row is judged by itself, while "edit last" needs just one
  // free message: with one being sent and one idle, the first row is disabled and "edit last"
  // still works.
  const isFree = ({ id, sending }: PendingMessage) => actionsEnabled && !sending && !busyIds.has(id);
  // The id of the newest message on its way, or null if there is none. It changes when another
  // message starts to be sent, not at each render, and the ref belongs to the empty element below
  // the list.
  const end = useShownWhenNew<HTMLDivElement>(items.findLast(({ sending }) => sending)?.id ?? null);
  // Relies on the separator in the header text: what comes before it is set in bold, what comes
  // after it is not. A text without it would leave the count undefined next to a bare dot.
  const [title, count] = pendingHeaderText(items.length).split(' · ');
  return (
    <section className={styles.card} aria-label="Pending messages">
      <header className={styles.line}>
        <span className={styles.title}>
          <b>{title}</b> · {count}
        </span>
        <Button
          tone="ghost"
          size="sm"
          title="Pull the newest pending message back into the composer to edit it"
          disabled={!items.some(isFree)}
          onClick={onEditLast}
        >
          <ArrowUp size={12} />
          edit last
        </Button>
      </header>
      <ul>
        {items.map(item => (
          <PendingRow key={item.id} item={item} disabled={!isFree(item)} {...row} />
        ))}
      </ul>
      <div ref={end} className={styles.end} />
      {gateNote && <UpdateBoxNote text={gateNote} />}
      {showStoppedFooter(items, row.running) && <p className={styles.stopped}>{STOPPED_FOOTER_TEXT}</p>}
    </section>
  );
}

/**
 * These props reach the row through the rest object of the card, so a prop added here has to be
 * one that the card does not take out by name.
 */
interface PendingRowProps
  extends Pick<PendingMessagesCardProps, 'running' | 'onSendNow' | 'onWait' | 'onCancel'> {
  item: PendingMessage;
  disabled: boolean;
}

function PendingRow({ item, running, disabled, onSendNow, onWait, onCancel }: PendingRowProps) {
  const { text, delivery, attachmentCount, sending } = item;
  const badge = inboxBadgeLabel(item);
  // Shown only while the message is not being sent; the spinner takes its place then.
  const note = inboxRowNote(item, running);
  // One button serves both ways: a queued message offers "Send now", and one with any other
  // delivery offers "Wait".
  const isQueued = delivery === 'queue';
  const sendTitle = running ? 'Send it into the running turn now' : 'Send it now — starts a turn';
  return (
    <li className={styles.line}>
      {badge && <span className={styles.later}>{badge}</span>}
      <span className={styles.text} title={text}>
        {text}
      </span>
      {attachmentCount > 0 && <span className={styles.note}>+{countOf(attachmentCount, 'attachment')}</span>}
      {sending ? (
        <span className={styles.note}>
          <Spin size={12} />
          sending…
        </span>
      ) : (
        note && <span className={styles.note}>{note}</span>
      )}
      <Button
        tone="default"
        size="sm"
        disabled={disabled}
        title={isQueued ? sendTitle : 'Keep it for after this turn instead'}
        onClick={() => (isQueued ? onSendNow : onWait)(item)}
      >
        {isQueued ? 'Send now' : 'Wait'}
      </Button>
      <IconButton
        label="Cancel this message"
        icon={<X size={12} />}
        disabled={disabled}
        onClick={() => onCancel(item)}
      />
    </li>
  );
}

export function usePendingItems({ stream, transcript }: ChatParts, { pending }: Sender): PendingMessage[] {
  const inbox = useLive(stream.store, fields => fields.inboxItems);
  // Each selector picks a single field. One that built a new object would never equal its last
  // result and would render again at every change of the store.
  const localRows = useStoreOf(pending.store, fields => fields.localRows);
  const hiddenIds = useStoreOf(pending.store, fields => fields.hiddenIds);
  const unanswered = useUnanswered(({ rows }) => rows);
  // The list keeps its identity until one of its sources changes.
  return useMemo(() => {
    // The unanswered rows are not tied to one chat, so those of other sessions are left out here.
    // The rest go ahead of the local rows.
    const own = unanswered.filter(({ sessionId }) => sessionId === transcript.sessionId);
    return pendingItems(inbox, { localRows: [...own, ...localRows], hiddenIds });
  }, [inbox, localRows, hiddenIds, unanswered, transcript]);
}

interface PendingCardProps {
  items: readonly PendingMessage[];
  running: boolean;
  /**
   * Its methods are handed on as bare functions and called without their object, so they must not
   * rely on how they are called to find it.
   */
  pending: PendingMessages;
}

/** The card at work: its buttons change what the box holds. */
export function PendingCard({ items, running, pending }: PendingCardProps) {
  const busyIds = useStoreOf(pending.store, fields => fields.busyIds);
  // Compared strictly below, because there are three cases: true enables the buttons, false
  // disables them and shows the note about updating the box, and any other value, such as
  // undefined, disables them without a note.
  const canAct = useBoxCapability('chat-cards-1');
  return (
    <PendingMessagesCard
      items={items}
      running={running}
      busyIds={busyIds}
      onSendNow={pending.sendNow}
      onWait={pending.wait}
      onCancel={pending.cancel}
      onEditLast={pending.editLast}
      actionsEnabled={canAct === true}
      gateNote={canAct === false ? UPDATE_BOX_NOTE_TEXT : null}
    />
  );
}
