import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import type { LauncherRow } from '../../shared/box-calls.ts';
import { installedApi } from '../foundation/api.ts';
import { readSavedMode, type SessionMode, writeSavedMode } from '../foundation/preferences.ts';
import { useRead } from '../foundation/use-read.ts';
import type { ListedWindow } from '../rules/place.ts';
import { isNonEmptyText, listOf } from '../rules/values.ts';
import { Terminals } from './terminals.ts';

const NO_LAUNCHERS: LauncherRow[] = [];

/** The agents that the box can start in a terminal now; asked anew for each chat. */
function useLaunchers(activeSessionId: string | null): LauncherRow[] {
  const { data, reload } = useRead(
    'launchers',
    async () =>
      listOf(await installedApi().launchersList?.()).filter(
        row => isNonEmptyText(row?.id) && isNonEmptyText(row.label),
      ),
    { steady: true },
  );
  const askedFor = useRef(activeSessionId);
  useEffect(() => {
    // Sending it takes a millisecond or two, which the switch can't spare.
    if (askedFor.current !== activeSessionId) setTimeout(reload);
    askedFor.current = activeSessionId;
  }, [activeSessionId, reload]);
  return data?.length ? data : NO_LAUNCHERS;
}

/** How the active window is looked at: as a chat, in a terminal, or in an agent's own terminal. */
export function useSessionMode(active: ListedWindow | null) {
  const activeSessionId = active?.window.opencodeSessionId ?? null;
  const launchers = useLaunchers(activeSessionId);
  const [chosen, setChosen] = useState<{ sessionId: string; mode: SessionMode } | null>(null);
  const [terminals] = useState(() => new Terminals());
  useEffect(() => terminals.start(), [terminals]);
  const mounts = useStoreOf(terminals.mounts);

  const mode = useMemo<SessionMode>(() => {
    if (!active) return 'chat';
    if (!activeSessionId) return 'terminal';
    return chosen?.sessionId === activeSessionId ? chosen.mode : readSavedMode(activeSessionId, launchers);
  }, [active, activeSessionId, chosen, launchers]);

  useEffect(() => {
    if (active) terminals.show(active, mode);
  }, [terminals, active, mode]);

  const setMode = useCallback(
    (next: SessionMode) => {
      if (!activeSessionId) return;
      writeSavedMode(activeSessionId, next);
      setChosen({ sessionId: activeSessionId, mode: next });
    },
    [activeSessionId],
  );

  return { mode, setMode, launchers, mounts };
}
