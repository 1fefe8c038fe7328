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
/** So long what is missed may take to come, unless the user types before: a program that they start may ask. */
const MISSED_MS = 10_000;

/**
 * Where `part` ends in `text` for the first and for the last time (-1 when it isn't there), and how many characters from
 * the end of `text` are those that `part` begins with. It goes through each only once: one line that is printed again
 * and again would keep a simpler search busy for minutes.
 */
function find(part: string, text: string): { first: number; last: number; overlap: number } {
  if (!text.includes(part.slice(0, 50))) return { first: -1, last: -1, overlap: 0 };
  // For each beginning of `part`, how much of its end is a beginning again.
  const shorter = new Int32Array(part.length);
  const extend = (alike: number, next: number) => {
    while (alike > 0 && part.charCodeAt(alike) !== next) alike = shorter[alike - 1]!;
    return part.charCodeAt(alike) === next ? alike + 1 : 0;
  };
  for (let at = 1; at < part.length; at++) shorter[at] = extend(shorter[at - 1]!, part.charCodeAt(at));
  let first = -1;
  let last = -1;
  let overlap = 0;
  for (let at = 0; at < text.length; at++) {
    overlap = extend(overlap, text.charCodeAt(at));
    if (overlap < part.length) continue;
    last = at + 1;
    if (first < 0) first = last;
  }
  return { first, last, overlap };
}

/**
 * What `told` adds to the end of what was shown. Nothing when it doesn't tell that again. The last `since` characters
 * are from after the pty was joined: they are told again too, perhaps behind something that was missed.
 */
export function addedTo(shown: string, told: string, since = 0): string | undefined {
  if (told.startsWith(shown)) return told.slice(shown.length);
  if (told.length >= ALIKE_CHARS && shown.length >= ALIKE_CHARS) {
    const { last } = told.length < shown.length ? { last: -1 } : find(shown, told);
    if (last >= 0) return told.slice(last);
    const { overlap } = find(told, shown);
    if (overlap >= since + ALIKE_CHARS) return told.slice(overlap);
  }
  if (since === 0) return undefined;
  const added = addedTo(shown.slice(0, -since), told);
  return added?.includes(shown.slice(-since)) ? added : undefined;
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

export const withoutQuestions = (told: string): string =>
  QUESTIONS.reduce((text, question) => text.replace(question, ''), told);

export class ToldAgain {
  private shown = '';
  /**
   * Until what was shown has been told again it is "repeated", and nothing is drawn. A box that is "late" has the rest
   * drawn meanwhile. What is "missed" is new here, and its questions are old.
   */
  private joining: 'repeated' | 'late' | 'missed' | undefined;
  /** Not drawn yet. The box may tell it once more, behind what was missed. */
  private held = '';
  /** The end of it, if that may be the first pieces of what the box tells again. */
  private again = '';
  /** Where that stands in what was shown, or -1 when it has gone beyond. */
  private place = -1;
  /** How much has been drawn since the box is late. */
  private since = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private together: ReturnType<typeof setTimeout> | undefined;

  /** `isOld` when the pty may run since before this page. */
  constructor(
    private readonly draw: (text: string) => void,
    private isOld = false,
  ) {}

  begin(): void {
    clearTimeout(this.timer);
    this.again = '';
    if (this.joining === 'missed' || this.joining === 'late') this.showHeld();
    this.since = 0;
    if (this.shown) this.joining = 'repeated';
    else if (this.isOld) this.joining = 'missed';
  }

  /** The box has answered. */
  joined(): void {
    clearTimeout(this.timer);
    this.timer =
      this.joining === 'repeated'
        ? setTimeout(() => this.waitOn(), SOON_MS)
        : setTimeout(() => this.end(), MISSED_MS);
  }

  /** The user types. */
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
    this.joining = undefined;
    this.again = '';
    this.showHeld();
  }

  add(data: string): void {
    if (!this.joining) {
      this.show(data);
      return;
    }
    this.held += data;
    if (this.joining === 'missed') {
      this.together ??= setTimeout(() => this.showHeld(), TOGETHER_MS);
      return;
    }
    if (this.goesOn(data)) {
      if (this.joining === 'late') this.showNews();
      return;
    }
    const told = this.again ? [this.again + data, data] : [data];
    const added = told.map(text => addedTo(this.shown, text, this.since)).find(text => text !== undefined);
    if (added !== undefined) {
      this.goBeyond(added);
      return;
    }
    this.again = told.find(text => this.mayGoOn(text)) ?? '';
    if (this.joining === 'late') this.showNews();
  }

  /** All that was shown has been told again, and this behind it. */
  private goBeyond(added: string): void {
    this.stopWaiting();
    this.held = '';
    this.joining = 'missed';
    this.joined();
    this.add(added);
  }

  /** Far quicker than to look through everything again for each piece. Beyond what was shown that is done at the end. */
  private goesOn(data: string): boolean {
    const next = this.place + this.again.length;
    const isWithin = next + data.length < this.shown.length && this.shown.startsWith(data, next);
    if (!this.again || (this.place >= 0 && !isWithin)) return false;
    this.again += data;
    return true;
  }

  private mayGoOn(told: string): boolean {
    this.place = this.shown.startsWith(told) ? 0 : -1;
    if (this.place === 0) return true;
    if (told.length < ALIKE_CHARS) return false;
    const { first } = find(told, this.shown);
    if (first >= 0) this.place = first - told.length;
    return first >= 0 || (this.since > 0 && addedTo(this.shown.slice(0, -this.since), told) !== undefined);
  }

  private waitOn(): void {
    this.joining = 'late';
    this.timer = setTimeout(() => this.end(), LATEST_MS);
    const news = this.held.slice(0, this.held.length - this.again.length);
    this.held = this.again;
    if (news) this.show(news, withoutQuestions(news));
    this.showNews();
  }

  /** All but what may be told again, and that too when nothing follows it. */
  private showNews(): void {
    const { held, again } = this;
    this.held = again;
    if (held.length > again.length) this.show(held.slice(0, held.length - again.length));
    // Far more than a box tells has been drawn since.
    if (this.since > KEPT_CHARS / 2) {
      this.end();
      return;
    }
    if (!again || this.place >= 0) this.stopWaiting();
    const stopHolding = () => {
      const added = this.place < 0 ? addedTo(this.shown, this.again, this.since) : undefined;
      this.again = '';
      if (added === undefined) this.showNews();
      else this.goBeyond(added);
    };
    if (again) this.together ??= setTimeout(stopHolding, again.length < ALIKE_CHARS ? TOGETHER_MS : SOON_MS);
  }

  private stopWaiting(): void {
    clearTimeout(this.together);
    this.together = undefined;
  }

  private showHeld(): void {
    this.stopWaiting();
    const end = this.joining ? this.held.search(UNFINISHED) : -1;
    const held = end < 0 ? this.held : this.held.slice(0, end);
    this.held = this.held.slice(held.length);
    if (held) this.show(held, withoutQuestions(held));
  }

  private show(data: string, text = data): void {
    const all = this.shown + data;
    // Cutting it each time would copy all of it for every few letters.
    this.shown = all.length < 2 * KEPT_CHARS ? all : all.slice(-KEPT_CHARS);
    this.place = Math.max(-1, this.place - (all.length - this.shown.length));
    if (this.joining === 'late') this.since += data.length;
    this.draw(text);
  }
}
