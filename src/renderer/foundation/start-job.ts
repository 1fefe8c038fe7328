/** Hands work to an agent in the background, as a job of the session that it comes from. */
import type { BoxArgs } from '../../shared/box-calls.ts';
import { boxApi } from './api.ts';
import { carryOutStep } from './carry-out.ts';
import { useStore } from './store/store.ts';

/** Fails with the reason. When the box's answer is lost, the job is looked for: whoever presses again pays twice. */
export async function startJob(wish: BoxArgs<'delegate:start'>[0]): Promise<void> {
  const known = new Set(Object.values(useStore.getState().jobs).map(({ id }) => id));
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
