/** What stands between the lines of a diff: threads, the draft's comments, and the fields that they are written in. */
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react';
import { useStore as useStoreOf } from 'zustand';
import type { DraftComment, ReviewThread } from '../../../shared/forge.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Chip } from '../../foundation/kit/chips.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import { useWriting } from '../../foundation/writing.ts';
import { type OpenReview, removalOf } from './open-review.ts';
import styles from './review.module.css';
import { type CommentedLine, type Note, type Spot, spotName } from './review.ts';

interface OfReview {
  review: OpenReview;
}

/**
 * One shared array, so that the fallback is the same reference on every render.
 */
const NO_SPOTS: readonly Spot[] = [];

/**
 * Selects a boolean rather than the set, which is replaced on each write, so a component draws
 * again only when its own name comes or goes.
 */
const useIsUnderWay = (review: OpenReview, name: string): boolean =>
  useStoreOf(review.store, ({ underWay }) => underWay.has(name));

/** Those that have a field. */
export const useSpots = (review: OpenReview): readonly Spot[] => useWriting(review.place, NO_SPOTS).value;

/** The thread or the line that a field belongs to. The focus goes back there. */
const homeOf = (field: Element): HTMLElement | null =>
  field.closest('article') ??
  (field.closest(`.${styles.notes}`)?.previousElementSibling as HTMLElement | null | undefined) ??
  null;

/**
 * The prefixes keep a thread and a draft comment with equal ids from sharing a key. `homeOf` looks
 * for this wrapper and takes the element before it as the line, so the wrapper has to follow its
 * line directly.
 */
export const Notes = ({ notes, review }: OfReview & { notes: readonly Note[] }) => (
  <div className={styles.notes}>
    {notes.map(note => {
      if ('thread' in note) return <ThreadNote key={`t${note.thread.id}`} review={review} {...note} />;
      if ('comment' in note) return <DraftNote key={`d${note.comment.id}`} review={review} {...note} />;
      return <LineComposer key={spotName(note.composer)} review={review} line={note.composer} />;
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

/**
 * The `tabIndex` of -1 lets `homeOf` hand the focus to the article by script without making it a
 * tab stop.
 */
const NoteInline = ({ kind, attribution, error, status, children }: NoteInlineProps) => (
  <article tabIndex={-1} className={styles.note} data-kind={kind}>
    <b>{attribution}</b>
    {children}
    {error && <ErrorLine message={error} />}
    {status && <code className={styles.status}>{status}</code>}
  </article>
);

function ThreadNote({ thread: { id, comments, resolved }, review }: OfReview & { thread: ReviewThread }) {
  const isReplying = useSpots(review).includes(id);
  // Replies report under the spot's name. `NoteInline` shows the error, so `Writing` gets none
  // here and it isn't drawn twice.
  const error = useStoreOf(review.store, ({ noteErrors }) => noteErrors.get(spotName(id)));
  // The first author heads the note, so only later comments repeat theirs. A resolved thread
  // without a known author reads "reviewer · resolved".
  const attribution = `${comments[0]?.author || 'reviewer'}${resolved ? ' · resolved' : ''}`;
  return (
    <NoteInline kind="thread" attribution={attribution} error={error}>
      {comments.map(({ author, body }, index) => (
        <p key={index} className={styles.words}>
          {index > 0 && author && <b>{author} </b>}
          {body}
        </p>
      ))}
      {isReplying ? (
        <Writing
          review={review}
          spot={id}
          placeholder="Reply…"
          action="Reply"
          sending="Replying…"
          send={review.postReply}
        />
      ) : (
        <div className={styles.actions}>
          <Button tone="ghost" size="sm" hook={styles.atEdge} onClick={() => review.open(id)}>
            Reply
          </Button>
        </div>
      )}
    </NoteInline>
  );
}

function DraftNote({ comment: { id, body }, review }: OfReview & { comment: DraftComment }) {
  // Kept in the review's store and not in this component, so the mark outlasts the note's own
  // mounting. Once sent, the chip gives way to the status line.
  const isSent = useStoreOf(review.store, ({ sent }) => sent.has(id));
  const isRemoving = useIsUnderWay(review, removalOf(id));
  // Looked up by the bare id, because `removeComment` reports under that and not under a spot's
  // name.
  const error = useStoreOf(review.store, ({ noteErrors }) => noteErrors.get(id));
  const status = isSent ? '↳ attached to composer · not yet published' : undefined;
  return (
    <NoteInline kind="draft" attribution="You · draft" error={error} status={status}>
      <p className={styles.words}>{body}</p>
      <div className={styles.actions}>
        {review.sessionId && !isSent && <SendToAgent onClick={() => review.sendToAgent(body, id)} />}
        <Button
          tone="ghost"
          size="sm"
          hook={styles.atEdge}
          ariaDisabled={isRemoving}
          onClick={() => void review.removeComment(id)}
        >
          {isRemoving ? 'Removing…' : 'Remove'}
        </Button>
      </div>
    </NoteInline>
  );
}

/**
 * A draft passes its comment's id along and is marked as sent. The composer passes only its text,
 * so nothing is marked and the field stays open.
 */
const SendToAgent = ({ onClick }: { onClick: () => void }) => (
  <Chip on hook={styles.send} onClick={onClick}>
    Send to agent
  </Chip>
);

/**
 * Has no article of its own, unlike a thread, so `homeOf` goes on to the line above the notes.
 */
function LineComposer({ review, line }: OfReview & { line: CommentedLine }) {
  const error = useStoreOf(review.store, ({ noteErrors }) => noteErrors.get(spotName(line)));
  return (
    <div className={styles.note} data-kind="composer">
      <Writing
        review={review}
        spot={line}
        placeholder="Comment on this line…"
        action="Add to review"
        sending="Adding…"
        error={error}
        toAgent={review.sessionId !== undefined}
        send={review.addToReview}
      />
    </div>
  );
}

/**
 * `S` ties the spot to its sender: a thread's id goes with `postReply`, a commented line with
 * `addToReview`.
 */
interface WritingProps<S extends Spot> extends OfReview {
  spot: S;
  placeholder: string;
  action: string;
  /** What the action says until the box has answered. */
  sending: string;
  error?: string | null;
  toAgent?: boolean;
  send: (spot: S) => Promise<void>;
}

function Writing<S extends Spot>(props: WritingProps<S>) {
  const { review, spot, placeholder, action, sending, error, toAgent, send } = props;
  // The text lives under the spot's place, not in local state. `send` therefore takes only the
  // spot, and the review reads the words from that same place.
  const { value: text, change } = useWriting(review.textPlace(spot), '');
  const box = useRef<HTMLDivElement>(null);
  const name = spotName(spot);
  const isSending = useIsUnderWay(review, name);
  const isFocused = useStoreOf(review.store, ({ focused }) => focused === name);
  // Takes up a request for focus once: caret behind the last character, field scrolled into view,
  // then `focused` is cleared so that later renders don't pull the focus back.
  useLayoutEffect(() => {
    if (!isFocused) return;
    const field = box.current!.querySelector('textarea')!;
    takeFocus(field);
    field.setSelectionRange(field.value.length, field.value.length);
    box.current!.scrollIntoView({ block: 'nearest' });
    review.store.setState({ focused: null });
  }, [isFocused, review]);
  // The field and its home are looked up on mounting, because the ref may already be empty when
  // the cleanup runs.
  useLayoutEffect(() => {
    const own = box.current!;
    const home = homeOf(own);
    return () => {
      // If the focus is elsewhere when the field goes, it is left where it is.
      if (!own.contains(document.activeElement)) return;
      home?.focus({ preventScroll: true });
      // A diff that was read anew may draw the field in another place.
      review.store.setState({ focused: name });
    };
  }, [review, name]);

  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter falls through and makes a new line. Enter on one of the buttons isn't a send
    // either, so it presses that button.
    const sends = event.key === 'Enter' && !event.shiftKey && event.target instanceof HTMLTextAreaElement;
    if (!sends && event.key !== 'Escape') return;
    // Stopped before the check for composing, so that handlers further up don't act on a key meant
    // for the input method. The default is prevented only after it, which leaves the input method
    // its Enter and Escape.
    event.stopPropagation();
    if (event.nativeEvent.isComposing) return;
    event.preventDefault();
    // Blank text sends nothing, as both senders return early on it. Escape closes a blank field,
    // but with words in it only moves the focus to the thread or line.
    if (sends) void send(spot);
    // Only "Cancel" throws words away.
    else if (text.trim()) homeOf(box.current!)?.focus({ preventScroll: true });
    else review.close(spot);
  };
  // The send button is only marked as disabled and still hears presses. A second send of the same
  // spot is held off by the review's `write`, which refuses a name that is under way.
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
        onChange={event => change(event.target.value)}
      />
      {error && <ErrorLine message={error} />}
      <div className={styles.actions}>
        {toAgent && <SendToAgent onClick={() => review.sendToAgent(text)} />}
        <Button tone="default" size="sm" ariaDisabled={isSending} onClick={() => void send(spot)}>
          {isSending ? sending : action}
        </Button>
        <Button tone="ghost" size="sm" onClick={() => review.close(spot)}>
          Cancel
        </Button>
      </div>
    </div>
  );
}
