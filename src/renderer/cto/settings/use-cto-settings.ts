import { useRef, useState } from 'react';
import type { CtoSettings } from '../../../shared/cto-details.ts';
import { boxApi } from '../../foundation/api.ts';
import { failureText, isUnanswered } from '../../rules/failures.ts';
import { isObj } from '../../rules/values.ts';
import { useAdoptingRead } from '../budget/use-adopting-read.ts';
import { tell, tellFailure, toldRead } from '../details/telling.ts';

async function readSettings(): Promise<CtoSettings> {
  const config = await boxApi().configGet();
  if (!isObj(config)) throw new Error('Your box sent an unexpected answer.');
  return config;
}

/** Saves under way lie over what the box holds, so one that fails takes only its own change with it. */
export function useCtoSettings() {
  const held = useRef<CtoSettings | null>(null);
  // Once they show, a failed reading has its line on the page.
  const read = useAdoptingRead('cto-settings', () =>
    held.current ? readSettings() : toldRead('the CTO settings', readSettings)(),
  );
  const [underWay, setUnderWay] = useState<CtoSettings[]>([]);
  /** Oldest first. */
  const sent = useRef<CtoSettings[]>([]);
  held.current = read.data;

  /** Answers whether the box has confirmed it. */
  async function save(patch: CtoSettings): Promise<boolean> {
    sent.current.push(patch);
    setUnderWay([...sent.current]);
    try {
      const waits = (await boxApi().configUpdate({ ...patch }))?.ctoDoctrineRestartPending === true;
      // Answers may overtake each other: what was sent earlier for the same control then no longer counts.
      const at = sent.current.indexOf(patch);
      if (at >= 0) {
        const isSameControl = (other: CtoSettings) => Object.keys(other).some(key => key in patch);
        sent.current = sent.current.filter((other, index) => index >= at || !isSameControl(other));
        held.current = { ...held.current, ...patch, ctoDoctrineRestartPending: waits };
        await read.adopt(held.current);
      }
      if (waits && ('ctoStyle' in patch || 'ctoHouseRules' in patch)) {
        tell(
          'Saved. It applies when the box is idle — the agent service restarts automatically at the next quiet moment (any turn running then is ended).',
        );
      }
      return true;
    } catch (error) {
      tellFailure(failureText(error, "Couldn't update"));
      // It may have been stored all the same.
      if (isUnanswered(error)) void read.reload();
      return false;
    } finally {
      sent.current = sent.current.filter(other => other !== patch);
      setUnderWay([...sent.current]);
    }
  }

  const settings: CtoSettings | null = read.data && Object.assign({}, read.data, ...underWay);
  return { settings, save, error: read.error, reload: read.reload };
}
