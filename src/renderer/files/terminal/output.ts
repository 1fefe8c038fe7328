/**
 * What a pty prints, on its way to the widget. A program may print faster than any widget draws, so the widget gets one
 * piece after the other, and what would scroll out of its memory before anybody saw it isn't drawn at all.
 */

/** The widget lets the page breathe between pieces, never within one. */
const PIECE_CHARS = 8192;
/** Drawn in a moment. Leaving out less would save nobody's time. */
const SOON_DRAWN_ROWS = 2000;

/** After so long the page's other news has its turn, three times as long. Else all chats fall behind. */
const DRAWING_MS = 6;
const LONGEST_TURN_MS = 50;

export const STOP = '\x03';

// biome-ignore lint/suspicious/noControlCharactersInRegex: a program's way to switch its screen, cursor, mouse and paste.
const MODES = /\x1b\[\?[\d;]+[hl]/g;
export const GAP = '\x1b[m\r\n\x1b[2m[output left out]\x1b[m\r\n';

/** Lines that are told again are alike for longer. */
const ALIKE_CHARS = 100;

/** A joined pty may print on before it tells its last output again, and that holds those lines too. */
export function toldOnce(text: string): string {
  const again = text.indexOf(text.slice(0, ALIKE_CHARS), ALIKE_CHARS);
  let end = 0;
  while (end < again && text[end] === text[again + end]) end += 1;
  return text.slice(end < again ? end : 0);
}

interface Piece {
  text: string;
  /** At most. */
  rows: number;
}

function rowsOf(text: string, cols: number): number {
  let rows = Math.ceil(text.length / cols);
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) rows += 1;
  return rows;
}

export class Output {
  private waiting: Piece[] = [];
  private rows = 0;
  /** Switched in what was left out, and still in force. */
  private missedModes = '';
  private hasGap = false;
  private isDrawing = false;
  private spentMs = 0;
  /** What the program printed before it heard of it still comes in. */
  private isStopped = false;

  constructor(
    private readonly draw: (text: string, drawn: () => void) => void,
    private readonly room: () => { cols: number; rows: number },
  ) {}

  add(data: string): void {
    const { cols, rows } = this.room();
    for (let at = 0; at < data.length; at += PIECE_CHARS) {
      const text = data.slice(at, at + PIECE_CHARS);
      const piece = { text, rows: rowsOf(text, cols) };
      this.rows += piece.rows;
      const last = this.waiting.at(-1);
      // The widget takes some milliseconds for each, however short.
      if (last && last.text.length + text.length <= PIECE_CHARS) {
        last.text += text;
        last.rows += piece.rows;
      } else this.waiting.push(piece);
    }
    this.leaveOut(this.isStopped ? SOON_DRAWN_ROWS : rows);
    if (!this.isDrawing) this.drawNext();
  }

  /** Whoever has stopped a program wants to see that it has stopped. */
  heed(keys: string): void {
    this.isStopped = keys === STOP;
    if (this.isStopped) this.leaveOut(SOON_DRAWN_ROWS);
  }

  /** The oldest goes, up to the end of a line. The newest stays, however long it is. */
  private leaveOut(allowed: number): void {
    let count = 0;
    while (this.rows > allowed && count < this.waiting.length - 1) this.rows -= this.waiting[count++]!.rows;
    if (count === 0) return;
    const left = this.waiting.splice(0, count);
    for (const { text } of left) this.missedModes += text.match(MODES)?.join('') ?? '';
    this.hasGap = true;
    const next = this.waiting[0]!;
    next.text = next.text.slice(next.text.indexOf('\n') + 1);
  }

  private drawNext = (): void => {
    const piece = this.waiting.shift();
    this.isDrawing = piece !== undefined;
    if (!piece) {
      this.spentMs = 0;
      return;
    }
    this.rows -= piece.rows;
    const gap = this.hasGap ? this.missedModes + GAP : '';
    this.hasGap = false;
    this.missedModes = '';
    const begun = performance.now();
    this.draw(gap + piece.text, () => {
      this.spentMs += performance.now() - begun;
      const isHurried = this.isStopped || this.waiting.length === 0;
      if (isHurried || this.spentMs < DRAWING_MS) return this.drawNext();
      setTimeout(this.drawNext, Math.min(3 * this.spentMs, LONGEST_TURN_MS));
      this.spentMs = 0;
    });
  };
}
