import { join } from 'node:path';

/** "~" and what stands below it lie in the user's home folder; any other text is left as it is. */
export function expandTilde(path: string, home: string): string {
  if (path === '~') return home;
  return /^~[/\\]/.test(path) ? join(home, path.slice(2)) : path;
}
