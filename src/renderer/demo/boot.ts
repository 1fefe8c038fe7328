/** Puts the demo in the place of box and host. Page storage has been swapped before this is even fetched. */
import { setWindowApi } from '../foundation/api.ts';
import { pinDemoClock } from '../foundation/clock.ts';
import { useStore } from '../foundation/store/store.ts';
import { setPeekFetch } from '../transcript/media/peek.ts';
import { createDemoApi } from './demo-api.ts';
import { demoPeekFetch } from './fixtures/tree.ts';
import { ROUTINES_T0 } from './routines/fixtures.ts';
import { DEMO_T0, pickDemoState } from './states.ts';

export function bootDemo(): void {
  const state = pickDemoState(new URLSearchParams(location.search));
  setPeekFetch(demoPeekFetch);
  setWindowApi(createDemoApi(state));
  pinDemoClock(state.startsWith('routines') ? ROUTINES_T0 : DEMO_T0);
  if (state === 'reconnecting')
    useStore.getState().setConnectionState({ state: 'reconnecting', attempt: 2, backoffMs: 5000 });
}
