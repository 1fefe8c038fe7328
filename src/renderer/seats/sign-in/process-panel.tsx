/** Something that takes its time on the box: its stage, its clock and how far it is. */
import { Check, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { nowMs, useClockTick, WORKING_TICK_MS } from '../../foundation/clock.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Bar, Spin } from '../../foundation/kit/progress.tsx';
import { formatElapsedClock } from '../../rules/format.ts';
import looks from '../looks.module.css';
import { Fold } from '../pieces.tsx';
import styles from './blocks.module.css';
import { formatRemaining } from './sign-in.ts';

/**
 * The keys are also the allowed values of `status`, so a new status begins with a mark here.
 */
const MARKS = {
  running: (
    <span className={styles.running}>
      <Spin />
    </span>
  ),
  done: <Check size={14} className={looks.ok} aria-hidden />,
  error: <X size={14} className={looks.danger} aria-hidden />,
};

interface ProcessPanelProps {
  stages: string[];
  /**
   * Counts from zero, unlike the step that is shown.
   */
  activeIndex: number;
  status: keyof typeof MARKS;
  elapsedSeconds: number;
  /** Takes the place of the step and the clock. */
  remainingLabel?: string;
  logLines?: string[];
  logHeight?: number;
  copyLabel?: string;
  onCopyDiagnostics?: () => void;
  onCancel?: () => void;
  children?: ReactNode;
}

function ProcessPanel({
  stages,
  activeIndex,
  status,
  elapsedSeconds,
  remainingLabel,
  logLines = [],
  logHeight = 172,
  copyLabel = 'Copy diagnostics',
  onCopyDiagnostics,
  onCancel,
  children,
}: ProcessPanelProps) {
  const [logOpen, setLogOpen] = useState(false);
  // Kept between 1 and the number of stages: with three stages, index -1 gives 1 and index 5 gives
  // 3. Without stages it is 0.
  const step = Math.min(stages.length, Math.max(1, activeIndex + 1));
  const isDone = status === 'done';
  // Index 1 of four stages is step 2 and fills half the bar. The `|| 1` keeps an empty list from
  // dividing by zero.
  const share = isDone ? 1 : step / (stages.length || 1);
  // An index outside the list shows the first stage's name, and a finished panel shows the last.
  // The log's ref is an inline function, so React calls it again with a new render and the view
  // goes back to the newest line.
  return (
    <div className={looks.pile}>
      <div className={classes(looks.pile, looks.close)}>
        <div className={classes(looks.line, styles.stage)}>
          {MARKS[status]}
          <span className={looks.cut}>
            {isDone ? (stages.at(-1) ?? 'Done') : (stages[activeIndex] ?? stages[0])}
          </span>
          <span className={classes(looks.figure, looks.faint, looks.push, styles.clock)}>
            {remainingLabel ?? `${step} of ${stages.length} · ${formatElapsedClock(elapsedSeconds)}`}
          </span>
          {logLines.length > 0 && (
            <Fold faint open={logOpen} onToggle={setLogOpen}>
              {logOpen ? 'Hide log' : 'Show log'}
            </Fold>
          )}
          {onCancel && (
            <Button tone="danger" size="sm" hook={looks.flushEnd} onClick={onCancel}>
              Cancel
            </Button>
          )}
        </div>
        <Bar parts={[{ share, color: status === 'error' ? 'var(--danger)' : undefined }]} />
      </div>
      {children}
      {logOpen && logLines.length > 0 && (
        <pre
          className={classes(looks.figure, styles.log)}
          style={{ height: logHeight }}
          ref={log => log?.scrollTo(0, log.scrollHeight)}
        >
          {logLines.join('\n')}
        </pre>
      )}
      {onCopyDiagnostics && status === 'error' && (
        <Button tone="default" onClick={onCopyDiagnostics}>
          {copyLabel}
        </Button>
      )}
    </div>
  );
}

/**
 * Leaves out the log and the diagnostics, so a wait never shows them.
 */
interface WaitProps extends Pick<ProcessPanelProps, 'onCancel' | 'children'> {
  stage: string;
  since: number;
  /** Given, the clock counts down. */
  limitMs?: number;
}

/** A single stage whose clock runs. */
export function Wait({ stage, since, limitMs, ...panel }: WaitProps) {
  // The tick just causes a render. The time is worked out from `since` again, so a late or missed
  // tick can't make the clock drift.
  useClockTick(WORKING_TICK_MS);
  const elapsed = Math.floor((nowMs() - since) / 1000);
  // The start is put at zero and the whole seconds gone by stand for now: after 61.9 s of a 300 s
  // limit it gets 61,000 ms, which leaves 239 s. Without a limit it stays undefined, and the panel
  // falls back to `1 of 1` with the elapsed time.
  const remaining = limitMs === undefined ? undefined : formatRemaining(0, elapsed * 1000, limitMs);
  // With one stage the bar is full from the start, so the clock alone shows progress.
  return (
    <ProcessPanel
      {...panel}
      stages={[stage]}
      activeIndex={0}
      status="running"
      elapsedSeconds={elapsed}
      remainingLabel={remaining}
    />
  );
}
