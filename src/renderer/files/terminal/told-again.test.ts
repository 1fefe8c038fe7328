import { beforeEach, expect, test, vi } from 'vitest';
import { ToldAgain } from './told-again.ts';

const PROMPT = '\x1b[32mdev@box\x1b[0m $ ';
const lines = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, n) => `line ${from + n}\r\n`).join('');

let drawn = '';
beforeEach(() => {
  drawn = '';
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

test.each([
  ['all of a short session', PROMPT, 0, 0],
  ['the last part of a long one', lines(0, 9000), 60_000, 0],
  ['more than is remembered here', lines(0, 9000), 10, 0],
  ['what was missed, and what came since', lines(0, 500), 1000, 20],
])('of what a box tells again only the new is drawn: %s', (_, shown, from, more) => {
  const told = new ToldAgain(text => (drawn += text));
  told.add(shown);
  told.begin();
  const [missed, since] = [lines(9000, 9000 + more), lines(9100, 9100 + more)];
  if (since) told.add(since);
  told.add((shown + missed + since).slice(from));
  told.joined();
  told.add('next');
  vi.runAllTimers();
  expect(drawn).toBe(`${shown}${missed}${since}next`);
});

test('a box that tells nothing again has all its output drawn', () => {
  const told = new ToldAgain(text => (drawn += text));
  told.add(`${PROMPT}ls\r\n${PROMPT}`);
  told.begin();
  told.joined();
  told.add(`\r${PROMPT}`);
  vi.runAllTimers();
  told.add(`ls\r\n${PROMPT}`);
  expect(drawn).toBe(`${PROMPT}ls\r\n${PROMPT}\r${PROMPT}ls\r\n${PROMPT}`);
});

test('questions from before this page aren’t answered again, and a new program’s are', () => {
  const questions = '\x1b[c\x1b[>c\x1b[6n\x1b[?12$p\x1b]10;?\x07\x1b]11;?\x1b\\\x1bP$qm\x1b\\';
  const old = new ToldAgain(text => (drawn += text), true);
  old.begin();
  old.add(`vi\x1b[?1004h${questions}\x1b[m\x1b[?1004l${PROMPT}\x1b[?1004h`);
  old.joined();
  vi.runAllTimers();
  expect(drawn).toBe(`vi\x1b[m\x1b[?1004l${PROMPT}\x1b[?1004h`);
  old.add(questions);
  expect(drawn.endsWith(questions)).toBe(true);

  drawn = '';
  const fresh = new ToldAgain(text => (drawn += text));
  fresh.begin();
  fresh.add(questions);
  expect(drawn).toBe(questions);
});
