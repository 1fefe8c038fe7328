/** One pull request to review: its diff, the threads on it, and the user's pending review. */
import { type ReactNode, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { useStore as useStoreOf } from 'zustand';
import type { ForgeDiffResult, ReviewDraft, ReviewTarget } from '../../../shared/forge.ts';
import { boxApi } from '../../foundation/api.ts';
import { useBoxCapability } from '../../foundation/capabilities.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { StatusDot } from '../../foundation/kit/labels.tsx';
import { Callout, ErrorLine } from '../../foundation/kit/notes.tsx';
import { keepUnpressed } from '../../foundation/kit/stray-presses.ts';
import { signsWrittenOut } from '../../rules/direction-signs.ts';
import { countOf } from '../../rules/format.ts';
import { ReviewFile } from './diff-file.tsx';
import { Notes, useSpots } from './notes.tsx';
import { choiceOf, type OpenReview, reviewOf } from './open-review.ts';
import styles from './review.module.css';
import { placementOfLine, placeNotes, REVIEW_VERDICTS, reviewLoadState, targetKeyOf } from './review.ts';

interface ReviewPaneProps {
  /**
   * Names the pull request either by a `cwd` or by `repoKey` and `number`; `targetKeyOf` tells the
   * two apart by the `cwd`.
   */
  target: ReviewTarget;
  /** The chat whose agent comments can be handed to. */
  sessionId?: string;
  /** The pull request's page on the forge. */
  prUrl?: string;
  /** A pane that was hidden catches up when it is shown again. */
  shown?: boolean;
}

/**
 * Draws what the review's store holds. The pane starts a load, and the parts below it call the
 * review's methods, whose results come back through the store. Loading goes before a result, and
 * without either the pane offers another try. A draft without comments gets no bar.
 */
export function ReviewPane({ target, sessionId, prUrl, shown = true }: ReviewPaneProps) {
  // Asked for at every render. The effects below depend on the object, so the same target and
  // session must give the same one, or each render would enter and load again.
  const review = reviewOf(target, sessionId);
  // Whatever `enter` returns goes to React as the cleanup, which runs when the review changes or
  // the pane unmounts.
  useEffect(() => review.enter(), [review]);
  useEffect(() => {
    // The argument tells whether a result is already held: false the first time and after a failed
    // load, true when a pane with a diff is shown again. The state is read directly, so that a new
    // result doesn't run this effect.
    if (shown) void review.load(review.store.getState().result !== null);
  }, [review, shown]);
  // One selector for each field, so that a change elsewhere in the store doesn't draw the whole
  // diff again.
  const loading = useStoreOf(review.store, fields => fields.loading);
  const result = useStoreOf(review.store, fields => fields.result);
  const draft = useStoreOf(review.store, fields => fields.draft);

  const body = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: "Remove", "Submit" and "Try again" go with their work.
  useEffect(() => {
    // When the focused button is removed, the browser leaves the focus on the document's body, and
    // keys would no longer reach the pane or the overlay around it. Focus that is anywhere else,
    // such as in a text field, stays there, and `preventScroll` keeps the reader's place.
    if (document.activeElement === document.body) body.current?.focus({ preventScroll: true });
  }, [draft, loading]);

  // Kept between renders, since it is handed on to every file. Without a `prUrl` it is no element,
  // and nothing is drawn in its place.
  const toForge = useMemo(
    () =>
      prUrl && (
        <Button tone="default" size="sm" onClick={() => void boxApi().openExternal(prUrl)}>
          Open on GitHub
        </Button>
      ),
    [prUrl],
  );
  // The key, such as `acme/infra#482`, makes React build everything below anew for another pull
  // request, so no scroll position or component state is carried over.
  return (
    <div key={targetKeyOf(target)} className={styles.pane}>
      {draft && draft.comments.length > 0 && <DraftBar draft={draft} review={review} />}
      <NewCommits review={review} />
      <div ref={body} tabIndex={-1} className={styles.body}>
        {loading ? (
          <LoadingDiff />
        ) : result ? (
          <Diff result={result} draft={draft} review={review} toForge={toForge} />
        ) : (
          <NoDiff onRetry={() => void review.load(false)} />
        )}
      </div>
    </div>
  );
}

const Instead = ({ text, children }: { text: string; children?: ReactNode }) => (
  <div className={styles.instead}>
    <p>{text}</p>
    <div className={styles.actions}>{children}</div>
  </div>
);

const TryAgain = ({ onRetry }: { onRetry: () => void }) => (
  <Button tone="default" size="sm" onClick={onRetry}>
    Try again
  </Button>
);

export const LoadingDiff = () => <Instead text="Loading diff…" />;

/**
 * For a load that has ended without any result. A reply that carries an error is a result, and
 * `Diff` shows its message.
 */
export const NoDiff = ({ onRetry }: { onRetry: () => void }) => (
  <Instead text="Couldn't load this diff.">
    <TryAgain onRetry={onRetry} />
  </Instead>
);

interface DiffProps {
  result: ForgeDiffResult;
  draft: ReviewDraft | null;
  review: OpenReview;
  toForge: ReactNode;
}

/**
 * An error or an old box leaves just a message. An unreadable or empty diff has its message too,
 * but the notes are still drawn: `files` is empty then, so `placeNotes` puts every one of them
 * under "Other comments".
 */
function Diff({ result, draft, review, toForge }: DiffProps) {
  // The capability is null until the box has told, and only false counts as an old box, so the
  // message doesn't flash up at the start.
  const { kind, message } = reviewLoadState(result, useBoxCapability('forge-diff-view-1'));
  const spots = useSpots(review);
  // Memoized because `[]` would be a new array at each render and have the notes placed again
  // every time.
  const files = useMemo(() => (kind === 'diff' && result.files) || [], [kind, result]);
  // Notes at the same row keep this order: threads, then pending comments, then open composers.
  // Spots that are strings are replies, which are written at their thread and need no place. A
  // composer's line is looked up in the present files, so it follows its words when a new diff
  // moves them.
  const { byFile, others } = useMemo(
    () =>
      placeNotes(files, [
        ...(result.threads ?? []).map(thread => [{ thread }, thread.placement] as const),
        ...(draft?.comments ?? []).map(comment => [{ comment }, comment.placement] as const),
        ...spots
          .filter(spot => typeof spot !== 'string')
          .map(line => [{ composer: line }, placementOfLine(files, line)] as const),
      ]),
    [files, result, draft, spots],
  );

  // Undefined for a readable diff, which has no message. Another try is offered where it may help,
  // and the forge's page where the diff can't be shown here; an empty diff gets neither.
  const instead = message && (
    <Instead text={message}>
      {(kind === 'error' || kind === 'parse-failed') && <TryAgain onRetry={() => void review.load(false)} />}
      {(kind === 'old-box' || kind === 'parse-failed') && toForge}
    </Instead>
  );
  if (kind === 'error' || kind === 'old-box') return instead;
  return (
    <div className={styles.diff}>
      {instead}
      {result.stale && (
        <div className={styles.instead}>
          <Callout tone="warn" size="note">
            Showing last known diff — GitHub didn't answer.
          </Callout>
        </div>
      )}
      {others.length > 0 && (
        <section className={styles.others}>
          <h3>Other comments</h3>
          <Notes notes={others} review={review} />
        </section>
      )}
      {files.map((file, index) => (
        <ReviewFile
          key={file.path || index}
          file={file}
          fileIndex={index}
          notes={byFile.get(index)}
          review={review}
          toForge={toForge}
        />
      ))}
    </div>
  );
}

/** So many changed files are named. */
const NAMED = 3;

/**
 * Names the files that new commits have touched. The names stay for as long as `changed` has any,
 * while the button depends on `isBehind`.
 */
function NewCommits({ review }: { review: OpenReview }) {
  const changed = useStoreOf(review.store, fields => fields.changed);
  const isBehind = useStoreOf(review.store, fields => fields.isBehind);
  if (changed.length === 0) return null;
  // Zero or less when all names fit. With five changed files three are named and the other 2 are
  // counted; with two files this is -1 and nothing is added.
  const others = changed.length - NAMED;
  const names = [...changed.slice(0, NAMED), ...(others > 0 ? [countOf(others, 'other file')] : [])];
  return (
    <div className={styles.bar}>
      <Callout tone="warn" size="note">
        <div className={styles.actions}>
          <span>New commits have changed {signsWrittenOut(names.join(', '))}.</span>
          {isBehind && (
            <Button tone="default" size="sm" onClick={review.showNew}>
              Show the new diff
            </Button>
          )}
        </div>
      </Callout>
    </div>
  );
}

/**
 * Shows the pending review and sends its verdict and submission. The pressed verdict is the
 * draft's own, while the dots after a label mark a choice that is still under way, so the two can
 * be on different buttons.
 */
function DraftBar({ draft, review }: { draft: ReviewDraft; review: OpenReview }) {
  const submitting = useStoreOf(review.store, fields => fields.submitting);
  const underWay = useStoreOf(review.store, fields => fields.underWay);
  const error = useStoreOf(review.store, fields => fields.submitError);
  // Used just as a signal: a new value runs the layout effect below again. Such an effect runs
  // before the browser paints, so the bar is guarded by the time the user sees what changed.
  const otherChanges = useStoreOf(review.store, fields => fields.otherChanges);
  const bar = useRef<HTMLDivElement>(null);
  // The agent may have changed the branch: a press that was meant for the last pull request does nothing to this one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: nor does one that was meant for fewer comments.
  useLayoutEffect(() => keepUnpressed(bar.current), [otherChanges]);
  return (
    <div ref={bar} className={styles.bar}>
      {draft.stale && (
        <Callout tone="warn" size="note">
          The branch moved since you wrote these comments — the line anchors may be out of date. Your comments
          are kept; review them before submitting.
        </Callout>
      )}
      <div className={styles.barLine}>
        <p>
          <StatusDot tone="warn" />
          <span>
            <b>{countOf(draft.comments.length, 'comment')}</b> not yet published
          </span>
        </p>
        <div className={styles.verdicts}>
          {REVIEW_VERDICTS.map(({ value, label }) => (
            <Button
              key={value}
              size="sm"
              tone={draft.verdict === value ? 'primary' : 'default'}
              ariaPressed={draft.verdict === value}
              ariaDisabled={submitting}
              onClick={() => void review.setVerdict(value)}
            >
              {underWay.has(choiceOf(value)) ? `${label}…` : label}
            </Button>
          ))}
        </div>
        <Button size="sm" tone="primary" ariaDisabled={submitting} onClick={review.submit}>
          {submitting ? 'Submitting…' : 'Submit'}
        </Button>
      </div>
      {error && <ErrorLine message={error} />}
    </div>
  );
}
