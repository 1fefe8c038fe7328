/** Hands work to an agent in the background, as a job of the session that it comes from. */
import type { BoxArgs } from '../../shared/box-calls.ts';
import { failureText } from '../rules/failures.ts';
import { listOf } from '../rules/values.ts';
import { boxApi } from './api.ts';
import { carryOutStep } from './carry-out.ts';

/** Fails with the reason. When the box's answer is lost, the job is looked for: whoever presses again pays twice. */
export async function startJob(wish: BoxArgs<'delegate:start'>[0]): Promise<void> {
  // By the box itself: the store knows neither all that have ended nor those of the last half minute.
  const listed = await boxApi()
    .delegateList()
    .catch(failure => {
      throw new Error(failureText(failure));
    });
  const known = new Set(listOf(listed).map(({ id }) => id));
  const start = async () => {
    const reply = await boxApi().delegateStart(wish);
    if (reply?.ok !== true) throw new Error(reply?.error || "Couldn't start the background job.");
  };
  await carryOutStep(start, {
    reload: async () => boxApi().delegateList(),
    isDone: jobs =>
      jobs.some(({ id, parentSessionID }) => parentSessionID === wish.sessionID && !known.has(id)),
  });
}
