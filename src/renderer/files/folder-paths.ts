/** What the folder picker reads out of a path that is being typed, and out of the folders that the box lists for it. */
import type { BoxReply } from '../../shared/box-calls.ts';

export type Worktree = BoxReply<'git:list-worktrees'>[number];
export type FolderRow = BoxReply<'fs:list-dirs'>['entries'][number];

export function parentPath(text: string): string {
  const path = text.trim();
  if (!path.startsWith('/')) return path;
  return path.slice(0, Math.max(1, path.lastIndexOf('/')));
}

/** The folder whose subfolders show: what follows the last slash is still being typed. */
export const listedFolder = (path: string): string => (path === '~/' ? '~' : parentPath(path));

/** A slash at the end says that the folder is chosen and its subfolders are meant. */
export const openedFolder = (path: string): string => (path.endsWith('/') ? path : `${path}/`);

export const chosenFolder = (path: string): string => (path === '/' ? path : path.replace(/\/$/, ''));

/** The path's folders, from the top one down to itself. */
export function breadcrumbs(text: string): string[] {
  const path = text.trim();
  if (!path.startsWith('/')) return path ? [path] : [];
  const names = path.split('/').filter(Boolean);
  return ['/', ...names.map((_, index) => `/${names.slice(0, index + 1).join('/')}`)];
}

export const crumbLabel = (crumb: string): string =>
  crumb === '/' ? crumb : crumb.slice(crumb.lastIndexOf('/') + 1);

export const visibleFolders = (rows: readonly FolderRow[], showHidden: boolean): readonly FolderRow[] =>
  showHidden ? rows : rows.filter(({ hidden }) => !hidden);

function commonBeginning([first = '', ...others]: string[]): string {
  let length = first.length;
  for (const other of others) {
    while (!other.startsWith(first.slice(0, length))) length -= 1;
  }
  return first.slice(0, length);
}

/** How the typed path can go on, or null. Folders of an earlier listing don't count, nor do hidden ones unless they show. */
export function completePath(path: string, folders: readonly FolderRow[]): string | null {
  const inFolder = path.slice(0, path.lastIndexOf('/') + 1);
  const found = folders
    .filter(folder => folder.path.startsWith(path) && folder.path === inFolder + folder.name)
    .map(folder => folder.path);
  const whole = found.length === 1 ? openedFolder(found[0]!) : commonBeginning(found);
  return whole.length > path.length ? whole : null;
}

export function gitStateLabel(worktrees: readonly Worktree[] | null | undefined): string {
  const branch = worktrees?.[0]?.branch;
  return branch ? `⎇ ${branch}` : '';
}

export const hasWorktreeFanOut = (worktrees: readonly Worktree[] | null | undefined): boolean =>
  (worktrees?.length ?? 0) > 1;

export const worktreeName = ({ path, branch }: Worktree): string =>
  path.split('/').findLast(Boolean) || branch || 'wt';
