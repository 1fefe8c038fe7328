/** Hands work to an agent in the background, as a job of the session that it comes from. */
import type { BoxArgs } from '../../shared/box-calls.ts';
import { BoxLeftError } from '../rules/failures.ts';
import { orOverdue } from '../rules/shared-read.ts';
import { boxApi } from './api.ts';
import { type Change, carryOutStep } from './carry-out.ts';

const LIST_PATIENCE_MS = 2000;

/**
 * Finds what is about to be added to a list of the box, should the answer be lost: whoever presses again pays twice. The
 * list serves nothing else, so that without it the work begins all the same.
 */
export async function findingNew<Held extends { id: string }>(
  list: () => Promise<Held[]>,
  isIt: (held: Held) => boolean,
): Promise<Change<Held[]>> {
  const before = await orOverdue(list(), LIST_PATIENCE_MS).catch(error => {
    if (error instanceof BoxLeftError) throw error;
    return null;
  });
  if (!before) return {};
  const known = new Set(before.map(({ id }) => id));
  return { reload: list, isDone: listed => listed.some(held => isIt(held) && !known.has(held.id)) };
}

/** Fails with the reason. */
export async function startJob(wish: BoxArgs<'delegate:start'>[0]): Promise<void> {
  // By the box itself: the store knows neither all that have ended nor those of the last half minute.
  const finding = await findingNew(
    async () => boxApi().delegateList(),
    ({ parentSessionID }) => parentSessionID === wish.sessionID,
  );
  await carryOutStep(async () => {
    const reply = await boxApi().delegateStart(wish);
    if (reply?.ok !== true) throw new Error(reply?.error || "Couldn't start the background job.");
  }, finding);
}
