/** Subagents that the agent starts inside its turn with the "task" tool, each in a session of its own. */
import type { ModelRef } from '../../shared/config.ts';
import type { Message, Part, ToolState } from '../../shared/transcript.ts';
import { modelRefIn } from '../rules/models.ts';
import { partsOf } from '../rules/parts.ts';
import { isFiniteNum, isNonEmptyText, recordOf } from '../rules/values.ts';

/**
 * What the page knows of one subagent, read from its "task" part. No field is left out: null,
 * false, 'unknown' or a plain default stands where the tool state gives nothing usable.
 */
export interface SubagentInfo {
  childSessionId: string;
  agent: string;
  description: string;
  prompt: string;
  status: NonNullable<ToolState['status']> | 'unknown';
  title: string | null;
  output: string | null;
  truncated: boolean;
  background: boolean;
  /**
   * Null until both times are numbers, and also when the end lies before the start. A start of
   * 1000 and an end of 4500 give 3500.
   */
  durationMs: number | null;
  model: ModelRef | null;
}

/**
 * The status is looked up in this list, not cast, so a value outside it becomes 'unknown'. `as
 * const` keeps the literal types that the field needs.
 */
const STATUSES = ['pending', 'running', 'completed', 'error'] as const;

const textOr = <T>(value: unknown, otherwise: T): string | T => (isNonEmptyText(value) ? value : otherwise);

/** Null for other parts, and for a task whose session isn't known yet. */
export function extractSubagentInfo(part: Part): SubagentInfo | null {
  if (part.type !== 'tool' || part.tool !== 'task') return null;
  const { status, input, metadata, title, output, time } = recordOf(part.state);
  const { sessionId, truncated, background, model } = recordOf(metadata);
  // The session id ties the part to its child's transcript. A null here also makes
  // collectChildSessionIds pass over the part.
  if (!isNonEmptyText(sessionId)) return null;
  const { subagent_type: agent, description, prompt } = recordOf(input);
  const { start, end } = recordOf(time);
  return {
    childSessionId: sessionId,
    agent: textOr(agent, 'subagent'),
    description: textOr(description, ''),
    prompt: textOr(prompt, ''),
    status: STATUSES.find(known => known === status) ?? 'unknown',
    title: typeof title === 'string' ? title : null,
    output: typeof output === 'string' ? output : null,
    truncated: truncated === true,
    background: background === true,
    durationMs: isFiniteNum(start) && isFiniteNum(end) && end >= start ? end - start : null,
    model: modelRefIn(model),
  };
}

/** The sessions whose frames belong to this transcript too. */
export const collectChildSessionIds = (messages: Message[] | null | undefined): Set<string> =>
  new Set((messages ?? []).flatMap(partsOf).flatMap(part => extractSubagentInfo(part)?.childSessionId ?? []));

export interface ChildSummary {
  toolCount: number;
  lastToolName: string | null;
  tokens: number;
}

/**
 * Counts over all the messages given, so a list cut to its newest messages gives smaller sums.
 * Null gives zeros.
 */
export function summarizeChildSession(messages: Message[] | null | undefined): ChildSummary {
  const summary: ChildSummary = { toolCount: 0, lastToolName: null, tokens: 0 };
  for (const part of (messages ?? []).flatMap(partsOf)) {
    if (part.type === 'tool') {
      summary.toolCount += 1;
      // A part without a tool name still counts, but the last known name stays.
      summary.lastToolName = part.tool || summary.lastToolName;
    } else if (part.type === 'step-finish') {
      // Steps add up: 1200 in and 80 out, then a step without tokens, make 1280.
      summary.tokens += (part.tokens?.input ?? 0) + (part.tokens?.output ?? 0);
    }
  }
  return summary;
}
