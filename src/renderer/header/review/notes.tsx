/** What stands between the lines of a diff: threads, the draft's comments, and the fields that they are written in. */
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react';
import { useStore as useStoreOf } from 'zustand';
import type { DraftComment, ReviewThread } from '../../../shared/forge.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Chip } from '../../foundation/kit/chips.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import type { OpenReview } from './open-review.ts';
import styles from './review.module.css';
import type { Note } from './review.ts';

interface OfReview {
  review: OpenReview;
}

export const Notes = ({ notes, review }: OfReview & { notes: readonly Note[] }) => (
  <div className={styles.notes}>
    {notes.map(note => {
      if ('thread' in note) return <ThreadNote key={`t${note.thread.id}`} review={review} {...note} />;
      if ('comment' in note) return <DraftNote key={`d${note.comment.id}`} review={review} {...note} />;
      return <LineComposer key="composer" review={review} />;
    })}
  </div>
);

interface NoteInlineProps {
  kind: 'thread' | 'draft';
  attribution: string;
  error: string | null | undefined;
  status?: string;
  children: ReactNode;
}

const NoteInline = ({ kind, attribution, error, status, children }: NoteInlineProps) => (
  <article tabIndex={-1} className={styles.note} data-kind={kind}>
    <b>{attribution}</b>
    {children}
    {error && <ErrorLine message={error} />}
    {status && <code className={styles.status}>{status}</code>}
  </article>
);

function ThreadNote({ thread: { id, comments, resolved }, review }: OfReview & { thread: ReviewThread }) {
  const { store } = review;
  const replyText = useStoreOf(store, fields => (fields.replyingTo === id ? fields.replyText : null));
  const error = useStoreOf(store, ({ noteErrors }) => noteErrors.get(id));
  const attribution = `${comments[0]?.author || 'reviewer'}${resolved ? ' · resolved' : ''}`;
  return (
    <NoteInline kind="thread" attribution={attribution} error={error}>
      {comments.map(({ author, body }, index) => (
        <p key={index} className={styles.words}>
          {index > 0 && author && <b>{author} </b>}
          {body}
        </p>
      ))}
      {replyText === null ? (
        <div className={styles.actions}>
          <Button tone="ghost" size="sm" hook={styles.atEdge} onClick={() => review.replyTo(id)}>
            Reply
          </Button>
        </div>
      ) : (
        <Writing
          placeholder="Reply…"
          action="Reply"
          text={replyText}
          onChange={text => store.setState({ replyText: text })}
          onSend={review.postReply}
          onCancel={() => review.replyTo(null)}
        />
      )}
    </NoteInline>
  );
}

function DraftNote({ comment: { id, body }, review }: OfReview & { comment: DraftComment }) {
  const isSent = useStoreOf(review.store, ({ sent }) => sent.has(id));
  const error = useStoreOf(review.store, ({ noteErrors }) => noteErrors.get(id));
  const status = isSent ? '↳ attached to composer · not yet published' : undefined;
  return (
    <NoteInline kind="draft" attribution="You · draft" error={error} status={status}>
      <p className={styles.words}>{body}</p>
      <div className={styles.actions}>
        {review.sessionId && !isSent && <SendToAgent onClick={() => review.sendToAgent(body, id)} />}
        <Button tone="ghost" size="sm" hook={styles.atEdge} onClick={() => void review.removeComment(id)}>
          Remove
        </Button>
      </div>
    </NoteInline>
  );
}

const SendToAgent = ({ onClick }: { onClick: () => void }) => (
  <Chip on hook={styles.send} onClick={onClick}>
    Send to agent
  </Chip>
);

function LineComposer({ review }: OfReview) {
  const text = useStoreOf(review.store, ({ draftText }) => draftText);
  const error = useStoreOf(review.store, ({ composeError }) => composeError);
  return (
    <div className={styles.note} data-kind="composer">
      <Writing
        placeholder="Comment on this line…"
        action="Add to review"
        text={text}
        error={error}
        lead={review.sessionId && <SendToAgent onClick={() => review.sendToAgent(text)} />}
        onChange={draftText => review.store.setState({ draftText })}
        onSend={review.addToReview}
        onCancel={review.closeComposer}
      />
    </div>
  );
}

interface WritingProps {
  placeholder: string;
  action: string;
  text: string;
  error?: string | null;
  /** Stands before the buttons. */
  lead?: ReactNode;
  onChange: (text: string) => void;
  onSend: () => void;
  onCancel: () => void;
}

function Writing({ placeholder, action, text, error, lead, onChange, onSend, onCancel }: WritingProps) {
  const box = useRef<HTMLDivElement>(null);
  // The focus comes here, and goes back to the thread or the line that it is written on.
  useLayoutEffect(() => {
    const own = box.current!;
    const field = own.querySelector('textarea')!;
    const home = own.closest('article') ?? own.closest(`.${styles.notes}`)?.previousElementSibling;
    takeFocus(field);
    field.setSelectionRange(field.value.length, field.value.length);
    own.scrollIntoView({ block: 'nearest' });
    return () => {
      if (own.contains(document.activeElement)) (home as HTMLElement | null)?.focus({ preventScroll: true });
    };
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    const sends = event.key === 'Enter' && !event.shiftKey && event.target instanceof HTMLTextAreaElement;
    if (!sends && event.key !== 'Escape') return;
    event.stopPropagation();
    if (event.nativeEvent.isComposing) return;
    event.preventDefault();
    if (sends) onSend();
    else onCancel();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of its field and its buttons.
    <div ref={box} className={styles.writing} onKeyDown={onKeyDown}>
      <Field
        multiline
        rows={2}
        mono={false}
        ariaLabel={placeholder}
        placeholder={placeholder}
        value={text}
        onChange={event => onChange(event.target.value)}
      />
      {error && <ErrorLine message={error} />}
      <div className={styles.actions}>
        {lead}
        <Button tone="default" size="sm" onClick={onSend}>
          {action}
        </Button>
        <Button tone="ghost" size="sm" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  );
}
