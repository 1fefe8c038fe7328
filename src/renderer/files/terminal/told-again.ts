/**
 * When a pty is joined again, the box may tell its last output anew, with what was printed while nobody heard it. What
 * stands on the screen already isn't drawn twice, and no question of a program is answered twice: its answer is typed.
 */

/** Less may be alike by chance: a prompt, or a row that a program has drawn again. */
const ALIKE_CHARS = 1000;
const KEPT_CHARS = 20 * ALIKE_CHARS;
/** So long after its answer a box may take to tell. Later the same words are new ones. */
const SOON_MS = 300;
/** What comes within this time is looked through as one. */
const TOGETHER_MS = 50;

/** What `told` adds to the end of what was shown. Nothing when it doesn't tell that again. */
export function addedTo(shown: string, told: string): string | undefined {
  if (told.startsWith(shown)) return told.slice(shown.length);
  const beginning = told.slice(0, ALIKE_CHARS);
  if (beginning.length < ALIKE_CHARS || shown.length < ALIKE_CHARS) return undefined;
  const whole = told.lastIndexOf(shown);
  if (whole >= 0) return told.slice(whole + shown.length);
  for (let at = shown.indexOf(beginning); at >= 0; at = shown.indexOf(beginning, at + 1)) {
    if (told.startsWith(shown.slice(at))) return told.slice(shown.length - at);
  }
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
  /** Until what was shown has been told again it is "repeated". What is "missed" is new here, and its questions are old. */
  private joining: 'repeated' | 'missed' | undefined;
  /** Printed since the line is back. The box may tell it once more, behind what was missed. */
  private held = '';
  /** The box may tell in pieces. These have all been shown, and the next may go beyond. */
  private again = '';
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
    if (this.joining === 'missed') this.showHeld();
    if (this.shown) this.joining = 'repeated';
    else if (this.isOld) this.joining = 'missed';
  }

  /** The box has answered. */
  joined(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.end(), SOON_MS);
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
    const added = addedTo(this.shown, this.again + data) ?? addedTo(this.shown, data);
    if (added === undefined) {
      this.again = [this.again + data, data].find(told => this.shown.includes(told)) ?? '';
      return;
    }
    this.held = '';
    this.joining = 'missed';
    this.add(added);
  }

  private showHeld(): void {
    clearTimeout(this.together);
    this.together = undefined;
    const end = this.joining ? this.held.search(UNFINISHED) : -1;
    const held = end < 0 ? this.held : this.held.slice(0, end);
    this.held = this.held.slice(held.length);
    if (held) this.show(held, withoutQuestions(held));
  }

  private show(data: string, text = data): void {
    const all = this.shown + data;
    // Cutting it each time would copy all of it for every few letters.
    this.shown = all.length < 2 * KEPT_CHARS ? all : all.slice(-KEPT_CHARS);
    this.draw(text);
  }
}
