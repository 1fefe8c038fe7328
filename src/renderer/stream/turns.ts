/** What stands under a turn: how long it takes or took, what it cost in tokens, and which verb goes with it. */
import type { ProgressRecord } from '../../shared/box-services.ts';
import type { Message, MessageInfo } from '../../shared/transcript.ts';
import { formatTokens } from '../rules/format.ts';
import { isBackgroundResultMessage } from '../rules/parts.ts';
import { shortReason } from '../rules/text.ts';
import { isFiniteNum, isObj, strOrNull } from '../rules/values.ts';

const SPINNER_VERBS = [
  ['Cogitating', 'Cogitated'],
  ['Ruminating', 'Ruminated'],
  ['Pondering', 'Pondered'],
  ['Reflecting', 'Reflected'],
  ['Considering', 'Considered'],
  ['Deliberating', 'Deliberated'],
  ['Musing', 'Mused'],
  ['Contemplating', 'Contemplated'],
  ['Generating', 'Generated'],
  ['Forging', 'Forged'],
  ['Brewing', 'Brewed'],
  ['Crafting', 'Crafted'],
] as const;

/** One message id always gives the same verb, while the turn runs and after. */
export function verbIndexFor(messageId: string): number {
  let hash = 0;
  for (let i = 0; i < messageId.length; i++) hash = (Math.imul(hash, 31) + messageId.charCodeAt(i)) | 0;
  return Math.abs(hash) % SPINNER_VERBS.length;
}

export const presentVerbFor = (messageId: string): string => SPINNER_VERBS[verbIndexFor(messageId)]![0];
export const pastVerbFor = (messageId: string): string => SPINNER_VERBS[verbIndexFor(messageId)]![1];

/** What the agent has written and thought in these messages. */
export const tokensSpent = (messages: readonly MessageInfo[]): number =>
  messages.reduce((sum, { tokens }) => sum + (tokens?.output ?? 0) + (tokens?.reasoning ?? 0), 0);

/** What to say under a message whose turn ended in an error. That the user stopped it is none. */
export function turnFailureOf({ error }: MessageInfo): string | null {
  if (!isObj(error) || error.name === 'MessageAbortedError') return null;
  const reason = strOrNull(error.data?.message);
  return reason ? `Ended with an error: ${shortReason(reason)}` : 'Ended with an error';
}

/** The turn that the agent works on, or its last one. */
export interface LiveTurn {
  startedAt: number;
  tokens: number;
  verbSeedId: string;
}

export function computeLiveTurn(messages: Message[] | null | undefined): LiveTurn | null {
  const headAt = messages?.findLastIndex(
    message => message.info.role === 'user' || isBackgroundResultMessage(message),
  );
  if (!messages || headAt === undefined || headAt < 0) return null;
  // What follows the last user message or result can only be the agent's.
  const answers = messages.slice(headAt + 1).map(({ info }) => info);
  const head = messages[headAt]!.info;
  const startedAt = [answers[0], head].map(info => info?.time?.created).find(isFiniteNum);
  if (startedAt === undefined) return null;
  return {
    startedAt,
    tokens: tokensSpent(answers),
    verbSeedId: (answers[0] ?? head).id,
  };
}

/** The line beside the working indicator, with a fitting verb or the steps that the agent reports. */
export function workingIndicatorLabel(
  progress: Pick<ProgressRecord, 'state' | 'step' | 'total'> | null | undefined,
  fallbackVerb: string,
  elapsed: string,
  tokens: number,
): string {
  const spent = tokens ? ` · ${formatTokens(tokens)}` : '';
  if (progress?.state !== 'working') return `${fallbackVerb}… · ${elapsed}${spent}`;
  const { step, total } = progress;
  const steps = step != null && total != null ? ` ${step}/${total} ·` : '';
  return `·${steps} ${elapsed}${spent}`;
}

/** Reported progress can mean that the user has to decide something. */
export const progressAttentionKind = (state: string | null | undefined): 'blocked' | null =>
  state === 'blocked' ? 'blocked' : null;
