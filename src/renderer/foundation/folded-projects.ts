/** The projects whose sessions the user has folded away in the sidebar, by name. */
import { readJson, writeJson } from './page-storage.ts';

const COLLAPSE_KEY = 'brelo:collapsed-projects';

export function loadCollapsed(): Set<string> {
  const stored = readJson(COLLAPSE_KEY);
  return new Set(Array.isArray(stored) ? stored : []);
}

export const saveCollapsed = (collapsed: ReadonlySet<string>): void =>
  writeJson(COLLAPSE_KEY, [...collapsed]);
