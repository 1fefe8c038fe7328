/** The box's project list as every screen may rely on it: what can't be placed is left out, the rest made whole. */
import type { Project, ProjectWindow, RailNode } from '../../../shared/workspace.ts';
import { isFiniteNum, isNonEmptyText, isObj, listOf, numOrNull, textIn } from '../../rules/values.ts';

type Fields = Record<string, unknown>;

/** The records that have a key of their own. */
function keyed(list: unknown, key: string, isKey: (value: unknown) => boolean): Fields[] {
  // The first record with a key wins: of windows 0, 0 and 1, the second 0 is dropped. `add`
  // returns the set, which is truthy, so it both notes the key and lets the record pass.
  const seen = new Set<unknown>();
  return listOf(list)
    .filter(isObj)
    .filter(record => isKey(record[key]) && !seen.has(record[key]) && seen.add(record[key]));
}

const idOrNull = (value: unknown): string | null => (isNonEmptyText(value) ? value : null);

/**
 * `worktreePath` and `job` are taken out before the spread, or a malformed value would slip
 * through with the other fields. They return only in the right shape, and are otherwise absent
 * rather than null.
 */
const readWindow = ({ worktreePath, job, ...window }: Fields): ProjectWindow => ({
  ...window,
  index: window.index as number,
  name: textIn(window.name),
  active: window.active === true,
  paneCurrentPath: textIn(window.paneCurrentPath),
  opencodeSessionId: idOrNull(window.opencodeSessionId),
  ...(isNonEmptyText(worktreePath) && { worktreePath }),
  ...(isObj(job) && { job }),
});

/**
 * Each list of children is read by the same rules, so keys are unique among siblings only. Any
 * kind but "virtual" becomes "window".
 */
const readNodes = (list: unknown): RailNode[] =>
  keyed(list, 'key', isNonEmptyText).map(node => ({
    ...node,
    key: node.key as string,
    sessionId: idOrNull(node.sessionId),
    kind: node.kind === 'virtual' ? 'virtual' : 'window',
    windowIndex: numOrNull(node.windowIndex),
    title: textIn(node.title),
    job: isObj(node.job) ? node.job : null,
    outside: node.outside === true,
    children: readNodes(node.children),
  }));

/**
 * The checked fields come after the spread, so they replace the raw ones. A project without a tree
 * list gets no `tree` at all, while an empty list stays an empty list.
 */
export const readProjects = (list: readonly unknown[]): Project[] =>
  keyed(list, 'tmuxSession', isNonEmptyText).map(({ tree, ...project }) => ({
    ...project,
    tmuxSession: project.tmuxSession as string,
    defaultCwd: textIn(project.defaultCwd),
    windows: keyed(project.windows, 'index', isFiniteNum).map(readWindow),
    ...(Array.isArray(tree) && { tree: readNodes(tree) }),
  }));
