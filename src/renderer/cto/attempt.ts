import type { CtoReply } from '../../shared/cto.ts';
import { failureText } from '../rules/failures.ts';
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

/** The reply when the box went along. Else null, and a toast says "Couldn't <what>" and why. */
export async function attempt<Reply extends CtoReply>(
  what: string,
  request: () => Promise<Reply | null>,
  { done, unknown = 'unknown', refused, thrown = what }: Words = {},
): Promise<Reply | null> {
  try {
    const reply = await request();
    if (reply?.ok) {
      if (done) tell(done);
      return reply;
    }
    const reason = reply?.error;
    tellFailure(refused ? reason || refused : failureText(reason || unknown, `Couldn't ${what}`));
  } catch (error) {
    tellFailure(failureText(error, `Couldn't ${thrown}`));
  }
  return null;
}
