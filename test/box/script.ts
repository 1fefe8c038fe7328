/** The small language in which a scripted agent's turn is written: a list of steps. */
import type { ProgressRecord } from '../../src/shared/box-services.ts';
import type { PlanProposal, QuestionPrompt } from '../../src/shared/chat.ts';
import type { TodoItem, TruncationInfo } from '../../src/shared/transcript.ts';

/** A text, or one that takes up what the user last answered. */
export type Line = string | ((answer: string) => string);

export interface ToolCall {
  call: string;
  input?: Record<string, unknown>;
  title?: string;
  output?: string;
  metadata?: Record<string, unknown>;
  /** Milliseconds at an agent's pace. */
  takes?: number;
  fails?: true;
  /** Asks first. `always` are the patterns that an "always" answer allows from then on. */
  needs?: { permission: string; always?: string[] };
  /** What comes instead of all later steps when the user says no; without it the turn just goes on. */
  refused?: Step[];
}

export interface JobScript {
  job: string;
  /** What the job has to do, line by line, and how it does it. */
  plan: [line: string, steps: Step[]][];
  result: string;
}

export type Step =
  | { think: Line }
  | { say: Line; perSecond?: number }
  | ToolCall
  | { todos: TodoItem[] }
  | { ask: QuestionPrompt[] }
  | { plan: PlanProposal }
  | { subagent: string; agent?: string; prompt?: string; steps: Step[] }
  | JobScript
  | { show: { path: string; mime: string; title?: string; width?: number; height?: number } }
  | { progress: Omit<ProgressRecord, 'sessionID'> | null }
  | { retry: { attempt: number; message: string } & Record<string, unknown> }
  /** Cuts the reply off and ends the turn. */
  | { cut: TruncationInfo['kind'] }
  /** Ends the turn with an error. */
  | { fail: string; reconnect?: { providerID: string; label: string } }
  | { wait: number }
  /** Waits until the test (or whoever plays the box) releases this name. */
  | { hold: string }
  /** Something that happens on the side at this moment, such as a dropped line. */
  | { do: () => void };

/** An edit as the engine records it, with its unified diff. */
export const edit = (filePath: string, diff: string, more: Partial<ToolCall> = {}): ToolCall => {
  const lines = diff.split('\n');
  const additions = lines.filter(line => /^\+(?!\+\+)/.test(line)).length;
  const deletions = lines.filter(line => /^-(?!--)/.test(line)).length;
  return {
    call: 'edit',
    input: { filePath },
    title: filePath,
    output: 'Edit applied successfully.',
    metadata: { diff, filediff: { additions, deletions, patch: diff } },
    takes: 300,
    ...more,
  };
};

export const read = (filePath: string, output = '(file read)'): ToolCall => ({
  call: 'read',
  input: { filePath },
  title: filePath,
  output,
  takes: 250,
});

export const bash = (command: string, output: string, more: Partial<ToolCall> = {}): ToolCall => ({
  call: 'bash',
  input: { command },
  title: command,
  output,
  takes: 900,
  ...more,
});

export const todo = (content: string, status = 'pending'): TodoItem => ({
  content,
  status,
  priority: 'medium',
});
