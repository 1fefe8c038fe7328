/**
 * When a pty is joined again, the box may tell its last output anew, with what was printed while nobody heard it. What
 * stands on the screen already isn't drawn twice, and no question of a program is answered twice: its answer is typed.
 */

/** Less may be alike by chance: a prompt, or a row that a program has drawn again. */
const ALIKE_CHARS = 1000;
/** More than a box tells. */
const KEPT_CHARS = 200 * ALIKE_CHARS;
/** So long after its answer a box may take to tell before anything else is drawn. */
const SOON_MS = 300;
/** What comes within this time is looked through as one. */
const TOGETHER_MS = 50;
/** A line that is slower is taken for dead, and the pty is joined anew. */
const LATEST_MS = 45_000;

/** Where `part` ends in `text`, the last place first, at least so many characters apart. */
function endsOf(part: string, text: string, apart = 1): number[] {
  const ends: number[] = [];
  for (let at = text.lastIndexOf(part); at >= 0; at = at < apart ? -1 : text.lastIndexOf(part, at - apart))
    ends.push(at + part.length);
  return ends;
}

/**
 * What `told` adds to the end of `shown`. Nothing unless it tells that again, from where one of its pieces begins: a
 * program that draws its screen anew may only end as before.
 */
function addedTo(shown: string, told: string, pieces: readonly number[]): string | undefined {
  const end = shown.slice(-ALIKE_CHARS);
  const ends = endsOf(end, told, end.length);
  if (ends.length === 0) return undefined;
  for (const from of pieces) {
    const to = ends.find(each => from + end.length <= each && shown.endsWith(told.slice(from, each)));
    if (to !== undefined) return told.slice(to);
  }
  // It may tell more than is remembered here.
  return shown.length >= KEPT_CHARS && told.includes(shown) ? told.slice(ends[0]) : undefined;
}

/* biome-ignore-start lint/suspicious/noControlCharactersInRegex: they are what is looked for. */
const QUESTIONS = [
  // What kind of terminal it is, where its cursor is, and whether it has a mode.
  /\x1b\[[?>=]?[\d;]*(?:[cn]|\$p)/g,
  /\x1bP\$q[^\x1b]*\x1b\\/g,
  // Its colours.
  /\x1b\](?:4;\d+|1[0-2]);\?(?:\x07|\x1b\\)/g,
  // Whether it has the focus, when that is of no interest any more.
  /\x1b\[\?1004h(?=[\s\S]*\x1b\[\?1004l)/g,
];
/** A sequence whose end is in the next piece. */
const UNFINISHED = /\x1b(?:\[[^@-~]*|[\]P][^\x07\x1b]*\x1b?)?$/;
/* biome-ignore-end lint/suspicious/noControlCharactersInRegex: they are what is looked for. */

const withoutQuestions = (told: string): string =>
  QUESTIONS.reduce((text, question) => text.replace(question, ''), told);

export class ToldAgain {
  private shown = '';
  /** Shown behind that while the box was late. */
  private since = '';
  /**
   * Until what was shown has been told again it is "repeated", and nothing is drawn. A box that is "late" has the rest
   * drawn meanwhile. What is "missed" is new here, and its questions are old.
   */
  private joining: 'repeated' | 'late' | 'missed' | undefined;
  /** Not drawn yet. The box may tell it once more, behind what was missed. */
  private held = '';
  /** Where the pieces begin in which it came. */
  private pieces: number[] = [];
  /** Where its end may stand in what was shown, if it is told again. */
  private places: number[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;
  private holding: ReturnType<typeof setTimeout> | undefined;

  /**
   * `isOld` when the pty may run since before this page. `isStrange`: the first output of a joined pty, which hasn't told
   * again what was shown.
   */
  constructor(
    private readonly draw: (text: string, isStrange: boolean) => void,
    private isOld = false,
  ) {}

  begin(): void {
    if (this.joining !== 'repeated') this.end();
    clearTimeout(this.timer);
    if (this.shown) this.joining = 'repeated';
    else if (this.isOld) this.joining = 'missed';
  }

  /** The box has answered. */
  joined(): void {
    clearTimeout(this.timer);
    this.timer =
      this.joining === 'repeated'
        ? setTimeout(() => this.waitOn(), SOON_MS)
        : setTimeout(() => this.end(), LATEST_MS);
  }

  /** The user types, and a program that they start may ask. */
  typed(): void {
    if (this.joining === 'missed') this.end();
  }

  /** The next program under this name has printed nothing yet. */
  exited(): void {
    this.end();
    this.shown = '';
    this.isOld = false;
  }

  end(): void {
    clearTimeout(this.timer);
    this.showHeld(true);
    this.joining = undefined;
    this.shown += this.since;
    this.since = '';
  }

  add(data: string): void {
    if (!this.joining) {
      this.show(data);
      return;
    }
    this.pieces.push(this.held.length);
    this.held += data;
    if (this.joining === 'missed') {
      this.holding ??= setTimeout(() => this.showHeld(), TOGETHER_MS);
      return;
    }
    const { shown, since, held, pieces } = this;
    const added = addedTo(shown + since, held, pieces);
    // What came since is told again too, behind what was missed.
    const missed = since ? addedTo(shown, held, pieces) : undefined;
    if (added !== undefined) this.goBeyond(shown + since, added);
    else if (missed?.includes(since)) this.goBeyond(shown, missed);
    else if (held.length + since.length > KEPT_CHARS) this.end();
    else if (this.joining === 'late') this.holdOn(data, missed !== undefined);
  }

  /** All that was shown has been told again, and this behind it. */
  private goBeyond(shown: string, added: string): void {
    this.shown = shown;
    this.since = '';
    this.held = '';
    this.pieces = [];
    this.joining = 'missed';
    this.joined();
    this.add(added);
  }

  private waitOn(): void {
    this.joining = 'late';
    this.joined();
    if (this.held) this.holdOn(this.held, false);
  }

  /** What may be told again waits for the rest of that. All else is drawn. */
  private holdOn(data: string, isBeyond: boolean): void {
    const { held, places } = this;
    const all = this.shown + this.since;
    const isShort = held.length < ALIKE_CHARS;
    if (places.length > 0)
      this.places = places.filter(at => all.startsWith(data, at)).map(at => at + data.length);
    else if (isShort) this.places = all.startsWith(held) ? [held.length] : [];
    else this.places = endsOf(held.slice(-ALIKE_CHARS), all);
    if (this.places.length === 0 && !isBeyond) {
      this.showHeld();
      return;
    }
    if (this.places.length > 0) this.stopHolding();
    this.holding ??= setTimeout(() => this.showHeld(), isShort ? TOGETHER_MS : SOON_MS);
  }

  private stopHolding(): void {
    clearTimeout(this.holding);
    this.holding = undefined;
  }

  private showHeld(isLast = false): void {
    this.stopHolding();
    this.places = [];
    const end = this.joining === 'missed' && !isLast ? this.held.search(UNFINISHED) : -1;
    const held = end < 0 ? this.held : this.held.slice(0, end);
    this.held = this.held.slice(held.length);
    this.pieces = [];
    const isFirst = this.since === '';
    if (held) this.show(held, isFirst ? withoutQuestions(held) : held, isFirst && this.joining !== 'missed');
  }

  private show(data: string, text = data, isStrange = false): void {
    if (this.joining === 'late') this.since += data;
    else {
      const all = this.shown + data;
      // Cutting it each time would copy all of it for every few letters.
      this.shown = all.length < 2 * KEPT_CHARS ? all : all.slice(-KEPT_CHARS);
    }
    this.draw(text, isStrange);
  }
}
