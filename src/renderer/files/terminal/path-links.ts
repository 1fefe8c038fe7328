/** Paths in a terminal's output, as links to their previews. */
import type { IBufferLine, ILinkProvider, Terminal } from '@xterm/xterm';
import { PREVIEW_PATH_EVENT, raisePageEvent } from '../../foundation/page-events.ts';

const RUN = /(?<![A-Za-z0-9])[~/][\w./~-]*[\w-]/g;

/** "/tmp" and "~user" are too often something else: a path has a slash after its first sign. */
export const findBoxPaths = (text: string): { path: string; offset: number }[] =>
  [...text.matchAll(RUN)].flatMap(({ 0: path, index }) =>
    path.includes('/', 1) ? [{ path, offset: index }] : [],
  );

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

export const pathLinks = (widget: Terminal): ILinkProvider => ({
  provideLinks(y, offer) {
    const line = widget.buffer.active.getLine(y - 1);
    if (!line) return offer(undefined);
    const links = findBoxPaths(line.translateToString(true)).map(({ path, offset }) => {
      const x = columnAt(line, offset);
      return {
        text: path,
        range: { start: { x, y }, end: { x: x + path.length - 1, y } },
        decorations: { underline: true, pointerCursor: true },
        activate: () => raisePageEvent(PREVIEW_PATH_EVENT, { path }),
      };
    });
    offer(links.length > 0 ? links : undefined);
  },
});
