/** The page's one copy of the public catalogue, with its index. */

import { useEffect } from 'react';
import { create } from 'zustand';
import type { CatalogueEntry } from '../../../shared/catalogue.ts';
import { installedApi } from '../../foundation/api.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { sharedRead } from '../../rules/shared-read.ts';
import { listOf } from '../../rules/values.ts';
import { createModelIndex, type ModelIndex } from './model-index.ts';

export interface RoutingCatalog {
  supported: boolean;
  entries: CatalogueEntry[];
  /** Null while there are no entries. */
  matcher: ModelIndex | null;
}

/**
 * Six hours, 21,600,000 ms.
 */
const STALE_MS = 6 * 3_600_000;

const useCatalog = ofBox(create<RoutingCatalog>(() => ({ supported: false, entries: [], matcher: null })));
let fetchedAt = 0;

const catalog = sharedRead(async () => {
  const { opencodeModelCatalog } = installedApi();
  // Leaves before the store and fetchedAt are touched, so supported keeps its value.
  if (!opencodeModelCatalog) return;
  try {
    const reply = await opencodeModelCatalog();
    const entries = listOf(reply?.entries);
    // An empty reply replaces the earlier entries too, and its null matcher makes the next mount
    // ask again.
    const matcher = entries.length > 0 ? createModelIndex(entries) : null;
    useCatalog.setState({ supported: reply?.supported === true, entries, matcher });
  } catch {
    // The last copy serves on.
  }
  // Set after a failure as well: a copy at hand then counts as fresh for another six hours. With
  // no matcher the time doesn't matter.
  fetchedAt = Date.now();
});

export function useRoutingCatalog(): RoutingCatalog {
  // Checked on mount only; a component that stays mounted doesn't ask again when the copy grows
  // old.
  useEffect(() => {
    if (!useCatalog.getState().matcher || Date.now() - fetchedAt > STALE_MS) void catalog.ensure();
  }, []);
  return useCatalog();
}
