/** What makes a chat a routine's run: its crumbs, its bar, the instructions that it began with and its report. */
import { CalendarClock, Clock, Eye, GitBranch, PanelLeft, X } from 'lucide-react';
import { use } from 'react';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { Tag } from '../../foundation/kit/labels.tsx';
import { PRESSES_REPEAT } from '../../foundation/kit/stray-presses.ts';
import { countOf } from '../../rules/format.ts';
import { MessageBubble } from '../../transcript/list/message-row.tsx';
import { useBoxZone } from '../box-zone.ts';
import { runCrumbLabel } from '../dates.ts';
import { RoutinesPage } from '../pages/frame.tsx';
import { Crumbs, Disclosure, Instructions, MemoryWell } from '../pieces.tsx';
import { beginOf, dotted, hasReportView, runFigures, startedText, triggerLabel } from '../runs.ts';
import { cadenceText } from '../schedule-words.ts';
import { memoryLineCount, memoryLines } from '../wording.ts';
import { type RoutineRunBinding, RoutineRunContext, type RoutineRunFrame } from './binding.ts';
import styles from './cards.module.css';
import { MemoryUpdatedLine, ReportCard } from './report-card.tsx';

export const CloseRunButton = ({ backTo, onClick }: { backTo: string; onClick: () => void }) => (
  <IconButton
    label="Close run"
    title={`Close and go back to ${backTo}`}
    size="xl"
    icon={<X />}
    onClick={onClick}
  />
);

/**
 * Serves the chat's header and the page shown while waiting, so the crumbs are the same in both.
 * The last one has no `onClick`, as it stands for the run that is already open.
 */
const pathTo = ({ run, routine, onBack, onOpenRoutine }: RoutineRunBinding) => [
  { label: 'Routines', onClick: onBack },
  { label: routine.name, onClick: onOpenRoutine },
  { label: runCrumbLabel(beginOf(run)) },
];

/**
 * Fills the header of the chat. Closing leads to the routine, one step up the crumbs, while the
 * list of all routines is reached by the first crumb.
 */
function routineHeaderChrome(binding: RoutineRunBinding) {
  const { run, onOpenRoutine, onKeep } = binding;
  // Goes by the run's own worktree and not by the routine's access setting: a run without one is
  // labelled read-only, and the icon follows the same test.
  const where = run.worktree?.branch ?? 'read-only';
  return {
    crumb: <Crumbs path={pathTo(binding)} />,
    tag: (
      <span className={styles.tag}>
        <Tag size="sm" title={where} icon={run.worktree ? <GitBranch size={12} /> : <Eye size={12} />}>
          <span>{where}</span>
        </Tag>
      </span>
    ),
    lead: (
      <>
        <Button tone="ghost" title="Keep in sidebar" onClick={onKeep}>
          <PanelLeft size={16} />
          <span className={styles.keep}>Keep in sidebar</span>
        </Button>
        <CloseRunButton backTo="the routine" onClick={onOpenRoutine} />
      </>
    ),
  };
}

/**
 * A missing neighbour disables its button, and that is what lets the handlers use `!` on the id. A
 * run without a start text is said to be waiting in line.
 */
const RoutineRunBar = ({ run, prevRunId, nextRunId, onNavigate }: RoutineRunBinding) => (
  <div className={styles.bar} {...PRESSES_REPEAT}>
    <CalendarClock size={14} />
    <p>
      <b>{triggerLabel(run.trigger)}</b> · {dotted(startedText(run) ?? 'waiting in line', runFigures(run))}
    </p>
    <Button tone="ghost" size="sm" disabled={!prevRunId} onClick={() => onNavigate(prevRunId!)}>
      ‹ Previous
    </Button>
    <Button tone="ghost" size="sm" disabled={!nextRunId} onClick={() => onNavigate(nextRunId!)}>
      Next ›
    </Button>
  </div>
);

/**
 * Takes no props, so it must be drawn under a `RoutineRunContext` that holds a run; on null the
 * destructuring would throw. Memory and unread reports are those from the start of the run,
 * whereas cadence and instructions come from the routine in the binding.
 */
function RoutinePromptBlock() {
  const { run, routine } = use(RoutineRunContext)!;
  const known = memoryLineCount(run.memoryAtStart);
  const zone = useBoxZone();
  return (
    <div className={styles.prompt}>
      <p className={styles.cadence}>
        <Clock size={14} />
        {cadenceText(routine.cron, zone, 'at')}
      </p>
      <MessageBubble id={run.id}>
        <span className={styles.caps}>
          <CalendarClock size={12} />
          Routine instructions
        </span>
        <Instructions prompt={routine.prompt} />
      </MessageBubble>
      {known === 0 ? (
        <small>Started with no memory yet</small>
      ) : (
        <Disclosure label={`Started with its memory · ${countOf(known, 'line')}`}>
          <MemoryWell lines={memoryLines(run.memoryAtStart, [])} clampAt={6} />
        </Disclosure>
      )}
      {run.unreadAtStart.length > 0 && (
        <Disclosure label={`Picked up ${countOf(run.unreadAtStart.length, 'unread report')}`}>
          <ul>
            {run.unreadAtStart.map(({ id, seq, title }) => (
              <li key={id}>
                #{seq} · {title}
              </li>
            ))}
          </ul>
        </Disclosure>
      )}
    </div>
  );
}

/**
 * Needs the same context as the prompt. What the run added to the memory stands above the report
 * that closes the transcript.
 */
function RoutineReportCard() {
  const { run, routine, onFollowUp } = use(RoutineRunContext)!;
  return (
    <div className={styles.end}>
      <MemoryUpdatedLine run={run} />
      <ReportCard run={run} icon={routine.icon} onFollowUp={onFollowUp} />
    </div>
  );
}

// These two read the run from the context and stay the same elements, so that the transcript's rows can rest.
const PROMPT = <RoutinePromptBlock />;
/**
 * React skips an element that is the very same object as last time, unless a context that it reads
 * has changed. Giving these props, or creating them inside `routineRunFrame`, would make new
 * elements for each frame and undo that.
 */
const REPORT = <RoutineReportCard />;

/**
 * Header and bar are made from the binding passed in, but prompt and report read theirs from the
 * context. The caller therefore has to provide the same binding there, or the parts would speak of
 * different runs. `report` is null as long as `hasReportView` finds nothing to show.
 */
export const routineRunFrame = (binding: RoutineRunBinding): RoutineRunFrame => ({
  chrome: routineHeaderChrome(binding),
  bar: <RoutineRunBar {...binding} />,
  prompt: PROMPT,
  report: hasReportView(binding.run) ? REPORT : null,
  hint: 'Replies stay with this run · “Keep in sidebar” makes it a normal session',
  // Without a loaded chat there is no header to carry the chrome, so a page with the same crumbs,
  // close button and bar takes its place. The user can move on to a neighbouring run without
  // waiting for this one.
  aroundWait: wait => (
    <RoutinesPage
      path={pathTo(binding)}
      right={<CloseRunButton backTo="the routine" onClick={binding.onOpenRoutine} />}
    >
      <RoutineRunBar {...binding} />
      {wait}
    </RoutinesPage>
  ),
});
