/** What the box's file search answers: paths from the searched folder, or absolute ones; a folder ends in a slash. */

const withoutTail = (path: string): string => path.replace(/\/+$/, '');

export function resultTarget(folder: string, result: string): { abs: string; kind: 'file' | 'dir' } {
  const path = result.startsWith('/') ? result : `${withoutTail(folder)}/${result.replace(/^\.\//, '')}`;
  return { abs: withoutTail(path) || '/', kind: result.endsWith('/') ? 'dir' : 'file' };
}

/** The path before, at and after the first place that holds the query. */
export function splitMatch(path: string, query: string): [string, string, string] {
  const wanted = query.trim().toLowerCase();
  const start = wanted ? path.toLowerCase().indexOf(wanted) : -1;
  if (start < 0) return [path, '', ''];
  const end = start + wanted.length;
  return [path.slice(0, start), path.slice(start, end), path.slice(end)];
}
