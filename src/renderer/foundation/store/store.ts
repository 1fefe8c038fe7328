/** The page's one store: views select single fields of it, everything else calls its actions. */
import { create } from 'zustand';
import { createBackgroundSync } from './background-sync.ts';
import { createChat } from './chat.ts';
import { createConfig } from './config.ts';
import { createConnection } from './connection.ts';
import { initialFields } from './initial.ts';
import { createNavigation } from './navigation.ts';
import { createNotices } from './notices.ts';
import { createServices } from './services.ts';
import { createSettings } from './settings.ts';
import { quiet } from './slice.ts';
import { readSnapshot } from './snapshot.ts';
import type { StoreState } from './state.ts';
import { createStatus } from './status.ts';
import { createSync } from './sync.ts';

/**
 * The empty first call lets TypeScript infer the middleware's types while `StoreState` is given by
 * hand. The slices are built from the same `set` and `get`, so an action in one can call those of
 * another. With spreads, a later slice would win over an earlier one if both had the same key.
 */
export const useStore = create<StoreState>()(
  quiet((...store) => ({
    ...initialFields(),
    ...createSync(...store),
    ...createConfig(...store),
    ...createNavigation(...store),
    ...createSettings(...store),
    ...createStatus(...store),
    ...createBackgroundSync(...store),
    ...createServices(...store),
    ...createChat(...store),
    ...createNotices(...store),
    ...createConnection(...store),
  })),
);

/** Fills the store from the last run, before the first drawing. */
export function loadPersistedSnapshot(boxId: string | null | undefined): void {
  const saved = readSnapshot(boxId ?? '');
  // A snapshot takes the same way as a payload from the box. Before anything was heard `syncSeq`
  // is null, so it is accepted whatever its number.
  if (saved) useStore.getState().applySyncPayload(saved);
}
