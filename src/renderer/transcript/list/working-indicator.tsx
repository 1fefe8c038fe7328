/** The line that says what the agent is doing. It opens the tool calls of the run that goes on. */
import { memo } from 'react';
import type { ProgressRecord } from '../../../shared/box-services.ts';
import { nowMs, useClockTick, WORKING_TICK_MS } from '../../foundation/clock.ts';
import { CardMount } from '../../foundation/kit/card-mount.tsx';
import { BreloLoader } from '../../foundation/kit/progress.tsx';
import { formatDuration, formatTokens } from '../../rules/format.ts';
import { strOrNull } from '../../rules/values.ts';
import type { ToolGroup } from '../../stream/layout-blocks.ts';
import { type LiveTurn, presentVerbFor, workingIndicatorLabel } from '../../stream/turns.ts';
import { ToolActivityList, useGroupExpanded } from '../tools/group.tsx';
import { DisclosureChevron } from '../tools/tool-card.tsx';
import styles from './working-indicator.module.css';

export interface Work {
  liveTurn: LiveTurn | null;
  progress: ProgressRecord | null;
  /** What the agent is at. */
  toolGroup: ToolGroup | null;
}

/**
 * Tries three cases in order: a call under way, a summary of calls when no progress label is set,
 * and otherwise the progress line. `now` is passed in, so the result can be tested without a
 * clock.
 */
export function describeWork({ liveTurn, progress, toolGroup }: Work, now: number) {
  const verb = liveTurn ? presentVerbFor(liveTurn.verbSeedId) : 'Working';
  const elapsed = liveTurn ? formatDuration(now - liveTurn.startedAt) : '';
  const tokens = liveTurn?.tokens ?? 0;
  const clock = [elapsed, tokens > 0 && formatTokens(tokens)];
  // A label counts only while the state is `working`, so the question of a blocked record never
  // becomes the headline. A blank label ends up as null too.
  const label = progress?.state === 'working' ? strOrNull(progress.label) : null;
  // A fallback view says nothing worth showing, so it is treated as no run at all.
  const run = toolGroup?.fallback ? null : toolGroup?.view;
  // Drops empty, false and null pieces, so no separator is left dangling.
  const join = (...pieces: (string | false | null)[]) => pieces.filter(Boolean).join(' · ');

  if (run?.live) {
    const meta = join(label, run.calls > 1 && `${run.calls} tools`, ...clock);
    // An ellipsis already in the label is removed first, so there are never two. With 3 calls,
    // label Audit, 12 s and 1,200 tokens, the rest reads `· Audit · 3 tools · 12s · 1.2k tokens`.
    return { headline: `${run.live.label.replace(/…$/, '')}…`, meta: meta && `· ${meta}` };
  }
  if (run && !label) return { headline: null, meta: join(`${verb}…`, run.label, ...clock) };
  const line = workingIndicatorLabel(progress, verb, elapsed, tokens);
  // With neither a label nor a turn there is nothing to time, so a plain text stands in for the
  // line.
  return { headline: label, meta: label || liveTurn ? line : 'Working…' };
}

interface WorkingIndicatorProps extends Work {
  running: boolean;
  showThinking: boolean;
}

/**
 * `running` is held back from the line and decides only whether it is mounted.
 */
export const WorkingIndicator = memo(function WorkingIndicator({ running, ...work }: WorkingIndicatorProps) {
  return (
    <CardMount show={running} k="working">
      <WorkingLine {...work} />
    </CardMount>
  );
});

function WorkingLine({ showThinking, ...work }: Omit<WorkingIndicatorProps, 'running'>) {
  // Redraws the line as time passes, since the elapsed time comes from `nowMs()` and no prop
  // changes with it. Ticking in here spares the outer component.
  useClockTick(WORKING_TICK_MS);
  const { toolGroup } = work;
  // Kept under the group's id, so that calls opened here are still open once they stand in their
  // message.
  const [isOpen, toggle] = useGroupExpanded(toolGroup?.id);
  const { headline, meta } = describeWork(work, nowMs());
  // Failures are not counted from a fallback view, in keeping with `describeWork`.
  const failed = toolGroup?.fallback ? 0 : (toolGroup?.view.failed ?? 0);
  const line = (
    <>
      <BreloLoader />
      {headline && <b>{headline}</b>}
      {meta && <span className={styles.meta}>{meta}</span>}
      {failed > 0 && <span className={styles.failed}>· {failed} failed</span>}
    </>
  );
  // Any group makes the line a button, a fallback one too: its label is hidden, but its calls can
  // still be opened. Without a group there is nothing to open, so the line is plain.
  return (
    <div className="brelo-working-indicator">
      {toolGroup ? (
        <button
          type="button"
          className={styles.line}
          title={isOpen ? 'Hide tool calls' : 'Show tool calls'}
          aria-expanded={isOpen}
          onClick={toggle}
        >
          {line}
          <DisclosureChevron open={isOpen} />
        </button>
      ) : (
        <div className={styles.line}>{line}</div>
      )}
      {toolGroup && (
        <CardMount show={isOpen} k={toolGroup.id}>
          <div className={styles.calls}>
            <ToolActivityList group={toolGroup} showThinking={showThinking} />
          </div>
        </CardMount>
      )}
    </div>
  );
}
