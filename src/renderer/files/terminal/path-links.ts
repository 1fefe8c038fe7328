/** Paths in a terminal's output, as links to their previews. */
import type { IBufferLine, ILink, ILinkProvider, Terminal } from '@xterm/xterm';
import { boxApi } from '../../foundation/api.ts';
import { PREVIEW_PATH_EVENT, raisePageEvent } from '../../foundation/page-events.ts';
import { listOf } from '../../rules/values.ts';
import { parsePathRef } from '../../transcript/text/find-paths.ts';

/** A script without capitals may have no spaces either, so its letters end a path. */
const WHOLE = /(?<![\p{Lu}\p{Ll}\d])[~/][\p{Lu}\p{Ll}\w./~@+-]*[\p{Lu}\p{Ll}\w-](?::\d+)?/gu;
/** As compilers write it. Without its line it is too often something else. */
const RELATIVE = /(?<![\w./~@:-])[\w.-][\w./-]*\.[A-Za-z]\w*:\d+/g;

interface WrittenPath {
  /** With its line. */
  raw: string;
  offset: number;
}

const find = (pattern: RegExp, text: string): WrittenPath[] =>
  [...text.matchAll(pattern)].map(({ 0: raw, index }) => ({ raw, offset: index }));

/** What starts from the shell's folder, and may be no path at all. */
export const findRelativePaths = (text: string): WrittenPath[] => find(RELATIVE, text);

/** "/tmp" and "~user" are too often something else: a path has a slash after its first sign. */
export function findBoxPaths(text: string): WrittenPath[] {
  const relative = findRelativePaths(text);
  const isWithin = ({ offset }: WrittenPath) =>
    relative.some(other => other.offset <= offset && offset < other.offset + other.raw.length);
  return find(WHOLE, text).filter(path => path.raw.includes('/', 1) && !isWithin(path));
}

/** A wide character takes two cells, and one cell may hold several code units. Counts from 1. */
function columnAt(line: IBufferLine, offset: number): number {
  let column = 0;
  for (let passed = 0; passed < offset; ) {
    const cell = line.getCell(column);
    passed += cell?.getChars().length || 1;
    column += cell?.getWidth() || 1;
  }
  return column + 1;
}

interface FoundPath extends WrittenPath {
  path: string;
}

/** The shell may have gone on to another folder, with files of the same names. */
async function isOnlyOne(base: string, path: string): Promise<boolean> {
  const ending = `/${path.replace(/^(\.\/)+/, '')}`;
  const found = await boxApi()
    .opencodeFindFiles({ query: ending.slice(1), directory: base })
    .catch(() => null);
  return listOf(found).filter(each => `/${each}`.endsWith(ending)).length <= 1;
}

/** Those that the box has, and where. */
async function lookUp(base: string, written: WrittenPath[]): Promise<FoundPath[]> {
  if (written.length === 0) return [];
  const paths = written.map(({ raw }) => parsePathRef(raw).path);
  const reply = await boxApi()
    .fsResolvePaths({ base, paths })
    .catch(() => null);
  const found = new Map(listOf(reply?.results).map(row => [row?.input, row?.ok ? row.abs : null]));
  const links = written.map(async (each, index) => {
    const path = found.get(paths[index]!);
    return path && (await isOnlyOne(base, paths[index]!)) ? [{ ...each, path }] : [];
  });
  return (await Promise.all(links)).flat();
}

function provider(widget: Terminal, findPaths: (text: string) => FoundPath[] | Promise<FoundPath[]>) {
  const linksOf = (line: IBufferLine, y: number, paths: FoundPath[]): ILink[] =>
    paths.map(({ raw, offset, path }) => {
      const x = columnAt(line, offset);
      return {
        text: raw,
        range: { start: { x, y }, end: { x: x + raw.length - 1, y } },
        decorations: { underline: true, pointerCursor: true },
        activate: () =>
          raisePageEvent(PREVIEW_PATH_EVENT, { path, label: path, line: parsePathRef(raw).line }),
      };
    });
  return {
    async provideLinks(y, offer) {
      const line = widget.buffer.active.getLine(y - 1);
      const links = line ? linksOf(line, y, await findPaths(line.translateToString(true))) : [];
      offer(links.length > 0 ? links : undefined);
    },
  } satisfies ILinkProvider;
}

export const pathLinks = (widget: Terminal): ILinkProvider =>
  provider(widget, text => findBoxPaths(text).map(each => ({ ...each, path: parsePathRef(each.raw).path })));

/** `base` is where the shell started. The box has to be asked, so the others don't wait for these. */
export const relativePathLinks = (widget: Terminal, base: string): ILinkProvider =>
  provider(widget, text => lookUp(base, findRelativePaths(text)));
