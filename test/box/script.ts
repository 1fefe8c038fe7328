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

export interface Shown {
  path: string;
  mime: string;
  title?: string;
  width?: number;
  height?: number;
  /** What the agent writes to the path first. */
  content?: string | Uint8Array;
  /** It is being made until this name is released. */
  until?: string;
  fails?: true;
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
  | { show: Shown }
  /** Puts a file with this name out for the user. */
  | { handOver: string; content: string }
  /** Asks for a handoff with this goal. */
  | { handoff: string }
  /** The conversation has grown so long that the box does what its handoff mode says. */
  | { outgrown: true }
  /** Without `html` it fails. */
  | { widget: string; html?: string; aspectRatio?: number }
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

export function read(filePath: string, content = 'export {};'): ToolCall {
  const lines = content.split('\n').map((line, at) => `${at + 1}: ${line}`);
  const body = `${lines.join('\n')}\n\n(End of file - total ${lines.length} lines)`;
  return {
    call: 'read',
    input: { filePath },
    title: filePath,
    output: `<path>${filePath}</path>\n<type>file</type>\n<content>\n${body}\n</content>`,
    takes: 250,
  };
}

/** A hit is written "path:line". */
export function grep(pattern: string, hits: string[], more: Partial<ToolCall> = {}): ToolCall {
  const found = hits.map(hit => hit.replace(/:(\d+)$/, (_, line) => `:\n  Line ${line}: ${pattern}`));
  return {
    call: 'grep',
    input: { pattern },
    title: pattern,
    output: hits.length > 0 ? `Found ${hits.length} matches\n${found.join('\n\n')}` : 'No files found',
    metadata: { matches: hits.length, truncated: false },
    ...more,
  };
}

export const glob = (pattern: string, paths: string[]): ToolCall => ({
  call: 'glob',
  input: { pattern },
  title: pattern,
  output: paths.join('\n') || 'No files found',
  metadata: { count: paths.length, truncated: false },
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
