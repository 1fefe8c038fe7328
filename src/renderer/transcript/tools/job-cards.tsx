/** Background jobs in the chat that started them: a card while they run, and one with what they brought back. */
import { Check, ChevronRight, Circle } from 'lucide-react';
import { memo, useId, useState } from 'react';
import type { JobView } from '../../../shared/box-services.ts';
import type { BackgroundResultPart } from '../../../shared/transcript.ts';
import { boxApi } from '../../foundation/api.ts';
import { AGE_TICK_MS, nowMs, useClockTick, WORKING_TICK_MS } from '../../foundation/clock.ts';
import { LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { type DotTone, StatusDot, Tag } from '../../foundation/kit/labels.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { Bar, Spin } from '../../foundation/kit/progress.tsx';
import { beginLanding } from '../../foundation/landing.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useBusy } from '../../foundation/use-busy.ts';
import { findJobById } from '../../rules/job-merge.ts';
import { ClampedMarkdown } from './clamped-markdown.tsx';
import styles from './job-cards.module.css';
import { boxNow, detailsModel, isRunningView, runCardView } from './job-view.ts';
import {
  type BackgroundCard,
  NEEDS_DECISION_LABEL,
  openJobSession,
  resultStateLabel,
  resultTitle,
  resultTone,
} from './jobs.ts';

/**
 * Opens a job's session for a card and keeps the message of a failed try. Both kinds of card call
 * it on every render, as hooks demand, so the id may be missing; `open` then returns without a
 * request. `busy` comes from useBusy and disables the button while a try is under way.
 */
function useOpenSession(jobId: string | null | undefined) {
  const [error, setError] = useState<string | null>(null);
  const { run: open, busy } = useBusy(async () => {
    if (!jobId) return;
    // Clears the last failure first, so an old message doesn't stand beside a new try.
    setError(null);
    // The landing begins before the request goes out, but `land` gets its place only in `select`,
    // after the box has answered and the windows have been read again.
    const land = beginLanding();
    const result = await openJobSession(jobId, {
      open: id => boxApi().delegateOpenSession({ jobId: id }),
      select: async place => {
        // The box may just have made the window.
        await useStore.getState().refresh();
        land(place);
      },
    });
    // A request that rejects comes back from openJobSession as a result with an error text, so a
    // lost box shows up here and not as an exception.
    if (!result.ok) setError(result.error);
  });
  return { open, busy, error };
}

interface OpenSessionButtonProps {
  onOpen: () => void;
  busy: boolean;
  arrow?: boolean;
  className?: string;
}

const OpenSessionButton = ({ onOpen, busy, arrow, className }: OpenSessionButtonProps) => (
  <button
    type="button"
    className={classes(LINK_BTN, styles.link, className)}
    title="Open the background session"
    disabled={busy}
    onClick={onOpen}
  >
    {busy ? 'Opening…' : arrow ? 'Open session →' : 'Open session'}
  </button>
);

/** The job's progress, for cards that show it, and the box's time, which moves on. */
function useJobView(card: BackgroundCard) {
  // The store keeps jobs under their child session, as BackgroundResultCard reads them, while a
  // card knows the job's id; hence a search and not a plain lookup.
  const job = useStore(({ jobs }) => findJobById(jobs, card.jobId));
  const skew = useStore(({ jobSkew }) => jobSkew[card.jobId]);
  // Cards of the kinds 'uncertain' and 'failed' show no progress, even when the store holds a view
  // for their job.
  const showsProgress = card.kind === 'running' || card.kind === 'settling';
  const view = (showsProgress && job?.view) || null;
  // The tick makes the card redraw, and the time is then read afresh below. A running view needs
  // the working rate for its elapsed time to move; a card without a view, or with an ended one,
  // gets the age rate. The hook is called in either case, since hooks can't be skipped.
  useClockTick(view && isRunningView(view) ? WORKING_TICK_MS : AGE_TICK_MS);
  return { view, box: boxNow(nowMs(), skew) };
}

/**
 * Kinds left out here get the 'idle' dot in RunCard. That covers settling and paused cards; a
 * running card that isn't paused has a spinner in place of a dot.
 */
const CARD_DOT: Partial<Record<BackgroundCard['kind'], DotTone>> = { failed: 'error', uncertain: 'warn' };

/**
 * There is no default, so with strict null checks a new kind of card without a case here is a type
 * error.
 */
function cardText(card: BackgroundCard): string {
  switch (card.kind) {
    case 'uncertain':
      return "Couldn't confirm this started — open the session to check";
    case 'failed':
      return 'Failed to start:';
    case 'settling':
      return 'Finished in background:';
    case 'running':
      return card.paused ? 'Paused in background:' : 'Running in background:';
  }
}

/**
 * One job's card. `card` says which stage the job is at, while progress and time come from the
 * store and the clock through useJobView, so the card still redraws for those when memo skips a
 * parent's redraw. Without a view there is no model, and the chip, elapsed time, headline, bar and
 * details all drop out; a settling card then says in words that the result is on its way.
 */
const RunCard = memo(function RunCard({ card }: { card: BackgroundCard }) {
  const { view, box } = useJobView(card);
  const { open, busy, error } = useOpenSession(card.jobId);
  const [showsDetails, setShowsDetails] = useState(false);
  const detailsId = useId();
  const model = view && runCardView(view, box);
  // A paused job keeps the kind 'running', so the flag has to be asked as well, or the spinner
  // would go on turning.
  const isAtWork = card.kind === 'running' && !card.paused;

  return (
    <div className={classes(styles.card, card.kind === 'failed' ? styles.failed : styles.live)}>
      <div className={styles.line}>
        {isAtWork ? (
          <span className={styles.accent}>
            <Spin />
          </span>
        ) : (
          <StatusDot tone={CARD_DOT[card.kind] ?? 'idle'} />
        )}
        <span className={card.kind === 'uncertain' ? styles.sentence : styles.text}>{cardText(card)}</span>
        {card.kind !== 'uncertain' && (
          <code className={styles.name} title={card.name}>
            {card.name}
          </code>
        )}
        {card.kind === 'settling' && !view && <span>— the result arrives when this turn ends</span>}
        {model?.chip && (
          <Tag size="sm" numeric title={model.chipTitle}>
            {model.chip}
          </Tag>
        )}
        {model?.elapsed && <span className={styles.elapsed}>{model.elapsed}</span>}
        <span className={styles.faint}>·</span>
        {view && (
          <button
            type="button"
            className={classes(LINK_BTN, styles.link)}
            aria-expanded={showsDetails}
            aria-controls={detailsId}
            onClick={() => setShowsDetails(!showsDetails)}
          >
            Details
          </button>
        )}
        <OpenSessionButton onOpen={open} busy={busy} />
      </div>
      {model && (
        <>
          <Headline text={model.headline} needsDecision={model.needsDecision} />
          <PlanProgress fraction={model.bar} />
        </>
      )}
      {view && showsDetails && <JobDetails id={detailsId} view={view} box={box} />}
      {card.kind === 'failed' && <p className={styles.danger}>{card.error}</p>}
      {error && <ErrorLine message={error} />}
    </div>
  );
});

/** Keeps its line when it has nothing to say, so that the card doesn't jump. */
function Headline({ text, needsDecision }: { text: string; needsDecision: boolean }) {
  // Dropping empty parts leaves the label without a colon when the headline is empty: "Revoke it?"
  // gives the label, a colon and the question, while no headline gives the label alone.
  const shown = needsDecision ? [NEEDS_DECISION_LABEL, text].filter(Boolean).join(': ') : text;
  return (
    <p className={classes(styles.cut, needsDecision && styles.warn)} title={shown}>
      {shown || '\u00a0'}
    </p>
  );
}

/**
 * Null means that the job has no steps. The empty box is drawn all the same, so the card keeps its
 * height when a plan turns up.
 */
function PlanProgress({ fraction }: { fraction: number | null }) {
  if (fraction === null) return <div className={styles.bar} />;
  // The bar is drawn from the rounded percent, so its width agrees with the value that is read
  // aloud: 3 of 7 gives 43 and a share of 0.43.
  const percent = Math.round(100 * fraction);
  return (
    <div className={styles.bar}>
      <Bar
        parts={[{ share: percent / 100 }]}
        role="progressbar"
        aria-label="Plan progress"
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent}
      />
    </div>
  );
}

/**
 * A status other than 'done' or 'current' gets the empty circle, so a word this code doesn't know
 * still draws as a step not yet reached.
 */
function StepIcon({ status }: { status: string }) {
  if (status === 'done') return <Check size={12} className={styles.done} />;
  if (status === 'current') return <ChevronRight size={12} className={styles.accent} />;
  return <Circle size={12} className={styles.quiet} />;
}

interface JobDetailsProps {
  id: string;
  view: JobView;
  /** The box's time. */
  box: number;
}

/**
 * The part of a card that the Details button opens. `id` is the one the button names in
 * aria-controls. Each section is left out when its part of the model is empty or null, so a view
 * with little in it gives a short list, not blank headings.
 */
function JobDetails({ id, view, box }: JobDetailsProps) {
  const { planGrew, items, reportedLine, milestones, tool, quiet, files, usage, timeLeft } = detailsModel(
    view,
    box,
  );
  // The five places are fixed, and an absent fact leaves its own empty. That is why the index will
  // do as a key below: a fact that comes or goes doesn't shift the others.
  const facts = [tool && `${tool.label} · running ${tool.age}`, quiet, files, usage, timeLeft];
  return (
    <div id={id} className={styles.details}>
      {planGrew && <p className={styles.warn}>Plan grew</p>}
      {items.length > 0 && (
        <ul className={styles.steps}>
          {items.map(({ text, status }, index) => (
            <li key={index} data-status={status}>
              <StepIcon status={status} />
              <span className={styles.unseen}>{status}: </span>
              <span className={styles.cut} title={text}>
                {text}
              </span>
            </li>
          ))}
        </ul>
      )}
      {reportedLine && <p className={styles.faint}>{reportedLine}</p>}
      {milestones.length > 0 && (
        <>
          <h4>Milestones</h4>
          <ul className={styles.milestones}>
            {milestones.map(({ text, ago }, index) => (
              <li key={index}>
                <span className={styles.cut} title={text}>
                  {text}
                </span>
                <span className={styles.elapsed}>{ago}</span>
              </li>
            ))}
          </ul>
        </>
      )}
      {facts.map(
        (fact, index) =>
          fact && (
            <p key={index} className={classes(styles.cut, styles.faint)} title={fact}>
              {fact}
            </p>
          ),
      )}
    </div>
  );
}

/**
 * The job's id as key keeps open details, a running request and its error with their job when the
 * list changes order. The memo compares `cards` by identity, so a caller that passes the same list
 * again spares the whole stack a redraw.
 */
export const BackgroundRunCards = memo(function BackgroundRunCards({ cards }: { cards: BackgroundCard[] }) {
  return (
    <div className={styles.stack}>
      {cards.map(card => (
        <RunCard key={card.jobId} card={card} />
      ))}
    </div>
  );
});

/**
 * Typed by what resultTone returns, so a tone added there has to get a dot here.
 */
const TONE_DOT: Record<ReturnType<typeof resultTone>, DotTone> = {
  ok: 'ok',
  danger: 'error',
  neutral: 'idle',
  warn: 'warn',
};

const ClampedResultText = ({ text }: { text: string }) => <ClampedMarkdown text={text} />;

export const BackgroundResultCard = memo(function BackgroundResultCard({
  part,
}: {
  part: BackgroundResultPart;
}) {
  const { childSessionId = '', state, endedBlocked, text } = part;
  // Selects just the id and not the job, so progress reports that change the job's view don't
  // redraw the result.
  const heldId = useStore(({ jobs }) => jobs[childSessionId]?.id);
  // The part's own job id comes first; otherwise the job held under the child session lends its
  // id. With neither there is no button, as there would be no session to ask for.
  const jobId = part.jobId || heldId;
  const { open, busy, error } = useOpenSession(jobId);
  const title = resultTitle(part);
  return (
    <div className={styles.card}>
      <div className={styles.line}>
        <StatusDot tone={TONE_DOT[resultTone(state, endedBlocked)]} />
        <b className={styles.text}>Background</b>
        <code className={styles.name} title={title}>
          {title}
        </code>
        <span className={classes(styles.state, endedBlocked ? styles.warn : styles.faint)}>
          · {resultStateLabel(state, endedBlocked)}
        </span>
        {jobId && <OpenSessionButton onOpen={open} busy={busy} arrow className={styles.push} />}
      </div>
      {text?.trim() && <ClampedResultText text={text} />}
      {error && <ErrorLine message={error} />}
    </div>
  );
});
