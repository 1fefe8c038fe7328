/** Cuts markdown into pieces that read alone as they read together, and finds what would take for ever to read. */
import { fromMarkdown } from 'mdast-util-from-markdown';

const ITEM = /^ {0,3}(?:[-+*]|\d{1,9}[.)])(?: {1,4}(?=\S)|\s|$)/;
/** Info after backticks can't have any itself: that would be code within a line. */
const FENCE = /^\s*(`{3,}(?!.*`)|~{3,})/;

/**
 * A growing text keeps all pieces but the last, so only that one has to be parsed again. A piece ends where
 * the next block begins for certain.
 */
export function splitBlocks(text: string): string[] {
  const cuts = [0];
  let isAfterBlank = false;
  /** What belongs to the current list item stands at least this far in. */
  let itemIndent = 0;
  let fence: { mark: string; isInItem: boolean } | null = null;
  let next = 0;
  for (let at = 0; at < text.length; at = next) {
    next = text.indexOf('\n', at) + 1 || text.length;
    const line = text.slice(at, next).trimEnd();
    if (line === '') {
      isAfterBlank = true;
      continue;
    }
    const indent = line.search(/\S/);
    const isInItem = itemIndent > 0 && indent >= itemIndent;
    if (fence && (isInItem || !fence.isInItem)) {
      const mark = FENCE.exec(line)?.[1];
      const depth = indent - (fence.isInItem ? itemIndent : 0);
      if (depth < 4 && mark?.startsWith(fence.mark) && line.trim() === mark) fence = null;
    } else {
      const item = isInItem ? null : ITEM.exec(line)?.[0];
      if (!isInItem && isAfterBlank && indent < 4 && !(item && itemIndent)) {
        if (at > 0) cuts.push(at);
        itemIndent = 0;
      }
      if (item) itemIndent = Math.max(item.length, 2);
      const mark = FENCE.exec(line.slice(item?.length))?.[1];
      fence = mark ? { mark, isInItem: isInItem || Boolean(item) } : null;
    }
    isAfterBlank = false;
  }
  return cuts.map((cut, index) => text.slice(cut, cuts[index + 1]));
}

/** Whether a piece may say something about another: the target of a link, a footnote, HTML with blank lines. */
const isInterwoven = (text: string): boolean =>
  /^ {0,3}(?:\[[^\]\n]+\]:|<(?:pre|script|style|textarea|[!?]))/im.test(text);

/** The parser holds every mark of emphasis or of a link against all others of its paragraph. */
const MAX_MARKS = 2000;
const MARKS = /[*~]+|\[|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gu;
/** So much before a line's text means a hundred lists or quotes in each other. */
const MAX_INDENT = 200;
const INDENT = /^(?:[\s>]|[-+*](?=\s)|\d{1,9}[.)](?=\s))*/;

/** True for what nobody writes but an agent may quote: parsing it would hold up the page for seconds or minutes. */
export const isTangled = (text: string): boolean =>
  text.length > MAX_INDENT &&
  text
    .split(/\n\s*\n/)
    .some(
      paragraph =>
        (paragraph.match(MARKS)?.length ?? 0) > MAX_MARKS ||
        paragraph.split('\n').some(line => INDENT.exec(line)![0].trimEnd().length > MAX_INDENT),
    );

/** Parses the text whole, and tells whether its pieces say the same: each has to begin where a block does. */
export function readsAlikeInPieces(text: string): boolean {
  if (isInterwoven(text) || isTangled(text)) return false;
  const starts = new Set(
    fromMarkdown(text).children.map(({ position }) => position!.start.offset! - position!.start.column + 1),
  );
  let cut = 0;
  return splitBlocks(text)
    .slice(0, -1)
    .every(piece => {
      cut += piece.length;
      return starts.has(cut);
    });
}
