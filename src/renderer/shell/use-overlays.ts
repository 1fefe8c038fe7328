import { useCallback, useEffect, useState } from 'react';
import { useStore } from '../foundation/store/store.ts';
import type { RoutinesView } from '../routines/routines-root.tsx';

type Overlay = { kind: 'cto' } | { kind: 'routines'; view: RoutinesView } | null;

/** The overseeing agent or the routines lie over the sessions, one at a time, until the user goes elsewhere. */
export function useOverlays() {
  const [overlay, setOverlay] = useState<Overlay>(null);
  const navSeq = useStore(state => state.navSeq);

  // biome-ignore lint/correctness/useExhaustiveDependencies: every step elsewhere closes them.
  useEffect(() => setOverlay(null), [navSeq]);

  const kind = overlay?.kind ?? null;
  useEffect(() => useStore.setState({ overlay: kind }), [kind]);

  return {
    ctoOpen: overlay?.kind === 'cto',
    routinesView: overlay?.kind === 'routines' ? overlay.view : null,
    openCto: useCallback(() => setOverlay({ kind: 'cto' }), []),
    close: useCallback(() => setOverlay(null), []),
    setRoutinesView: useCallback(
      (view: RoutinesView | null) => setOverlay(view && { kind: 'routines', view }),
      [],
    ),
  };
}
