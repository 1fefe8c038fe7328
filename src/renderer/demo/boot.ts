/** Puts the demo in the place of box and host. Page storage has been swapped before this is even fetched. */
import { setWindowApi } from '../foundation/api.ts';
import { pinDemoClock } from '../foundation/clock.ts';
import { openFile } from '../foundation/explorer-file.ts';
import { useStore } from '../foundation/store/store.ts';
import { setPeekFetch } from '../transcript/media/peek.ts';
import { createDemoApi } from './demo-api.ts';
import { FIRST_FILE } from './fixtures/explorer.ts';
import { demoPeekFetch } from './fixtures/tree.ts';
import { tellNotAvailable } from './refusals.ts';
import { ROUTINES_T0 } from './routines/fixtures.ts';
import { DEMO_T0, pickDemoState } from './states.ts';

/** In a smaller window the file would hide the conversation. */
const ROOM_FOR_BOTH_PX = 1200;

/** Left alone, a link would be fetched by this browser and then handed to the host. */
function keepLinkIn(event: MouseEvent): void {
  if (event.button > 1 || !(event.target as Element).closest('a[target=_blank]')) return;
  event.preventDefault();
  tellNotAvailable();
}

export function bootDemo(): void {
  const query = new URLSearchParams(location.search);
  const state = pickDemoState(query);
  const now = query.get('state')?.startsWith('routines') ? ROUTINES_T0 : DEMO_T0;
  setPeekFetch(demoPeekFetch);
  setWindowApi(createDemoApi(state, now));
  pinDemoClock(now);
  if (state === 'explorer' && window.innerWidth >= ROOM_FOR_BOTH_PX) openFile(FIRST_FILE);
  for (const type of ['click', 'auxclick'] as const) window.addEventListener(type, keepLinkIn, true);
  if (state === 'reconnecting')
    useStore.getState().setConnectionState({ state: 'reconnecting', attempt: 2, backoffMs: 5000 });
}
