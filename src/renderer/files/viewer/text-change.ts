/** How a file's new text takes the place of its old one under a reader's eyes. */

/** The one edit that makes `to` of `from`. */
export function minimalChange(from: string, to: string): { from: number; to: number; insert: string } {
  const shorter = Math.min(from.length, to.length);
  let prefix = 0;
  while (prefix < shorter && from[prefix] === to[prefix]) prefix += 1;
  let suffix = 0;
  while (suffix < shorter - prefix && from.at(-1 - suffix) === to.at(-1 - suffix)) suffix += 1;
  return { from: prefix, to: from.length - suffix, insert: to.slice(prefix, to.length - suffix) };
}

const RECOGNISED_BY_CHARS = 120;

/**
 * Takes the number of the line at `at` in `from`, and returns where the line with that number starts in `to`; if there
 * is none, the last line.
 */
function sameLine(from: string, to: string, at: number): number {
  const linesAbove = from.slice(0, at).split('\n').length - 1;
  const lines = to.split('\n', linesAbove + 1);
  return lines.slice(0, -1).reduce((start, line) => start + line.length + 1, 0);
}

/** Where the line at `at` stands in the new text: the nearest place that has its words, or else the same line. */
export function findPlaceAgain(from: string, to: string, at: number): number {
  const words = from.slice(at, at + RECOGNISED_BY_CHARS);
  const places = [to.indexOf(words, at), to.lastIndexOf(words, at)].filter(place => place >= 0);
  return places.sort((a, b) => Math.abs(a - at) - Math.abs(b - at))[0] ?? sameLine(from, to, at);
}
