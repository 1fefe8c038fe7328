/** How two absolute paths on the box stand to each other. */
import { isInsideRoot } from '../rules/paths.ts';

const segments = (path: string): string[] => path.split('/').filter(Boolean);

function sharedLength(a: string[], b: string[]): number {
  const parting = a.findIndex((segment, at) => segment !== b[at]);
  return parting < 0 ? a.length : parting;
}

export function commonAncestor(a: string, b: string): string {
  const own = segments(a);
  return `/${own.slice(0, sharedLength(own, segments(b))).join('/')}`;
}

export function relativeTo(from: string, to: string): string {
  const [start, end] = [segments(from), segments(to)];
  const shared = sharedLength(start, end);
  return [...start.slice(shared).map(() => '..'), ...end.slice(shared)].join('/') || '.';
}

/** The path from the root on, or all of it when it doesn't lie beneath. */
export function pathWithin(root: string, path: string): string {
  const relative = isInsideRoot(root, path) ? relativeTo(root, path) : '.';
  return relative === '.' ? path : relative;
}

/** The folders strictly between the two, from the top. */
export function ancestorsWithin(root: string, path: string): string[] {
  if (!isInsideRoot(root, path)) return [];
  const folders = segments(path).map((_, at, all) => `/${all.slice(0, at + 1).join('/')}`);
  return folders.slice(segments(root).length, -1);
}
