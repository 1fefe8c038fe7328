/** One of the dashboard's lists, kept fresh while somebody sees it. */
import { useState } from 'react';
import type { InstalledApi } from '../../../shared/api.ts';
import { installedApi } from '../../foundation/api.ts';
import { useRead } from '../../foundation/use-read.ts';
import { failureText, isUnanswered, messageOf } from '../../rules/failures.ts';
import { tellFailure } from '../details/telling.ts';

export const isOlderBox = (error: unknown): boolean => /\bHTTP 404\b/.test(messageOf(error));

/** A burst of the box's notices leads to one read. */
const SETTLE_MS = 200;
/** The box tells how many there are of each and not which, and of some changes nothing at all. */
const POLL_MS = 60_000;

export function useList<Reply>(
  /** Null asks nothing. */
  label: string | null,
  isInSight: boolean,
  ask: (api: InstalledApi) => Promise<Reply> | undefined,
) {
  const [failure, setFailure] = useState<string | null>(null);
  const read = async () => {
    try {
      const answer = (await ask(installedApi())) ?? null;
      setFailure(null);
      return answer;
    } catch (error) {
      setFailure(messageOf(error));
      // A line that is down has its own banner, and these reads go on by themselves.
      if (!isOlderBox(error) && !isUnanswered(error) && messageOf(error) !== failure)
        tellFailure(failureText(error, `Couldn't refresh ${label}`));
      throw error;
    }
  };
  return useRead(label, read, {
    steady: true,
    settleMs: SETTLE_MS,
    everyMs: isOlderBox(failure) ? undefined : POLL_MS,
    rests: !isInSight,
    changes: (api, changed) => [api.onCtoState?.(changed)],
  });
}
