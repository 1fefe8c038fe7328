/** Finds what may name a file in free text. It guesses generously: only what the box confirms becomes a link. */
import { findLinks, type LinkMatch, linkTextNodes } from './find-links.ts';

export interface Lines {
  line?: number;
  /** Only when it is after `line`. */
  endLine?: number;
}

export interface PathRef extends Lines {
  path: string;
}

export interface PathMatch extends PathRef {
  start: number;
  end: number;
  /** The path and its lines, as they were written. */
  raw: string;
}

const MAX_PATH_CHARS = 1024;
/** Marks the links that markdown gets for its paths. */
export const FILE_SCHEME = 'brelo-file:';

const SEGMENT = String.raw`[\p{L}\p{N}_.+@%\-]+`;
const SUFFIX = String.raw`:(\d+)(?::\d+|-(\d+))?|#L(\d+)(?:-L?(\d+))?`;
const NOT_WITHIN_WORD = String.raw`(?<![\p{L}\p{N}_.\-/~@$:\\#%+])`;
const PATH_RE = new RegExp(`${NOT_WITHIN_WORD}((?:~?/)?${SEGMENT}(?:/${SEGMENT})*/?)(?:${SUFFIX})?`, 'gu');
const SUFFIX_RE = new RegExp(`(?:${SUFFIX})$`);
const BARE_RE = new RegExp(`^${SEGMENT}(?:${SUFFIX})?$`, 'u');
const EXT_RE = /^[\p{L}\p{N}]{1,10}$/u;
const LETTER = /\p{L}/u;
/** What a sentence may put behind a path. */
const TRAILING_JUNK = '.-+@%';

function lineRange(first = '0', last = '0'): Lines {
  const [line, endLine] = [Number(first), Number(last)];
  if (line < 1) return {};
  return endLine > line ? { line, endLine } : { line };
}

export const lineSuffix = ({ line, endLine }: Lines): string =>
  !line ? '' : endLine && endLine > line ? `:${line}-${endLine}` : `:${line}`;

export function parsePathRef(raw: string): PathRef {
  const suffix = SUFFIX_RE.exec(raw);
  if (!suffix) return { path: raw };
  return { path: raw.slice(0, suffix.index), ...lineRange(suffix[1] ?? suffix[3], suffix[2] ?? suffix[4]) };
}

/** A loop, because a pattern would start over at each of ten thousand dots. */
function withoutTrailingJunk(path: string): string {
  let end = path.length;
  while (end > 0 && TRAILING_JUNK.includes(path[end - 1]!)) end -= 1;
  return path.slice(0, end);
}

/** In the order of the text. What lies within one of `links` is left out. */
export function findPaths(text: string, links?: LinkMatch[]): PathMatch[] {
  if (!text.includes('/')) return [];
  const taken = links ?? findLinks(text);
  const matches: PathMatch[] = [];
  let nextLink = 0;
  for (const { 0: whole, 1: written = '', index: start } of text.matchAll(PATH_RE)) {
    if (!written.includes('/')) continue;
    const raw = whole === written ? withoutTrailingJunk(whole) : whole;
    const ref = parsePathRef(raw);
    if (!ref.path.includes('/') || ref.path.length > MAX_PATH_CHARS || !LETTER.test(ref.path)) continue;
    const end = start + raw.length;
    while (taken[nextLink] && taken[nextLink]!.end <= start) nextLink += 1;
    if (end <= (taken[nextLink]?.start ?? end)) matches.push({ ...ref, start, end, raw });
  }
  return matches;
}

function isFileName(name: string): boolean {
  const dot = name.lastIndexOf('.');
  const extension = dot < 0 ? '' : name.slice(dot + 1);
  return EXT_RE.test(extension) && LETTER.test(extension) && !name.includes('..');
}

/** For inline code, where a name without a folder counts too, but only when it is all there is. */
export function findWholePath(text: string): PathMatch | null {
  const raw = text.trim();
  if (findLinks(raw, 'whole').length > 0) return null;
  const ref = parsePathRef(raw);
  const isWhole = raw.includes('/')
    ? findPaths(raw)[0]?.raw === raw
    : BARE_RE.test(raw) && isFileName(ref.path);
  const start = text.indexOf(raw);
  return isWhole ? { ...ref, start, end: start + raw.length, raw } : null;
}

/** For the markdown parser, after the web addresses have become links. */
export const linkPathsInTree = () =>
  linkTextNodes(text =>
    findPaths(text).map(({ start, end, raw }) => ({
      start,
      end,
      text: raw,
      href: FILE_SCHEME + encodeURIComponent(raw),
    })),
  );
