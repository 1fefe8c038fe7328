/** What a subagent's card says of it. */
import { countOf, formatDuration, formatTokens } from '../../rules/format.ts';
import type { ChildSummary, SubagentInfo } from '../../stream/subagents.ts';

type Status = SubagentInfo['status'];

/** The subagent's own frames are ahead of the stored call. */
export function effectiveStatus(stored: Status, live: 'running' | 'idle' | undefined): Status {
  if (stored === 'running' && live === 'idle') return 'completed';
  return stored === 'completed' && live === 'running' ? 'running' : stored;
}

/** "running · 4 tools (grep) · 1m4s · 19k tokens" */
export function taskFigures(status: Status, durationMs: number | null, summary: ChildSummary): string {
  const { toolCount, lastToolName, tokens } = summary;
  const atWork = status === 'running' && lastToolName ? ` (${lastToolName})` : '';
  return [
    status,
    toolCount > 0 && countOf(toolCount, 'tool') + atWork,
    durationMs !== null && formatDuration(durationMs),
    tokens > 0 && formatTokens(tokens),
  ]
    .filter(Boolean)
    .join(' · ');
}

/** Without the tags in which the engine hands it to the agent. A result that was cut off lacks the closing ones. */
export function taskResult(output: string): string {
  const opening = /^\s*<task\b[^>]*>\s*<task_(?:result|error)>\n?/.exec(output);
  if (!opening) return output;
  return output.slice(opening[0].length).replace(/\n?<\/task_(?:result|error)>\s*<\/task>\s*$/, '');
}
