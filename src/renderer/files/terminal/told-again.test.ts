/*
 * Plays a box that repeats earlier output when a pty is joined, and compares what `ToldAgain`
 * passes on with what should stand on the screen. The calls come as `PtyScreen` makes them:
 * `begin` ahead of the spawn call, `joined` after its answer, and `add` for each piece of output
 * before, between or behind. Most tests gather the text in `drawn`, and fake timers decide how
 * late a piece is and when waiting text must be out.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ToldAgain } from './told-again.ts';

const PROMPT = '\x1b[32mdev@box\x1b[0m $ ';
/**
 * `to` is excluded, so equal bounds give an empty string. The numbers make each line unique, and a
 * line that is lost, doubled or out of order shows up in the comparison.
 */
const lines = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, n) => `line ${from + n}\r\n`).join('');

let drawn = '';
beforeEach(() => {
  drawn = '';
  vi.useFakeTimers();
  // Vitest runs a function returned from `beforeEach` as the cleanup of that test.
  return () => vi.useRealTimers();
});

test.each([
  ['all of a short session', PROMPT, 0, 0],
  ['the last part of a long one', lines(0, 9000), 60_000, 0],
  ['more than is remembered here', lines(0, 60_000), 10, 0],
  ['what was missed, and what came since', lines(0, 500), 1000, 20],
])('of what a box tells again only the new is drawn: %s', (_, shown, from, more) => {
  const told = new ToldAgain(text => (drawn += text));
  told.add(shown);
  told.begin();
  const [missed, since] = [lines(9000, 9000 + more), lines(9100, 9100 + more)];
  // Arrives ahead of the retelling that contains it too. It must be drawn once, and behind what
  // was missed.
  if (since) told.add(since);
  told.add((shown + missed + since).slice(from));
  told.joined();
  told.add('next');
  vi.runAllTimers();
  expect(drawn).toBe(`${shown}${missed}${since}next`);
});

test.each([
  ['short', 50, 7],
  ['longer than a piece', 500, 4000],
  ['longer than is told again', 9000, 4000],
])('a box may tell in pieces what was shown: %s', (_, count, size) => {
  const told = new ToldAgain(text => (drawn += text));
  const shown = lines(0, count) + PROMPT;
  told.add(shown);
  told.begin();
  told.add('since');
  told.joined();
  const again = `${shown}missed, since`.slice(-100_000);
  // Pieces of 7 characters cut through lines and escape sequences, so what was shown has to be
  // recognised across the cuts.
  for (let at = 0; at < again.length; at += size) told.add(again.slice(at, at + size));
  vi.runAllTimers();
  expect(drawn).toBe(`${shown}missed, since`);
});

test.each([
  ['a short session', lines(0, 20) + PROMPT, '', Number.POSITIVE_INFINITY],
  ['a long one', lines(0, 9000) + PROMPT, '', Number.POSITIVE_INFINITY],
  ['a long one in pieces', lines(0, 9000) + PROMPT, '', 14_000],
  ['a short one in pieces', lines(0, 20) + PROMPT, '', 30],
  ['one with something missed', lines(0, 500) + PROMPT, lines(9000, 9020), 1500],
])('a box may tell %s long after its answer', (_, shown, missed, size) => {
  const told = new ToldAgain(text => (drawn += text));
  told.add(shown);
  told.begin();
  told.joined();
  // The shell draws its prompt anew when its size changes.
  told.add(`\r${PROMPT}`);
  vi.advanceTimersByTime(5000);
  for (const piece of ['l', 's', '\r\n', PROMPT]) {
    told.add(piece);
    vi.advanceTimersByTime(60);
  }
  // The same text as the live pieces above, put together. It is on the screen before the box
  // begins to repeat anything.
  const since = `\r${PROMPT}ls\r\n${PROMPT}`;
  expect(drawn).toBe(shown + since);
  const again = (shown + missed + since).slice(-100_000);
  // An infinite size makes a single piece: `slice(0, Infinity)` takes it all, and the loop ends.
  for (let at = 0; at < again.length; at += size) {
    told.add(again.slice(at, at + size));
    vi.advanceTimersByTime(40);
  }
  vi.runAllTimers();
  // What was missed is followed by all that came behind it.
  expect(drawn).toBe(shown + since + (missed && missed + since));
});

test('a slow line brings what is told again in pieces, and its old questions get no answer', () => {
  const told = new ToldAgain(text => (drawn += text));
  const shown = lines(0, 9000) + PROMPT;
  told.add(shown);
  told.begin();
  told.joined();
  const again = `${shown}vi\x1b[c`.slice(-100_000);
  for (let at = 0; at < again.length; at += 10_000) {
    vi.advanceTimersByTime(200);
    told.add(again.slice(at, at + 10_000));
  }
  vi.advanceTimersByTime(200);
  told.add('\x1b[6n');
  // A key marks the end of the old questions. The `\x1b[c` in the retelling and the `\x1b[6n`
  // above are left out, so the one expected at the end is the one added after this call.
  told.typed();
  told.add('\x1b[c');
  expect(drawn).toBe(`${shown}vi\x1b[c`);
});

test('output that a late box doesn’t tell again is drawn, however much it is like the last', () => {
  const told = new ToldAgain(text => (drawn += text));
  const file = lines(0, 500);
  const shown = `${PROMPT}cat it\r\n${file}${PROMPT}`;
  told.add(shown);
  told.begin();
  told.joined();
  vi.advanceTimersByTime(1000);
  // The same command prints the same file again. This is new output, so it has to appear a second
  // time.
  for (const piece of ['cat it\r\n', file, PROMPT]) told.add(piece);
  vi.advanceTimersByTime(1000);
  expect(drawn).toBe(`${shown}cat it\r\n${file}${PROMPT}`);
});

test('what doesn’t go on from where the screen ends is marked as strange, once, and may ask from then on', () => {
  const strange: string[] = [];
  const told = new ToldAgain((text, isStrange) => {
    drawn += text;
    if (isStrange) strange.push(text);
  });
  told.add(`${PROMPT}vi\r\n`);
  told.begin();
  told.joined();
  vi.advanceTimersByTime(1000);
  // Doesn't continue `vi\r\n`, so it is passed on as strange, without its question. The same
  // question in the next piece is drawn and no longer strange.
  told.add(`${PROMPT}\x1b[c`);
  told.add('\x1b[c');
  vi.runAllTimers();
  expect(strange).toEqual([PROMPT]);
  expect(drawn).toBe(`${PROMPT}vi\r\n${PROMPT}\x1b[c`);
});

test('a box that tells nothing again has all its output drawn', () => {
  const told = new ToldAgain(text => (drawn += text));
  told.add(`${PROMPT}ls\r\n${PROMPT}`);
  told.begin();
  told.joined();
  // Looks like the prompt that is already there, but no retelling follows, so it must not be held
  // back for good or swallowed.
  told.add(`\r${PROMPT}`);
  vi.runAllTimers();
  told.add(`ls\r\n${PROMPT}`);
  expect(drawn).toBe(`${PROMPT}ls\r\n${PROMPT}\r${PROMPT}ls\r\n${PROMPT}`);
});

test('questions from before this page, or from while the line was down, get no answer, and a new program’s do', () => {
  // The emulator answers such sequences by itself, and `PtyScreen` sends its answers to the pty
  // like typed keys. An answer to an old question would land in whatever runs now.
  const questions = '\x1b[c\x1b[>c\x1b[6n\x1b[?12$p\x1b]10;?\x07\x1b]11;?\x1b\\\x1bP$qm\x1b\\';
  const old = new ToldAgain(text => (drawn += text), true);
  old.begin();
  // Letter by letter: the box may cut a question in two.
  for (const piece of `vi\x1b[?1004h${questions}\x1b[m\x1b[?1004l${PROMPT}\x1b[?1004h`) old.add(piece);
  old.joined();
  vi.runAllTimers();
  // The first `\x1b[?1004h` is switched off again later and is left out. The last one still holds
  // and is kept.
  expect(drawn).toBe(`vi\x1b[m\x1b[?1004l${PROMPT}\x1b[?1004h`);
  old.add(questions);
  expect(drawn.endsWith(questions)).toBe(true);

  drawn = '';
  // Not marked as old, but it has shown output before `begin`, so questions told ahead of `joined`
  // count as old here as well.
  const away = new ToldAgain(text => (drawn += text));
  away.add(PROMPT);
  away.begin();
  for (const piece of `${PROMPT}vi${questions}left`) {
    away.add(piece);
    vi.advanceTimersByTime(100);
  }
  away.joined();
  vi.runAllTimers();
  expect(drawn).toBe(`${PROMPT}vileft`);

  drawn = '';
  // Neither marked as old nor with anything shown, so its questions are drawn at once, without
  // `joined` or a timer.
  const fresh = new ToldAgain(text => (drawn += text));
  fresh.begin();
  fresh.add(questions);
  expect(drawn).toBe(questions);
});
