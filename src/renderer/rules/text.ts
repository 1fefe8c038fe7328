/** Long and untidy text made fit to show: quotes, tool output, the matches of a search. */
import type { ToolState } from '../../shared/transcript.ts';
import { isNonEmptyText } from './values.ts';

const QUOTE_MAX = 240;
const QUOTE_HEAD = 140;
const QUOTE_TAIL = 80;

/** A cut may fall into an emoji. What is left of it is no text that a model's provider has to take. */
const HALF_CHARACTERS = /\p{Surrogate}/gu;

export function truncateMiddle(text: string, max: number, head: number, tail: number): string {
  if (text.length <= max) return text;
  return `${text.slice(0, head).trimEnd()} … ${text.slice(-tail).trimStart()}`.replace(HALF_CHARACTERS, '');
}

const REASON_MAX = 600;

/** An error for one line. Providers may put a whole page or file into theirs, which would hold up the window. */
export const shortReason = (text: string): string => truncateMiddle(text, REASON_MAX, 400, 150);

/** A markdown quote of what was selected, or null when that was only white space. */
export function buildQuoteBlock(
  selection: string,
  max = QUOTE_MAX,
  head = QUOTE_HEAD,
  tail = QUOTE_TAIL,
): string | null {
  const text = selection.replace(/\s+/g, ' ').trim();
  return text ? `> ${truncateMiddle(text, max, head, tail)}\n\n` : null;
}

/** Drops blank lines at both ends. The first line keeps its indentation, the last its blanks. */
export function trimOutputEdges(text: string): string {
  const inked = text.trimEnd().length;
  const lastBreak = text.slice(inked).search(/\r?\n/);
  return text.slice(0, lastBreak < 0 ? undefined : inked + lastBreak).replace(/^(?:[ \t]*\r?\n)+/, '');
}

/** What a tool printed, or has printed so far. */
export function resolveToolOutput(state: ToolState | null | undefined): string {
  return [state?.output, state?.metadata?.output].find(isNonEmptyText) ?? '';
}

/** A stretch of text that runs over several pieces, such as a row's text nodes. */
interface HighlightRange {
  startNode: number;
  startOffset: number;
  endNode: number;
  endOffset: number;
}

const offsetAtNode = (lengths: readonly number[], node: number): number =>
  lengths.slice(0, node).reduce((sum, length) => sum + length, 0);

function nodeForOffset(lengths: readonly number[], offset: number): number {
  let end = 0;
  const node = lengths.findIndex(length => {
    end += length;
    return end > offset;
  });
  return node < 0 ? Math.max(0, lengths.length - 1) : node;
}

/** Where the query stands in the pieces' joined text, whatever its case. */
export function planHighlightRanges(
  lengths: readonly number[],
  text: string,
  query: string,
): HighlightRange[] {
  if (!query.trim()) return [];
  // Not by lower-casing the text: some letters grow by it, and every place after them would be off.
  const pattern = new RegExp(query.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'), 'giu');
  const place = (offset: number) => {
    const node = nodeForOffset(lengths, offset);
    return { node, offset: offset - offsetAtNode(lengths, node) };
  };
  return [...text.matchAll(pattern)].map(match => {
    const start = place(match.index);
    const end = place(match.index + match[0].length);
    return { startNode: start.node, startOffset: start.offset, endNode: end.node, endOffset: end.offset };
  });
}
