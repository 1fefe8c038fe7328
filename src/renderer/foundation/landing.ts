/** The window moves only with its user: what is ready late comes into sight only for somebody who still waits for it. */
import type { PlaceOrProject } from '../rules/place.ts';
import { hasWrittenSince } from './kit/take-focus.ts';
import { useStore } from './store/store.ts';

/** Shows the window here at once; a box that misses it loses nothing. */
function landIn({ project, window }: PlaceOrProject): void {
  const { activateWindow, setActive } = useStore.getState();
  if (window === undefined) setActive({ project });
  else activateWindow({ project, window }).catch(() => {});
}

/**
 * Begins at the press that asks for something, and returns the way to it. That is taken only if the user hasn't gone
 * elsewhere since, and isn't writing to another agent. It answers whether it was: else they find the session in the
 * sidebar.
 */
export function beginLanding(): (place: PlaceOrProject) => boolean {
  const start = useStore.getState();
  const startedAt = performance.now();
  return place => {
    const { navSeq, overlay, boxSeq, drafts, activeDraftId } = useStore.getState();
    const isHere = navSeq === start.navSeq && overlay === start.overlay && boxSeq === start.boxSeq;
    // What is typed into a draft that is being sent goes with it.
    const goesAlong = drafts.some(({ id, submitting }) => id === activeDraftId && submitting);
    const isAwaited = isHere && (goesAlong || !hasWrittenSince(startedAt));
    if (isAwaited) landIn(place);
    return isAwaited;
  };
}
