/** Puts the demo in the place of box and host. Page storage has been swapped before this is even fetched. */
import { setWindowApi } from '../foundation/api.ts';
import { pinDemoClock } from '../foundation/clock.ts';
import { openFile } from '../foundation/explorer-file.ts';
import { setRightPanel } from '../foundation/right-panel.ts';
import { useStore } from '../foundation/store/store.ts';
import { setPeekFetch } from '../transcript/media/peek.ts';
import { openAtFirst, setGroupExpanded } from '../transcript/tools/group.tsx';
import { createDemoApi } from './demo-api.ts';
import { FIRST_EDIT, FIRST_FILE } from './fixtures/explorer.ts';
import { demoPeekFetch } from './fixtures/tree.ts';
import { tellNotAvailable } from './refusals.ts';
import { ROUTINES_T0 } from './routines/fixtures.ts';
import { DEMO_T0, pickDemoState } from './states.ts';

/** In a smaller window what stands beside it would hide the conversation. */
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
  setGroupExpanded(FIRST_EDIT.group, true);
  openAtFirst.add(FIRST_EDIT.call);
  if (window.innerWidth >= ROOM_FOR_BOTH_PX) {
    if (state === 'explorer') openFile(FIRST_FILE);
    if (state === 'artifacts') setRightPanel(null, 'artifacts');
  }
  for (const type of ['click', 'auxclick'] as const) window.addEventListener(type, keepLinkIn, true);
  if (state === 'reconnecting')
    useStore.getState().setConnectionState({ state: 'reconnecting', attempt: 2, backoffMs: 5000 });
}
