/** A subagent inside the call that sent it out: how it stands, and on request all that it did. */
import { type ComponentType, createContext, use, useMemo } from 'react';
import type { ToolState } from '../../../shared/transcript.ts';
import { StatusDot } from '../../foundation/kit/labels.tsx';
import type { SessionStream } from '../../stream/session-stream.ts';
import { type SubagentInfo, summarizeChildSession } from '../../stream/subagents.ts';
import type { TranscriptState } from '../../stream/transcript.ts';
import { useLive } from '../../stream/use-live.ts';
import { ToolOutput } from './bodies.tsx';
import { failureOf } from './output.ts';
import styles from './task-card.module.css';
import { effectiveStatus, taskFigures, taskResult } from './task-view.ts';
import { ToolCard } from './tool-card.tsx';

export interface ChildTranscriptProps {
  transcript: TranscriptState;
  childId: string;
  isRunning: boolean;
  showThinking: boolean;
}

export interface Tasks {
  transcript: TranscriptState;
  stream: SessionStream;
  /** Rows hold cards, so a card can't import rows. */
  ChildTranscript: ComponentType<ChildTranscriptProps>;
}

/**
 * Null means that no transcript stands around the card, and TaskCard then falls back to the bare
 * outcome.
 */
export const TaskContext = createContext<Tasks | null>(null);

interface TaskCardProps {
  task: SubagentInfo;
  state: ToolState;
  showThinking: boolean;
}

/**
 * Whether it is open, its messages and its live status all come from the stores under the child's
 * id, not from local state. So the toggle goes through the transcript, and the card follows when
 * expandedTasks changes.
 */
function Subagent({ task, state, showThinking, transcript, stream, ChildTranscript }: TaskCardProps & Tasks) {
  const { childSessionId: childId, description, agent } = task;
  const isOpen = useLive(transcript.store, fields => fields.expandedTasks.has(childId));
  const messages = useLive(transcript.store, fields => fields.childMessages.get(childId));
  const live = useLive(stream.store, fields => fields.liveChildStatus.get(childId));
  // Counted again only when the store holds another messages value, not on each render that a
  // toggle or a status frame brings.
  const summary = useMemo(() => summarizeChildSession(messages), [messages]);
  // The live status can override the stored one: stored "running" with live "idle" shows as
  // completed, while a stored error stays an error.
  const status = effectiveStatus(task.status, live);
  const isRunning = status === 'running';
  // Stays falsy while the subagent runs or has no output, so the result block is left out.
  const result = !isRunning && task.output && taskResult(task.output);
  // Drawn below the ToolCard and not inside it, so the reason for a failure shows while the card
  // is closed too.
  const failure = failureOf(state);
  return (
    <div className={styles.subagent}>
      <ToolCard
        name={description || agent}
        arg={description && agent}
        inWords
        meta={
          <>
            <StatusDot tone={status === 'completed' ? 'ok' : status === 'error' ? 'error' : 'running'} />
            <span className={styles.figures}>{taskFigures(status, task.durationMs, summary)}</span>
            {task.truncated && <span className={styles.truncated}>⚠ truncated</span>}
          </>
        }
        expanded={isOpen}
        onToggle={() => transcript.toggleTaskExpand(childId)}
      >
        {isOpen && (
          <div className={styles.work}>
            <ChildTranscript {...{ transcript, childId, isRunning, showThinking }} />
            {result && (
              <div className={styles.result}>
                <p>Result:</p>
                <ToolOutput text={result} copy />
              </div>
            )}
          </div>
        )}
      </ToolCard>
      {failure && <ToolOutput text={failure} />}
    </div>
  );
}

/** Outside of a transcript only the outcome can be shown. */
export function TaskCard(props: TaskCardProps) {
  const tasks = use(TaskContext);
  // Subagent is a component of its own because it calls hooks that need the stores from the
  // context.
  if (tasks) return <Subagent {...props} {...tasks} />;
  // The failure wins over the output. With neither, the outcome is an empty string, for which
  // React draws nothing.
  const outcome = failureOf(props.state) ?? taskResult(props.task.output ?? '');
  return outcome && <ToolOutput text={outcome} />;
}
