/** Reads what the box says of the conversation. It may leave any field out. */
import type { CtoConversationState } from '../../shared/cto.ts';
import { isObj, numOrNull, recordOf, recordsIn, textIn } from '../rules/values.ts';

/**
 * A figure that can't be read as a number becomes 0, so the counters always hold a number.
 */
const countIn = (value: unknown): number => numOrNull(value) ?? 0;

/**
 * Reads the named fields through textIn into an object keyed by those same names. The type
 * parameter carries the names along, so spreading the result gives typed fields.
 */
const texts = <Name extends string>(record: Record<string, unknown>, ...names: Name[]) =>
  Object.fromEntries(names.map(name => [name, textIn(record[name])])) as Record<Name, string>;

/**
 * Throws when the reply as a whole isn't an object. The result is built field by field, so
 * whatever else the box sends is dropped here.
 */
export function queueIn(reply: unknown): CtoConversationState {
  if (!isObj(reply)) throw new Error('Your box sent an unexpected answer.');
  const counts = recordOf(reply.counts);
  const { human, background } = recordOf(counts.queued);
  const { sessionId, generation } = recordOf(reply.binding);
  // A missing unknownMs or generation stays undefined and can be told from a real 0, unlike the
  // counts and createdAt.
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
