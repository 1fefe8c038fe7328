/** The rail's rows as the store has them, which projects are folded away, and where the keyboard rests. */
import { useCallback, useEffect, useMemo, useState } from 'react';
import type { Project, ProjectWindow, RailNode } from '../../../shared/workspace.ts';
import { loadCollapsed, saveCollapsed } from '../../foundation/folded-projects.ts';
import { useStore } from '../../foundation/store/store.ts';
import { moveMenuHighlight } from '../../rules/keyboard.ts';
import { resolvePin, windowAt } from '../../rules/place.ts';
import {
  buildNavKeys,
  buildRailModel,
  projectForNavKey,
  type RailModel,
  resolvePinnedRows,
} from './rail-groups.ts';

/** A project's header has neither a window nor a node. */
interface FocusedRow {
  project: Project;
  window?: ProjectWindow;
  node?: RailNode;
}

/**
 * Turns a key into its row, trying the kinds in turn: nodes from the model, pins, windows, then
 * project headers. The order matters, since the later steps take a key apart on the assumption
 * that the earlier ones have ruled it out. Null means that the row has gone.
 */
function rowAt(projects: Project[], { virtualTargets }: RailModel, navKey: string): FocusedRow | null {
  const virtual = virtualTargets.get(navKey);
  if (virtual) return virtual;
  const name = projectForNavKey(navKey);
  if (name === null) return resolvePin(projects, navKey.slice('pin:'.length));
  if (!navKey.startsWith('group:')) {
    // The window's number follows the last colon: a key that ends in ":12" gives 12, whatever
    // colons come before.
    const window = Number(navKey.slice(navKey.lastIndexOf(':') + 1));
    return windowAt(projects, { project: name, window });
  }
  const project = projects.find(({ tmuxSession }) => tmuxSession === name);
  return project ? { project } : null;
}

function useCollapsed() {
  // The function is passed and not called, so the stored set is read for the first drawing only.
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(loadCollapsed);
  useEffect(() => saveCollapsed(collapsed), [collapsed]);
  // What is stored has gone along with the projects' new names.
  const windowChanges = useStore(state => state.windowChanges);
  // The value of `windowChanges` for which the set was last loaded.
  const [followed, setFollowed] = useState(windowChanges);
  if (followed !== windowChanges) {
    // Set while drawing, so React starts over before anything with the old names is shown. Without
    // this line the condition would hold each time and the drawing would never end.
    setFollowed(windowChanges);
    setCollapsed(loadCollapsed());
  }

  const setProjectCollapsed = useCallback((project: string, fold: (isFolded: boolean) => boolean) => {
    // Returns the very set it was given when nothing changes, which spares a drawing and a save.
    // Otherwise it makes a new one, since the effect and the memos compare by identity.
    setCollapsed(held => {
      const folded = fold(held.has(project));
      if (folded === held.has(project)) return held;
      return new Set(folded ? [...held, project] : [...held].filter(name => name !== project));
    });
  }, []);
  return [collapsed, setProjectCollapsed] as const;
}

/**
 * Focus and folding are local state, so a second caller would get its own. The order of `navKeys`
 * must match the order in which the rows are drawn: `useRailKeys` counts row elements and passes
 * that index to `focusAt`.
 */
export function useRail() {
  const projects = useStore(state => state.projects);
  const pinnedWindows = useStore(state => state.pinnedWindows);
  const [collapsed, setProjectCollapsed] = useCollapsed();
  const [focusedKey, setFocusedKey] = useState<string | null>(null);

  const pinnedRows = useMemo(() => resolvePinnedRows(projects, pinnedWindows), [projects, pinnedWindows]);
  const pinnedIds = useMemo(() => new Set(pinnedRows.map(({ pinId }) => pinId)), [pinnedRows]);
  const model = useMemo(() => buildRailModel(projects, pinnedIds), [projects, pinnedIds]);
  const navKeys = useMemo(
    () => buildNavKeys(projects, pinnedRows, collapsed, model),
    [projects, pinnedRows, collapsed, model],
  );
  // Drops the focus when its row has left the list. The update runs while drawing and can't loop,
  // because null doesn't meet the condition.
  if (focusedKey !== null && !navKeys.includes(focusedKey)) setFocusedKey(null);

  return {
    projects,
    pinnedRows,
    pinnedIds,
    groups: model.groups,
    collapsed,
    setProjectCollapsed,
    focusedKey,
    focusedRow: focusedKey === null ? null : rowAt(projects, model, focusedKey),
    focusFirst: () => setFocusedKey(navKeys[0] ?? null),
    focusLast: () => setFocusedKey(navKeys.at(-1) ?? null),
    // Counts from the end for negative numbers: going up from a button in the first row asks for
    // -1 and lands on the last.
    focusAt: (index: number) => setFocusedKey(navKeys.at(index) ?? null),
    moveFocus: (step: 1 | -1) =>
      setFocusedKey(
        navKeys[moveMenuHighlight(navKeys.indexOf(focusedKey ?? ''), step, navKeys.length)] ?? null,
      ),
  };
}

export type Rail = ReturnType<typeof useRail>;
