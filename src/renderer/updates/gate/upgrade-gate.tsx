/*
 * Draws the full-window gate for whichever view `selectGateView` has chosen. The gate decides
 * little itself: it switches on the view's kind, puts the content into a common frame that traps
 * the focus, and hands presses back through its callbacks. The outcome of a retry or rollback
 * returns with the next view. Its own state covers just what the view doesn't know, such as
 * whether the rollback question is open, how far the download link got and whether the details
 * were copied.
 */
import { Check, Circle, X } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { UpgradeStep } from '../../../shared/box-services.ts';
import { installedApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { copyText } from '../../foundation/kit/copy-button.tsx';
import { ConfirmModal } from '../../foundation/kit/dialogs.tsx';
import { closeModals, useFocusTrap } from '../../foundation/kit/focus-trap.ts';
import { BreloMark } from '../../foundation/kit/mark.tsx';
import { Callout, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { Bar, Spin } from '../../foundation/kit/progress.tsx';
import { DESKTOP_DOWNLOAD_URL } from '../targets.ts';
import type { ActionOutcome, GateView } from './gate-view.ts';
import styles from './upgrade-gate.module.css';

/**
 * Picks one member of the union by its kind, so that a part can demand the fields of just its own
 * view.
 */
type View<K extends GateView['kind']> = Extract<GateView, { kind: K }>;

/**
 * One fixed id is enough, because the switch draws at most one frame at a time.
 */
const TITLE_ID = 'upgrade-gate-title';

export interface UpgradeGateProps {
  view: GateView;
  onUpgradeBox: () => void;
  onRetry: () => void;
  onRollback: () => void;
}

/** Lies over the whole window while the box can't be worked with. Its dialogs lie over it. */
export function UpgradeGate({ view, onUpgradeBox, onRetry, onRollback }: UpgradeGateProps) {
  // Held here and not in `Failed`, because the button that asks is in there while the dialog
  // stands beside it. Both states come before the switch, as hooks must run on each render
  // whatever the kind.
  const [askingRollback, setAskingRollback] = useState(false);
  const [download, setDownload] = useState<'idle' | 'opening' | 'opened'>('idle');
  // Whatever was open would stay above it.
  useEffect(() => void closeModals({ mayLose: true }), []);

  // A failure goes back to 'idle', which brings the button's first label back, so the user can
  // press again.
  const openDownload = async () => {
    setDownload('opening');
    try {
      await installedApi().openExternal?.(DESKTOP_DOWNLOAD_URL);
      setDownload('opened');
    } catch {
      setDownload('idle');
    }
  };

  // The switch narrows `view` to one member, so each branch can read just the fields of its kind.
  switch (view.kind) {
    case 'hidden':
      // The component itself stays mounted while hidden, and so does its state.
      return null;

    // While the update runs, the button gives way to the progress, so it can't be started twice
    // from here. An error left by an earlier try changes the label to 'Try again'.
    case 'upgrade-box':
      return (
        <GateFrame
          title="Your box needs to be upgraded"
          text="This version of Brelo needs a newer box. The upgrade moves your conversation history onto the new engine; it stops any agent turn that is running, and the box restarts while it happens."
        >
          {view.updating ? (
            <BoxUpdate view={view} />
          ) : (
            <>
              {view.error && (
                <div role="alert" className={styles.alert}>
                  <Callout tone="danger">The update didn't start: {view.error}</Callout>
                </div>
              )}
              <div className={styles.centre}>
                <Button tone="primary" size="lg" onClick={onUpgradeBox}>
                  {view.error ? 'Try again' : 'Upgrade box'}
                </Button>
              </div>
            </>
          )}
        </GateFrame>
      );

    // No status has come yet to tell a step or a share, so the bar gets null and sweeps.
    case 'waiting':
      return (
        <GateFrame
          title="Your box is upgrading"
          text="The box is moving to a new version and can't take requests right now. This screen updates by itself."
        >
          <Working words="Waiting for the box…" bar="Waiting for the box" fraction={null} />
        </GateFrame>
      );

    // `overall` runs from 0 to 1 and is rounded for the text: 0.426 reads "43% complete". The
    // estimate beside it stays blank when `etaText` is null.
    case 'running':
      return (
        <GateFrame
          title="Upgrading your box"
          text="Please keep Brelo open. Running agent turns were stopped, and conversations are unavailable until this finishes."
        >
          <article className={styles.card}>
            <div>
              <Progress fraction={view.overall} label="Overall upgrade progress" />
              <p className={styles.measure}>
                <span>{Math.round(view.overall * 100)}% complete</span>
                <span>{view.etaText}</span>
              </p>
            </div>
            <StepList
              steps={view.steps}
              currentStepId={view.current?.id}
              currentFraction={view.currentFraction}
            />
          </article>
        </GateFrame>
      );

    // Rolling back takes two presses: the one in `Failed` just opens the question, and
    // `onRollback` is called from the confirmation alone.
    case 'failed':
      return (
        <GateFrame title="The upgrade couldn't finish">
          <Failed view={view} onRetry={onRetry} onAskRollback={() => setAskingRollback(true)} />
          <ConfirmModal
            open={askingRollback}
            title="Roll the box back?"
            body="The box returns to the previous version with your original history, which the upgrade did not change. Conversations started since the upgrade will not appear in the previous version. You will then need to reinstall the previous desktop version."
            confirmLabel="Roll back"
            onConfirm={() => {
              // Closes the question first; from then on the button in `Failed` shows the progress
              // through `rollback.phase`.
              setAskingRollback(false);
              onRollback();
            }}
            onCancel={() => setAskingRollback(false)}
          />
        </GateFrame>
      );

    // This view has no way back into the upgrade, since the app no longer fits the box. What it
    // offers is the download and the details.
    case 'rolled_back':
      return (
        <GateFrame
          title="Your box was rolled back"
          text="The box is back on the previous version with your original history. This version of the desktop app no longer matches it — reinstall the previous desktop version to keep working."
        >
          <div className={styles.centre}>
            <Button tone="primary" size="lg" loading={download === 'opening'} onClick={openDownload}>
              {download === 'opening' ? (
                <>
                  <Spin />
                  Opening…
                </>
              ) : (
                'Download previous version'
              )}
            </Button>
            {download === 'opened' && <p role="status">Opened the download page in your browser.</p>}
            <CopyDetails details={view.details} />
          </div>
        </GateFrame>
      );
  }
}

function GateFrame({ title, text, children }: { title: string; text?: string; children: ReactNode }) {
  // State rather than a ref: setting it renders the frame again once the element exists, and so
  // the focus trap gets the element instead of null.
  const [layer, setLayer] = useState<HTMLElement | null>(null);
  useFocusTrap(layer, true);
  // The heading has a `tabIndex` of -1, so scripts can focus it while the Tab key passes it by.
  return (
    <div ref={setLayer} className={styles.gate} role="dialog" aria-modal="true" aria-labelledby={TITLE_ID}>
      <div className={styles.brand}>
        <BreloMark size={36} />
        Brelo
      </div>
      <div className={styles.column}>
        <h2 id={TITLE_ID} tabIndex={-1}>
          {title}
        </h2>
        {text && <p className={styles.text}>{text}</p>}
        {children}
      </div>
    </div>
  );
}

/**
 * Zero and null differ: 0 is a known share that draws an empty bar.
 */
interface ProgressProps {
  /** 0 to 1; null while nobody knows, and the bar sweeps. */
  fraction: number | null;
  label: string;
  size?: 'sm' | 'md';
}

/**
 * A progressbar without `aria-valuenow` is announced as indeterminate, so the attribute is left
 * out for null rather than set to 0. A fraction of 0.4 is announced as 40 out of 100.
 */
const Progress = ({ fraction, label, size = 'md' }: ProgressProps) => (
  <Bar
    role="progressbar"
    aria-label={label}
    aria-valuemin={0}
    aria-valuemax={100}
    aria-valuenow={fraction === null ? undefined : Math.round(fraction * 100)}
    size={size}
    parts={fraction === null ? undefined : [{ share: fraction }]}
  />
);

/**
 * `words` is the visible line, and `bar` names the progress bar for screen readers.
 */
interface WorkingProps {
  words: string;
  bar: string;
  fraction: number | null;
  children?: ReactNode;
}

/**
 * The card is a status region, so a change of its words is read out without moving the focus.
 */
const Working = ({ words, bar, fraction, children }: WorkingProps) => (
  <div role="status" className={styles.card}>
    <div className={styles.working}>
      <p>
        <Spin size={16} />
        {words}
      </p>
      <Progress fraction={fraction} label={bar} />
      {children}
    </div>
  </div>
);

/**
 * A restarting box can't report, so the last progress is set aside: the words turn to the restart,
 * the bar sweeps and the step line goes. Otherwise step 2 of 5 fills 0.4 of the bar.
 */
function BoxUpdate({ view: { restarting, progress } }: { view: View<'upgrade-box'> }) {
  const known = restarting ? null : progress;
  // `||` and not `??` for the label, so that an empty one also falls back to the general words.
  // The test on `total` keeps 0 / 0 from becoming NaN.
  return (
    <Working
      words={restarting ? 'Restarting the box…' : progress?.label || 'Updating the box…'}
      bar="Box update progress"
      fraction={known && known.total > 0 ? known.step / known.total : null}
    >
      {known && (
        <small>
          Step {known.step} of {known.total}
        </small>
      )}
    </Working>
  );
}

/**
 * `onAskRollback` just opens the question; the rollback itself belongs to the parent's dialog.
 */
interface FailedProps {
  view: View<'failed'>;
  onRetry: () => void;
  onAskRollback: () => void;
}

function Failed({ view, onRetry, onAskRollback }: FailedProps) {
  const { retry, rollback, retryLabel, canRetry, retryDisabledReason } = view;
  // Either request locks both buttons, so a retry and a rollback can't be sent while the other is
  // pending.
  const busy = retry.phase === 'pending' || rollback.phase === 'pending';
  // The box may call it otherwise, such as "Check again".
  const isPlainRetry = retryLabel === 'Retry';
  // The reason for a disabled Retry is given as a title and again as text, since a tooltip is
  // easily missed. The note about updating the box appears when the box sent no words for this
  // failure. Both outcome lines may stand together, as the reducer clears them when the upgrade's
  // state changes.
  return (
    <>
      <div role="alert" className={styles.alert}>
        <Callout tone="danger">
          {view.message}
          {view.diskSentence && <b>{view.diskSentence}</b>}
          {view.failedStep === 'preflight' && (
            <small>Nothing was changed — your box is exactly as it was.</small>
          )}
        </Callout>
      </div>
      <article className={styles.card}>
        {view.steps.length > 0 && <StepList steps={view.steps} />}
        <div className={styles.actions}>
          <Button
            tone="primary"
            disabled={!canRetry || busy}
            loading={retry.phase === 'pending'}
            title={retryDisabledReason ?? undefined}
            onClick={onRetry}
          >
            {retry.phase === 'pending' ? (
              <>
                <Spin />
                {isPlainRetry ? 'Retrying…' : 'Checking…'}
              </>
            ) : (
              retryLabel
            )}
          </Button>
          {view.canRollback && (
            <Button
              tone="danger"
              disabled={busy}
              loading={rollback.phase === 'pending'}
              onClick={onAskRollback}
            >
              {rollback.phase === 'pending' ? (
                <>
                  <Spin />
                  Rolling back…
                </>
              ) : (
                'Roll back'
              )}
            </Button>
          )}
          <CopyDetails details={view.details} />
          <OutcomeLine outcome={retry} okText={isPlainRetry ? 'Retry requested' : 'Checking again…'} />
          <OutcomeLine outcome={rollback} okText="Roll-back requested" />
          {!canRetry && retryDisabledReason && <p>{retryDisabledReason}</p>}
          {!view.hasView && <UpdateBoxNote />}
        </div>
      </article>
    </>
  );
}

/**
 * Success is a polite status and failure an alert, which screen readers announce at once.
 */
function OutcomeLine({ outcome, okText }: { outcome: ActionOutcome; okText: string }) {
  switch (outcome.phase) {
    case 'ok':
      return (
        <p role="status" className={styles.ok}>
          {okText}
        </p>
      );
    case 'error':
      return (
        <p role="alert" className={styles.danger}>
          {outcome.message}
        </p>
      );
    // 'idle' has nothing to tell, and 'pending' already shows in the button.
    default:
      return null;
  }
}

/**
 * Both `current` fields may be left out, as the failed view does; a step that is still marked
 * running then gets a sweeping bar.
 */
interface StepListProps {
  steps: UpgradeStep[];
  currentStepId?: string | null;
  currentFraction?: number | null;
}

/**
 * The known fraction belongs to the current step alone, so another step running beside it sweeps
 * instead of showing a wrong share. The status also picks the CSS class, so the stylesheet's names
 * must follow the status values. Ids serve as keys and have to differ within one list.
 */
const StepList = ({ steps, currentStepId = null, currentFraction = null }: StepListProps) => (
  <ol className={styles.steps} aria-label="Upgrade steps">
    {steps.map(step => (
      <li key={step.id} className={styles[step.status]}>
        <StepIcon status={step.status} />
        <span>{step.label}</span>
        {step.status === 'running' && (
          <>
            <Progress
              fraction={step.id === currentStepId ? currentFraction : null}
              label={`${step.label} progress`}
              size="sm"
            />
            <small>{measureOf(step.progress)}</small>
          </>
        )}
        {step.status === 'failed' && step.error && <code>{step.error}</code>}
      </li>
    ))}
  </ol>
);

/**
 * A label "Files" with 3 and 10 gives "Files · 3 / 10". A numerator without a denominator is left
 * out, and with nothing known the text is empty.
 */
function measureOf(progress: UpgradeStep['progress']): string {
  const { label, numerator, denominator } = progress ?? {};
  // Compared with undefined and not by truth, so that a count starting at 0 still shows as "0 /
  // 10".
  const count =
    numerator !== undefined && denominator !== undefined ? `${numerator} / ${denominator}` : undefined;
  // Drops an empty label or a missing count, so no separator is left dangling.
  return [label, count].filter(Boolean).join(' · ');
}

/**
 * Whatever is neither done, running nor failed gets the empty circle, which covers a pending step.
 */
function StepIcon({ status }: { status: UpgradeStep['status'] }) {
  switch (status) {
    case 'done':
      return <Check size={16} />;
    case 'running':
      return <Spin size={16} />;
    case 'failed':
      return <X size={16} />;
    default:
      return <Circle size={14} />;
  }
}

function CopyDetails({ details }: { details: string }) {
  // Three values: null until the first press has an answer, then whether the last copy worked.
  const [copied, setCopied] = useState<boolean | null>(null);
  // Must follow `useState`: details may arrive on a later render, and the number of hooks has to
  // stay the same.
  if (!details) return null;
  // The second handler takes the rejection, so a refused clipboard ends in a message and not in an
  // unhandled error. The button stays, and a later success replaces that message.
  const copy = () =>
    copyText(details).then(
      () => setCopied(true),
      () => setCopied(false),
    );
  return (
    <div className={styles.copy}>
      {copied === true && (
        <span role="status" className={styles.ok}>
          Copied to the clipboard
        </span>
      )}
      {copied === false && (
        <span role="alert" className={styles.danger}>
          Couldn't copy — the clipboard isn't available here
        </span>
      )}
      <Button tone="ghost" onClick={copy}>
        Copy details
      </Button>
    </div>
  );
}
