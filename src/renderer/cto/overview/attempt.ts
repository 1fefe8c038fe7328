import type { CtoReply } from '../../../shared/cto.ts';
import { failureText } from '../../rules/failures.ts';
import { tell, tellFailure } from '../details/telling.ts';

interface Words {
  done?: string;
  /** The reason, when the box gives none. */
  unknown?: string;
  /** In the place of `what` when the request itself fails. */
  thrown?: string;
}

/** True when the box went along. Else a toast says "Couldn't <what>" and why. */
export async function attempt(
  what: string,
  request: () => Promise<CtoReply | null>,
  { done, unknown = 'unknown', thrown = what }: Words = {},
): Promise<boolean> {
  try {
    const reply = await request();
    if (!reply?.ok) tellFailure(failureText(reply?.error || unknown, `Couldn't ${what}`));
    else if (done) tell(done);
    return Boolean(reply?.ok);
  } catch (error) {
    tellFailure(failureText(error, `Couldn't ${thrown}`));
    return false;
  }
}
