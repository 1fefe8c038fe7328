import { expect, test } from 'vitest';
import { Output, STOP, toldOnce } from './output.ts';

const ROOM = { cols: 80, rows: 20_000 };

/** A widget that draws when it is told to. */
function setUp() {
  const drawn: string[] = [];
  let next: (() => void) | undefined;
  const output = new Output(
    (piece, done) => {
      drawn.push(piece);
      next = done;
    },
    () => ROOM,
  );
  const drawAll = async () => {
    while (next) {
      const done = next;
      next = undefined;
      done();
      // Output pauses for up to 50 ms between pieces, so only 60 ms without a new one mean the
      // end.
      if (!next) await new Promise(resolve => setTimeout(resolve, 60));
    }
    return drawn.join('');
  };
  return { output, drawAll };
}

const lines = (count: number) => Array.from({ length: count }, (_, n) => `line ${n}\r\n`).join('');

test('what the widget can hold is drawn whole and in order', async () => {
  const { output, drawAll } = setUp();
  const text = lines(8000);
  for (let at = 0; at < text.length; at += 5000) output.add(text.slice(at, at + 5000));
  expect(await drawAll()).toBe(text);
});

test.each([
  ['a flood', '', 20_000],
  ['a stopped program', STOP, 2000],
])('of %s the end is drawn, with the modes that were set before', async (_, keys, most) => {
  const { output, drawAll } = setUp();
  output.add('first\r\n');
  // The mode stands at the head of what is left out, so it has to be carried over to a later
  // piece.
  output.add(`\x1b[?2004h${lines(100_000)}`);
  output.heed(keys);
  output.add('$ ');
  const drawn = await drawAll();
  expect(drawn.split('\n').length).toBeLessThan(most + 10);
  // The first piece was on its way already.
  expect(drawn.startsWith('first\r\n\x1b[?2004h')).toBe(true);
  expect(drawn.split('[output left out]').length).toBeGreaterThan(1);
  expect(drawn.endsWith('line 99999\r\n$ ')).toBe(true);
});

const [before, live, after] = [200, 40, 30].map(count => `${count}: ${lines(count)}`);
// In the last row the first 100 characters recur at 102, and the likeness runs right up to there,
// so nothing is cut.
test.each([
  ['told again behind it', `${live}${before}${live}${after}`, `${before}${live}${after}`],
  ['not told again', `${live}${after}`, `${live}${after}`],
  ['one line, over and over', 'y\r\n'.repeat(500), 'y\r\n'.repeat(500)],
])('what a pty printed at first is drawn once: %s', (_, text, drawn) => expect(toldOnce(text)).toBe(drawn));
