/** Paths on the box, which has forward slashes, and one on the desktop, which may not. */

const withoutTail = (path: string): string => (path.length > 1 ? path.replace(/\/+$/, '') || '/' : path);

export function dirname(path: string): string {
  const cut = path.lastIndexOf('/');
  return cut === 0 ? '/' : path.slice(0, Math.max(0, cut));
}

export function basename(path: string): string {
  const trimmed = withoutTail(path);
  return trimmed === '/' ? '/' : trimmed.slice(trimmed.lastIndexOf('/') + 1);
}

/** True for the root itself too. */
export function isInsideRoot(root: string, path: string): boolean {
  if (root === '') return false;
  const base = withoutTail(root);
  return path === base || path.startsWith(base === '/' ? '/' : `${base}/`);
}

export function homeRelativePath(path: string, home: string | null | undefined): string {
  if (!home || !isInsideRoot(home, path)) return path;
  const rest = path.slice(withoutTail(home).length).replace(/^\//, '');
  return rest ? `~/${rest}` : '~';
}

/** A path as an address spells it. What isn't escaped properly stays as it is. */
export function percentDecoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Where a download went, for "Saved … to …". Null for what names no file. */
export function describeSavedFile(localPath: unknown): { dir: string; name: string } | null {
  const path = typeof localPath === 'string' ? localPath.trim() : '';
  const cut = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'));
  const name = path.slice(cut + 1);
  if (!name) return null;
  return { dir: path.slice(0, cut === 0 ? 1 : Math.max(0, cut)), name };
}
