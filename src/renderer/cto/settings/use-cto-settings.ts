/*
 * Reads the CTO settings, keeps them in step with the store and saves patches to them. A save goes
 * through the store; its result is merged into the held copy and adopted by the read, so the page
 * needn't fetch again. What callers get is that copy with the store's outstanding changes laid
 * over it.
 */
import { useEffect, useRef } from 'react';
import type { CtoSettings } from '../../../shared/cto-details.ts';
import { boxApi } from '../../foundation/api.ts';
import { carryOut } from '../../foundation/carry-out.ts';
import { isIn, layOver } from '../../foundation/store/config-changes.ts';
import { useStore } from '../../foundation/store/store.ts';
import { isObj } from '../../rules/values.ts';
import { useAdoptingRead } from '../budget/use-adopting-read.ts';
import { tell, tellFailure, toldRead } from '../details/telling.ts';

async function readSettings(): Promise<CtoSettings> {
  const config = await boxApi().configGet();
  // Thrown, so that a malformed answer is handled as a failed read and never reaches the controls.
  if (!isObj(config)) throw new Error('Your box sent an unexpected answer.');
  return config;
}

export function useCtoSettings() {
  const held = useRef<CtoSettings | null>(null);
  // Once they show, a failed reading has its line on the page.
  const read = useAdoptingRead('cto-settings', () =>
    held.current ? readSettings() : toldRead('the CTO settings', readSettings)(),
  );
  // Renewed at each render, so the reader above and save work with the latest settings.
  held.current = read.data;
  const changes = useStore(state => state.configChanges);
  const { reload } = read;
  useEffect(
    // Another device may have switched the agent off, or on.
    () => useStore.subscribe((now, before) => void (now.boxConfig !== before.boxConfig && reload())),
    [reload],
  );

  /** Returns whether the box has confirmed it. */
  async function save(patch: CtoSettings): Promise<boolean> {
    let waits = false;
    const change = async () => {
      const config = await useStore.getState().saveConfig({ ...patch });
      waits = config.ctoDoctrineRestartPending === true;
      // The patch goes over the held settings and the pending flag over both, so an earlier true
      // is cleared once no restart is awaited.
      held.current = { ...held.current, ...patch, ctoDoctrineRestartPending: waits };
      await read.adopt(held.current);
    };
    const ending = await carryOut(change, {
      whatFailed: "Couldn't update",
      reload: read.reload,
      // Compares only the patched keys; other settings may differ.
      isDone: held => isIn({ ...held }, { ...patch }),
    });
    if (!ending.done) {
      if (ending.message) tellFailure(ending.message);
      return false;
    }
    // Only style and house rules earn this notice, even if a restart is still pending when another
    // setting is saved.
    if (waits && ('ctoStyle' in patch || 'ctoHouseRules' in patch)) {
      tell(
        'Saved. It applies when the box is idle — the agent service restarts automatically at the next quiet moment (any turn running then is ended).',
      );
    }
    return true;
  }

  const settings: CtoSettings | null = read.data && layOver(read.data, changes);
  return { settings, save, loading: read.loading, error: read.error, reload: read.reload };
}
