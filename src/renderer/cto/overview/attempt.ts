import { boxApi } from '../../foundation/api.ts';
import { failureText } from '../../rules/failures.ts';
import { tell, tellFailure } from '../details/telling.ts';

export interface Outcome {
  ok?: boolean;
  error?: string;
}

/** True when the box went along. Else a toast says "Couldn't <what>" and why. */
export async function attempt(
  what: string,
  request: () => Promise<Outcome>,
  { done, unknown = 'unknown' }: { done?: string; unknown?: string } = {},
): Promise<boolean> {
  try {
    const reply = await request();
    if (!reply.ok) throw new Error(reply.error || unknown);
    if (done) tell(done);
    return true;
  } catch (error) {
    tellFailure(failureText(error, `Couldn't ${what}`));
    return false;
  }
}

export const resumeCto = () =>
  attempt('resume the CTO', () => boxApi().ctoResume(), { unknown: 'resume failed' });
