/** One change on the box, whose end is told in a toast. */
import type { CtoReply } from '../../shared/cto.ts';
import { type Change, carryOut } from '../foundation/carry-out.ts';
import { isUnanswered } from '../rules/failures.ts';
import { tell, tellFailure } from './details/telling.ts';

interface Words {
  done?: string;
  /** The reason, when the box gives none. */
  unknown?: string;
  /** Tells a refusal without a reason. With it, a reason that the box gives stands alone. */
  refused?: string;
  /** In the place of `what` when the request itself fails. */
  thrown?: string;
}

/** Returns whether it was done. If not, a toast says "Couldn't <what>" and why. `seen` finds it where it shows. */
export async function attempt<Held>(
  what: string,
  request: () => Promise<CtoReply | null>,
  { done, unknown = 'unknown', refused, thrown = what }: Words = {},
  seen: Pick<Change<Held>, 'reload' | 'isDone'> = {},
): Promise<boolean> {
  let refusal: string | null = null;
  const act = async () => {
    const reply = await request();
    if (reply?.ok) return;
    const reason = reply?.error || refused || unknown;
    // A request that broke may come back as a reply, too.
    if (!isUnanswered(reason)) refusal = refused ? reason : `Couldn't ${what}: ${reason}`;
    throw new Error(reason);
  };
  const ending = await carryOut(act, { whatFailed: `Couldn't ${thrown}`, ...seen });
  if (ending.done && done) tell(done);
  if (!ending.done && ending.message !== null) tellFailure(refusal ?? ending.message);
  return ending.done;
}
