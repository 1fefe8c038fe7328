/** Why a reply was cut off, and what the user can do about it. */
import type { TruncationInfo } from '../../../shared/transcript.ts';

type TruncationKind = TruncationInfo['kind'];

/**
 * Lower-cases the reason first, so 'MAX_TOKENS' and 'max_tokens' reach the same case. A null,
 * undefined or unlisted reason falls through to null, which means there is no cut to report.
 */
export function classifyFinish(
  reason: string | null | undefined,
  { lastPartIsToolUse }: { lastPartIsToolUse: boolean },
): TruncationKind | null {
  switch (reason?.toLowerCase()) {
    case 'model_context_window_exceeded':
      return 'context-wall';
    case 'max_tokens':
    case 'length':
      // Only the output limit asks about the last part. A full context stays 'context-wall' even
      // when a tool call was being written.
      return lastPartIsToolUse ? 'tool-cutoff' : 'output-cap';
    default:
      return null;
  }
}

/**
 * The Record type makes the compiler demand a text for each kind, so describeTruncation can look
 * one up without a fallback.
 */
const TEXTS: Record<TruncationKind, { label: string; hint: string }> = {
  'output-cap': {
    label: 'truncated (output limit)',
    hint: 'Response hit the per-turn output cap. Ask the model to continue, or raise the max output budget for this provider.',
  },
  'context-wall': {
    label: 'truncated (context full)',
    hint: "Response hit the model's context window mid-generation. Run /compact to free space, or start a new session.",
  },
  'tool-cutoff': {
    label: 'tool call cut off — retry needed',
    hint: "The model was emitting a tool call when it hit the output limit, so the call is incomplete and won't execute. Retry the turn (optionally with a higher max output).",
  },
};

export const describeTruncation = (kind: TruncationKind): { label: string; hint: string } => TEXTS[kind];
