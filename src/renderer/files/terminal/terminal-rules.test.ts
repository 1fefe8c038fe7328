/*
 * Checks the terminal's rules for text and keys, mostly as tables of an input and what must come
 * of it: which key press is an action, what a program may put on the clipboard, which parts of a
 * row are paths, and how pasted text and dropped files become keys. Only the test of relative
 * links needs a fake box and a fake widget.
 */
import type { Terminal } from '@xterm/xterm';
import { expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import { promptText } from './dropped-files.ts';
import { pastedKeys, terminalKeyAction } from './keys.ts';
import { handleOsc52 } from './osc52.ts';
import { findBoxPaths, findRelativePaths, relativePathLinks } from './path-links.ts';

// `undefined` leaves the key to the widget, while `leave-to-page` makes `PtyScreen` tell the
// widget to ignore it.
test.each([
  ['Shift+Enter', 'pc, agent', 'new-line'],
  ['Shift+Enter', 'pc', undefined],
  ['Shift+Cmd+Enter', 'mac, agent', undefined],
  ['Cmd+b', 'mac', 'leave-to-page'],
  ['Ctrl+b', 'pc', undefined],
  ['Ctrl+Alt+ArrowDown', 'pc', 'leave-to-page'],
  ['Ctrl+ArrowDown', 'pc', undefined],
  ['Ctrl+4', 'pc', 'leave-to-page'],
  ['Ctrl+4', 'mac', 'leave-to-page'],
  ["Ctrl+'", 'pc, at Digit4', 'leave-to-page'],
  ['Ctrl+\\', 'pc', undefined],
  ['Ctrl+Shift+^', 'pc', 'caret'],
  ['Cmd+c', 'mac, selected', 'copy'],
  ['Cmd+c', 'mac', undefined],
  ['Ctrl+c', 'pc, selected', undefined],
  ['Ctrl+Shift+C', 'pc, selected', 'copy'],
  ['Cmd+v', 'mac', 'paste'],
  ['Ctrl+Shift+V', 'mac', undefined],
  ['Ctrl+Alt+Shift+V', 'pc', undefined],
  ['Cmd+f', 'mac', 'find'],
  ['Ctrl+Shift+K', 'pc', 'clear'],
])('%s (%s) is %s', (keys, where, action) => {
  const [metaKey, ctrlKey, altKey, shiftKey] = ['Cmd', 'Ctrl', 'Alt', 'Shift'].map(key => keys.includes(key));
  // The physical key is given only where a row names it: `pc, at Digit4` yields `Digit4`, any
  // other row `undefined`.
  const [key, code] = [keys.split('+').at(-1), where.split('at ')[1]];
  const press = { key, code, metaKey, ctrlKey, altKey, shiftKey } as KeyboardEvent;
  const now = { hasSelection: where.includes('selected'), runsAgent: where.includes('agent') };
  expect(terminalKeyAction(press, where.includes('mac'), now)).toBe(action);
});

// `null` stands for a sequence that is refused: the handler returns false and writes nothing. The
// part ahead of the semicolon may be empty, but the semicolon has to be there.
test.each([
  ['c;Y2Fmw6kg4pyT', 'café ✓'],
  [';Y2Fm6Q==', 'café'],
  ['c;?', null],
  ['c;', null],
  ['Y2Fm', null],
  ['c;*not base64*', null],
])('the clipboard sequence %s writes %s, and logs none of it', (data, text) => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const write = vi.fn();
  expect(handleOsc52(data, write)).toBe(text !== null);
  expect(write.mock.calls).toEqual(text ? [[text]] : []);
  // Looks for the start of the plain text and of its encoded form, so neither may reach the log.
  expect(log.mock.calls.join()).not.toMatch(/caf|Y2F/);
  log.mockRestore();
});

// Punctuation behind a path is cut off, and so is a column: `/r/a.ts:12:5` gives `/r/a.ts:12`.
// Without a line number `src/a/b` is no relative path here, but `./src/a.ts:3` is.
test.each([
  ['see /tmp/x. and ~/notes, (/a/b-)', ['/tmp/x', '~/notes', '/a/b-'], []],
  ['/tmp ~user src/a/b 1/2/3 12:30', [], []],
  ['/a/@b/c++/é.md:4 café/d/e /tmp/xを開く', ['/a/@b/c++/é.md:4', '/tmp/x'], []],
  ['/r/a.ts:12:5 ./src/a.ts:3 main.go:7: no', ['/r/a.ts:12'], ['./src/a.ts:3', 'main.go:7']],
])('the paths in %s', (row, whole, relative) => {
  expect(findBoxPaths(row).map(({ raw }) => raw)).toEqual(whole);
  expect(findRelativePaths(row).map(({ raw }) => raw)).toEqual(relative);
});

test('a path from the shell’s folder is a link where only one file ends so', async () => {
  // Two files end in `src/a.ts`, so that path is ambiguous. `lib/src/old-b.ts` does not end in
  // `src/b.ts`, which leaves one match for it. The fake resolves whatever it is asked, so that
  // alone can't decide.
  const files = ['src/a.ts', 'lib/src/a.ts', 'src/b.ts', 'lib/src/old-b.ts'];
  installFake({
    fsResolvePaths: async ({ base, paths }) => ({
      results: paths.map(input => ({ input, ok: true, abs: `${base}/${input}`, kind: 'file' })),
    }),
    opencodeFindFiles: async ({ query }) => files.filter(file => file.includes(query)),
  });
  const row = 'src/a.ts:1 ./src/a.ts:2 src/b.ts:3';
  const line = { translateToString: () => row, getCell: () => undefined };
  const widget = { buffer: { active: { getLine: () => line } } } as unknown as Terminal;
  const offer = vi.fn();
  await relativePathLinks(widget, '/app').provideLinks(1, offer);
  expect(offer.mock.lastCall?.[0]?.map(({ text }: { text: string }) => text)).toEqual(['src/b.ts:3']);
  vi.unstubAllGlobals();
});

// Each line end becomes one `\r`, also `\r\n`. An escape character within bracketed text is made
// visible, or the text could end the paste itself. Empty text gets no brackets.
test.each([
  ['a\r\nb\n', false, 'a\rb\r'],
  ['a\nb', true, '\x1b[200~a\rb\x1b[201~'],
  ['a\x1b[201~\nb', true, '\x1b[200~a␛[201~\rb\x1b[201~'],
  ['', true, ''],
])('%j pasted into brackets (%s)', (text, isBracketed, keys) =>
  expect(pastedKeys(text, isBracketed)).toBe(keys),
);

test('dropped paths are typed as one word each, and never when they hold a key', () => {
  // A single quote can't stand within single quotes, so the word is closed, `\'` is added and the
  // word is opened again. The space at the end parts it from what is typed next.
  expect(promptText(['/a/b@2.png', "/a/it's $(here).txt"])).toBe(
    String.raw`/a/b@2.png '/a/it'\''s $(here).txt' `,
  );
  // One path with a control character refuses the whole drop, `/a/ok` included.
  expect(() => promptText(['/a/ok', '/a/\x15reboot\n'])).toThrow('control character');
});
