/** Reads what the box says of the overview and the conversation. It may leave any field out. */
import type {
  CtoConversationState,
  CtoDigest,
  FinishedItem,
  HeldSuggestion,
  NeedsYouCard,
  TonightTask,
} from '../../shared/cto.ts';
import { isObj, listOf, numOrNull, recordOf, strOrNull, textIn } from '../rules/values.ts';

export const recordsIn = (list: unknown): Record<string, unknown>[] => listOf(list).filter(isObj);
const textsIn = (list: unknown): string[] => listOf(list).filter(item => typeof item === 'string');
const countIn = (value: unknown): number => numOrNull(value) ?? 0;
const idIn = (value: unknown): string => String(numOrNull(value) ?? textIn(value));

const texts = <Name extends string>(record: Record<string, unknown>, ...names: Name[]) =>
  Object.fromEntries(names.map(name => [name, textIn(record[name])])) as Record<Name, string>;

export const cardsIn = (cards: unknown): NeedsYouCard[] =>
  recordsIn(cards).map(card => ({
    id: idIn(card.id),
    ...texts(card, 'variant', 'title', 'body', 'sourceKind', 'why', 'cls'),
    options: recordsIn(card.options).map(({ label, action }) => ({
      label: textIn(label),
      action: { type: textIn(recordOf(action).type), payload: recordOf(recordOf(action).payload) },
    })),
    sourceId: strOrNull(card.sourceId),
    sessionID: strOrNull(card.sessionID),
    pendingSince: countIn(card.pendingSince),
    repeatCount: Math.max(1, countIn(card.repeatCount)),
    evidence: textsIn(Array.isArray(card.evidence) ? card.evidence : card.refs),
    score: numOrNull(card.score),
    dueMs: numOrNull(card.dueMs),
  }));

export const digestIn = (digest: unknown): CtoDigest | null =>
  isObj(digest)
    ? {
        id: strOrNull(digest.id) ?? undefined,
        items: recordsIn(digest.items).map(item => ({
          ...texts(item, 'tier', 'text', 'sub', 'deep'),
          refs: textsIn(item.refs),
        })),
        heldSuggestions: countIn(digest.heldSuggestions),
      }
    : null;

export const finishedIn = (items: unknown): FinishedItem[] =>
  recordsIn(items).map(item => ({
    ...texts(item, 'kind', 'sessionID', 'oneLiner', 'name', 'status', 'branch', 'detail'),
    ts: numOrNull(item.ts),
  }));

export const heldIn = (rows: unknown): HeldSuggestion[] =>
  recordsIn(rows).map(row => ({
    ...texts(row, 'id', 'text', 'class', 'reason'),
    score: countIn(row.score),
    ts: numOrNull(row.ts),
  }));

export const tasksIn = (tasks: unknown): TonightTask[] =>
  recordsIn(tasks).map(task => texts(task, 'id', 'name', 'prompt', 'cls'));

export function queueIn(reply: unknown): CtoConversationState {
  if (!isObj(reply)) throw new Error('Your box sent an unexpected answer.');
  const counts = recordOf(reply.counts);
  const { human, background } = recordOf(counts.queued);
  const { sessionId, generation } = recordOf(reply.binding);
  return {
    submissions: recordsIn(reply.submissions).map(each => ({
      ...texts(each, 'id', 'origin', 'status', 'messageID', 'abortState', 'abortOutcomeReason'),
      unknownMs: numOrNull(each.unknownMs) ?? undefined,
      staleUnknown: Boolean(each.staleUnknown),
    })),
    counts: {
      queued: { human: countIn(human), background: countIn(background) },
      unresolved: countIn(counts.unresolved),
      terminal: countIn(counts.terminal),
    },
    binding: { sessionId: textIn(sessionId), generation: numOrNull(generation) ?? undefined },
    droppedByPolicy: recordsIn(reply.droppedByPolicy).map(each => ({
      ...texts(each, 'id', 'origin'),
      createdAt: countIn(each.createdAt),
    })),
  };
}
