/**
 * What the box adds to a transcript when it is asked for the view: runs of tool calls, finished turns,
 * cut-off replies, shown media. The page carries it for transcripts that come from no box.
 */
import type {
  CanonicalMediaEntry,
  Message,
  MessageView,
  TruncationInfo,
  TurnView,
} from '../../../shared/transcript.ts';
import { isBackgroundResultPart, partsOf } from '../../rules/parts.ts';
import { isFiniteNum } from '../../rules/values.ts';
import { tokensSpent } from '../../stream/turns.ts';
import { canonicalMediaEntries, withFileViews } from './media.ts';
import { type RunLedger, type RunViewOptions, withRunViews } from './runs.ts';
import { classifyFinish, describeTruncation } from './truncation.ts';

interface ViewOptions extends RunViewOptions {
  /** The agent works, so its last reply finishes no turn yet. */
  running?: boolean;
  ledger?: RunLedger | null;
}

/** The user begins a turn, and so does a background job with its result. */
const beginsTurn = (message: Message): boolean =>
  message.info.role === 'user' || partsOf(message).some(isBackgroundResultPart);

/** By the id of each turn's last message. */
export function computeTurns(messages: Message[], { running = false } = {}): Map<string, TurnView> {
  const turns = new Map<string, TurnView>();
  const heads = messages.flatMap((message, index) => (beginsTurn(message) ? [index] : []));
  for (const [nth, head] of heads.entries()) {
    const replies = messages.slice(head + 1, heads[nth + 1]).map(({ info }) => info);
    const [seed] = replies;
    const last = replies.at(-1);
    const completed = last?.time?.completed;
    if (!seed || !last || !isFiniteNum(completed)) continue;
    if (running && last === messages.at(-1)?.info) continue;
    const created = replies.map(({ time }) => time?.created).find(isFiniteNum);
    const tokens = tokensSpent(replies);
    turns.set(last.id, {
      durationMs: created !== undefined && completed > created ? completed - created : null,
      tokens: tokens > 0 ? tokens : null,
      verbSeedId: seed.id,
    });
  }
  return turns;
}

export function truncationOf(message: Message): TruncationInfo | null {
  const { role, finish } = message.info;
  if (role !== 'assistant') return null;
  const reasons = partsOf(message).flatMap(part => (part.type === 'step-finish' && part.reason) || []);
  const kind = classifyFinish(reasons.at(-1) ?? finish, { lastPartIsToolUse: finish === 'tool-calls' });
  return kind && { kind, ...describeTruncation(kind) };
}

function mediaByMessage(messages: Message[]): Map<string, CanonicalMediaEntry[]> {
  const media = new Map<string, CanonicalMediaEntry[]>();
  for (const { ownerMessageId, ...entry } of canonicalMediaEntries(messages)) {
    const shown = media.get(ownerMessageId);
    if (shown) shown.push(entry);
    else media.set(ownerMessageId, [entry]);
  }
  return media;
}

export function annotateView(messages: Message[], options: ViewOptions = {}): Message[] {
  const turns = computeTurns(messages, options);
  const media = mediaByMessage(messages);
  return withRunViews(messages, options.ledger, options).map(stamped => {
    const message = withFileViews(stamped);
    const { id } = message.info;
    const view: MessageView = { ...message.view };
    const turn = turns.get(id);
    const truncation = truncationOf(message);
    const shown = media.get(id);
    if (turn) view.turn = turn;
    if (truncation) view.truncation = truncation;
    if (shown) view.media = shown;
    return Object.keys(view).length > 0 ? { ...message, view } : message;
  });
}
