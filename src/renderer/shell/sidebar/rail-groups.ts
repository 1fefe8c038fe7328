/** How the sidebar groups a project's sessions, and the keys by which the keyboard moves over its rows. */
import type { Project, RailNode } from '../../../shared/workspace.ts';
import { type ListedWindow, resolvePin, windowPinId } from '../../rules/place.ts';
import { flattenDescendants, projectTreeRoots, windowNode } from '../../rules/rail.ts';

/**
 * One row with everything beneath it, drawn one level in. The root is missing when it is pinned: it
 * then stands among the pins, and its descendants stay here.
 */
export interface RailGroup {
  key: string;
  root: RailNode | null;
  kids: RailNode[];
}

const nodesOf = ({ root, kids }: RailGroup): RailNode[] => (root ? [root, ...kids] : kids);

/** Without the box's tree, job windows stand under the window that started them. */
function groupsFromWindows(project: Project): RailGroup[] {
  const windows = new Map(project.windows.map(window => [window.index, window]));
  const children = new Map<number, number[]>();
  const roots: number[] = [];
  for (const { index, job } of project.windows) {
    const parent = job?.parentWindowIndex;
    if (parent === undefined || !windows.has(parent)) roots.push(index);
    else
      children.set(
        parent,
        [...(children.get(parent) ?? []), index].sort((a, b) => a - b),
      );
  }
  const nodeOf = (index: number) => windowNode(windows.get(index)!, project.tmuxSession);
  const below = (index: number): RailNode[] =>
    (children.get(index) ?? []).flatMap(child => [nodeOf(child), ...below(child)]);
  return roots.map(index => ({ key: `w${index}`, root: nodeOf(index), kids: below(index) }));
}

function groupsFromTree(project: Project, roots: RailNode[]): RailGroup[] {
  const groups = roots.map(root => ({ key: root.key, root, kids: flattenDescendants(root) }));
  const named = new Set(
    groups.flatMap(nodesOf).map(node => (node.kind === 'window' ? node.windowIndex : null)),
  );
  const unnamed = project.windows
    .filter(window => !named.has(window.index))
    .map(window => windowNode(window, project.tmuxSession))
    .map(root => ({ key: root.key, root, kids: [] }));
  return [...groups, ...unnamed];
}

export function buildRailGroups(project: Project, isPinned: (window: number) => boolean): RailGroup[] {
  const roots = projectTreeRoots(project);
  const groups = roots ? groupsFromTree(project, roots) : groupsFromWindows(project);
  return groups
    .map(group => {
      const { kind, windowIndex } = group.root!;
      const pinned = kind === 'window' && windowIndex !== null && isPinned(windowIndex);
      return pinned ? { ...group, root: null } : group;
    })
    .filter(({ root, kids }) => root || kids.length > 0);
}

export interface PinnedRow extends ListedWindow {
  pinId: string;
}

/** Pins whose window is gone stay stored and show nowhere. */
export const resolvePinnedRows = (projects: Project[], pinnedWindows: string[]): PinnedRow[] =>
  [...new Set(pinnedWindows)].flatMap(pinId => {
    const listed = resolvePin(projects, pinId);
    return listed ? [{ ...listed, pinId }] : [];
  });

export interface RailModel {
  /** By project name. */
  groups: Map<string, RailGroup[]>;
  /** By navigation key: the sessions that no window shows, of folded projects too. */
  virtualTargets: Map<string, { project: Project; node: RailNode }>;
}

export const virtualNavKey = (project: string, node: RailNode): string => `vrt:${project}:${node.key}`;

export function buildRailModel(projects: Project[], pinnedIds: ReadonlySet<string>): RailModel {
  const groups: RailModel['groups'] = new Map();
  const virtualTargets: RailModel['virtualTargets'] = new Map();
  for (const project of projects) {
    const name = project.tmuxSession;
    const own = buildRailGroups(project, window => pinnedIds.has(windowPinId({ project: name, window })));
    groups.set(name, own);
    for (const node of own.flatMap(nodesOf)) {
      if (node.kind === 'virtual') virtualTargets.set(virtualNavKey(name, node), { project, node });
    }
  }
  return { groups, virtualTargets };
}

/** Null for a node that names a window the project doesn't have: it has no row. */
export function nodeNavKey(project: Project, node: RailNode, child: boolean): string | null {
  if (node.kind === 'virtual') return virtualNavKey(project.tmuxSession, node);
  const shown = project.windows.some(({ index }) => index === node.windowIndex);
  return shown ? `${child ? 'job' : 'win'}:${project.tmuxSession}:${node.windowIndex}` : null;
}

/** The rows that the keyboard can rest on, top to bottom. */
export function buildNavKeys(
  projects: Project[],
  pinnedRows: PinnedRow[],
  collapsed: ReadonlySet<string>,
  { groups }: RailModel,
): string[] {
  const rows = projects.flatMap(project => {
    const name = project.tmuxSession;
    const own = collapsed.has(name) ? [] : (groups.get(name) ?? []);
    return [
      `group:${name}`,
      ...own.flatMap(group => nodesOf(group).map(node => nodeNavKey(project, node, node !== group.root))),
    ];
  });
  return [...pinnedRows.map(({ pinId }) => `pin:${pinId}`), ...rows].filter(key => key !== null);
}

export function projectForNavKey(key: string): string | null {
  const [, group, withIndex] = /^(?:group:(.+)|(?:win|job):(.*):[^:]*)$/s.exec(key) ?? [];
  return group ?? withIndex ?? null;
}

/**
 * How well a session fits what was typed into the command palette; 0 is no match. The words in one
 * piece win, the earlier the better; else the letters in their order, with 10 for each neighbour.
 */
export function fuzzySessionScore(query: string, session: string, project: string): number {
  if (query === '') return 1;
  const wanted = query.toLowerCase();
  const text = `${session} ${project}`.toLowerCase();
  const at = text.indexOf(wanted);
  if (at >= 0) return 1000 - at;
  let score = 100;
  let found = 0;
  let previous = Number.NEGATIVE_INFINITY;
  for (let i = 0; i < text.length && found < wanted.length; i++) {
    if (text[i] !== wanted[found]) continue;
    if (i === previous + 1) score += 10;
    previous = i;
    found += 1;
  }
  return found === wanted.length ? score : 0;
}
