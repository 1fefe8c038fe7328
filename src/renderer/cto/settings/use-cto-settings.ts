import { useRef, useState } from 'react';
import type { CtoSettings } from '../../../shared/cto-details.ts';
import { boxApi } from '../../foundation/api.ts';
import { failureText } from '../../rules/failures.ts';
import { isObj } from '../../rules/values.ts';
import { useAdoptingRead } from '../budget/use-adopting-read.ts';
import { tell, tellFailure, toldRead } from '../details/telling.ts';

const readSettings = toldRead('the CTO settings', async (): Promise<CtoSettings> => {
  const config = await boxApi().configGet();
  if (!isObj(config)) throw new Error('Your box sent an unexpected answer.');
  return config;
});

/** Saves under way lie over what the box holds, so one that fails takes only its own change with it. */
export function useCtoSettings() {
  const read = useAdoptingRead('cto-settings', readSettings);
  const [underWay, setUnderWay] = useState<CtoSettings[]>([]);
  const held = useRef(read.data);
  held.current = read.data;

  async function save(patch: CtoSettings): Promise<void> {
    setUnderWay(patches => [...patches, patch]);
    try {
      const waits = (await boxApi().configUpdate({ ...patch }))?.ctoDoctrineRestartPending === true;
      held.current = { ...held.current, ...patch, ctoDoctrineRestartPending: waits };
      await read.adopt(held.current);
      if (waits && ('ctoStyle' in patch || 'ctoHouseRules' in patch)) {
        tell(
          'Saved. It applies when the box is idle — the agent service restarts automatically at the next quiet moment (any turn running then is ended).',
        );
      }
    } catch (error) {
      tellFailure(failureText(error, "Couldn't update"));
    }
    setUnderWay(patches => patches.filter(other => other !== patch));
  }

  const settings: CtoSettings | null = read.data && Object.assign({}, read.data, ...underWay);
  return { settings, save, error: read.error, reload: read.reload };
}
