/*
 * Draws single messages from a short notation and compares the text that comes out. Each goes
 * through the real layout first, so the tests cover layout and row together. Most cases need only
 * one line of notation and a few fields laid over its parts.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { transcript } from '../../../../test/support/transcript-notation.ts';
import type { Message } from '../../../shared/transcript.ts';
import { layoutTranscript } from '../../stream/layout.ts';
import { type CommandInfo, MessageRow } from './message-row.tsx';
import { hasRow } from './rows.ts';

/**
 * `parts` is laid over the message's parts by position, before the layout is made, so the blocks
 * are built from the changed fields. It must not be longer than the message's own parts. `more` is
 * spread last and wins over the defaults, but a `message` in it changes only what is drawn: the
 * blocks still come from `line`.
 */
function draw(line: string, more: Partial<Parameters<typeof MessageRow>[0]> = {}, parts?: object[]) {
  const [message] = transcript(line) as [Message];
  for (const [i, fields] of (parts ?? []).entries()) Object.assign(message.parts[i]!, fields);
  const layout = layoutTranscript([message], { running: false, showThinking: more.showThinking ?? false });
  const blocks = layout.blocksByMessage.get('m1') ?? [];
  return render(<MessageRow message={message} blocks={blocks} showThinking={false} {...more} />).container;
}

/**
 * Gives '' both for no row and for an empty one. Tests that must tell these apart look at
 * innerHTML.
 */
const shown = (container: Element) => container.querySelector('.row')?.lastElementChild?.textContent ?? '';

// The name falls back from the filename to the end of the address, then to a plain word. An empty
// filename counts as none.
test.each([
  ['a name', { filename: 'ledger.csv', url: 'file:///home/dev/x.csv' }, 'ledger.csv'],
  ['no name', { filename: '', url: 'file:///home/dev/x.csv' }, 'x.csv'],
  ['neither', { url: '' }, 'file'],
])('a file with %s', (_, file, name) => {
  const container = draw('u: file', {}, [file]);
  expect(container.querySelector('li')?.textContent).toBe(name);
  expect(container.querySelector('.bubble')).toBeNull();
});

// The data holds a slash, so taking what follows the last one as the name would show 'Rw0K'.
test.each([
  ['shot.png', 'shot.png'],
  [undefined, 'file'],
])('a picture that is its own address, named %s, shows none of its bytes', (filename, name) => {
  const chip = draw('u: file', {}, [{ filename, url: 'data:image/png;base64,iVBO/Rw0K' }]).querySelector(
    'li',
  );
  expect([chip?.title, chip?.textContent]).toEqual([name, name]);
});

test.each([
  [{ name: 'APIError', data: { message: 'Overloaded' } }, '⚠ Ended with an error: Overloaded'],
  [{ name: 'UnknownError' }, '⚠ Ended with an error'],
  [{ name: 'MessageAbortedError', data: { message: 'Aborted' } }, ''],
])('a turn that ended in %j', (error, line) => {
  const [message] = transcript('a: step') as [Message];
  message.info.error = error;
  const layout = layoutTranscript([message], { running: false, showThinking: false });
  // hasRow must agree with what is drawn, or the list would keep a row with nothing in it. An
  // aborted turn has neither, although its error carries a message.
  expect(hasRow(message, layout, new Map())).toBe(line !== '');
  expect(shown(draw('a: step', { message }))).toBe(line);
});

test('a typed command is marked in its bubble, an expanded one opens', () => {
  const text = '/review the guard at https://a.dev';
  const command: CommandInfo = { name: 'review', arguments: '', inline: true };
  const typed = draw('u: say', { command }, [{ text }]);
  expect(typed.querySelector('.bubble')?.textContent).toBe(text);
  expect(typed.querySelector('.token')?.textContent).toBe('/review');
  expect(typed.querySelector('a')?.textContent).toBe('https://a.dev');

  draw('u: say', { command: { name: 'audit', arguments: '  ', inline: false } }, [{ text: 'Audit all.' }]);
  const bar = screen.getByTitle('Show expanded prompt');
  expect(bar.textContent).toBe('›/audit');
  fireEvent.click(bar);
  expect(screen.getByText('Audit all.')).toBeTruthy();
});

// 3,725,000 ms is 3600 + 120 + 5 seconds, and 1250 tokens round to 1.3k. Zero tokens are left out,
// as the end of the first pattern shows. What stands before ' for' is left open.
test.each([
  [{ durationMs: 999, tokens: 0, verbSeedId: 'm1' }, null, / for <1s$/],
  [{ durationMs: 3_725_000, tokens: 1250, verbSeedId: 'm1' }, null, / for 1h2m5s · 1.3k tokens$/],
  [{ durationMs: 45_000, tokens: 12, verbSeedId: 'm1' }, 'cut', / for 45s · 12 tokens·⚠ cut$/],
  [null, 'cut', /^⚠ cut$/],
])('the footer of a turn: %j, truncation %j', (turn, label, text) => {
  const truncation = label === null ? null : { kind: 'output-cap' as const, label, hint: 'Ask on.' };
  expect(shown(draw('a: step', { turn, truncation }))).toMatch(text);
});

test.each<[string, boolean, object, string]>([
  ['a: say', false, { text: '\n\ntwo words\n' }, 'two words'],
  ['a: think', true, { text: '\nHm.\n' }, '✻Thinking…Hm.'],
  ['a: file', false, { mime: 'image/png' }, 'File(file) · image/png'],
  ['a: novelty', false, {}, 'from-a-newer-box'],
])('%s, with reasoning: %s', (line, showThinking, fields, text) => {
  expect(shown(draw(line, { showThinking }, [fields]))).toBe(text);
});

test('what draws nothing leaves no empty row', () => {
  expect(draw('a: think').innerHTML).toBe('');
  expect(draw('u: hidden').innerHTML).toBe('');
});
