/*
 * Checks how the composer's text is split into a command and its arguments, recognised,
 * highlighted and sent to the background. Splitting takes any word after the slash, while
 * `parseSlashToken` also needs the command to be known.
 */
import { expect, test } from 'vitest';
import {
  backgroundRequested,
  overlaySegments,
  parseSlashToken,
  type SlashToken,
  splitSlashText,
} from './commands.ts';

// Blanks before the arguments are dropped, line breaks within them kept.
test.each([
  ['/review', { name: 'review', args: '' }],
  ['/review  main\nand dev', { name: 'review', args: 'main\nand dev' }],
  ['/ review', null],
  ['review', null],
])('%j is the command %o', (text, command) => expect(splitSlashText(text)).toEqual(command));

test.each([
  ['/help me', { kind: 'brelo', name: 'help', end: 5, alwaysBackground: false }],
  ['/deploy\nnow', { kind: 'opencode', name: 'deploy', end: 7, alwaysBackground: true }],
  ['/deplo', null],
  ['/ help', null],
  [' /help', null],
])('%j begins with the command %o', (text, command) => {
  // The box offers a "help" too, marked as background; the built-in one wins, so the flag has no
  // effect.
  const ownHelp = { name: 'help', background: true };
  expect(parseSlashToken(text, [ownHelp, { name: 'deploy', background: true }])).toEqual(command);
});

/**
 * `end` counts the slash: "/go" is 3 long.
 */
const token: SlashToken = { kind: 'opencode', name: 'go', end: 3, alwaysBackground: false };

test('the command word is set apart from the rest', () => {
  expect(overlaySegments('/go on', token)).toEqual([
    { text: '/go', command: true },
    { text: ' on', command: false },
  ]);
  // Nothing follows the word, so no empty segment is added.
  expect(overlaySegments('/go', token)).toHaveLength(1);
});

// The switch can add background to a box command but not undo `alwaysBackground`; a built-in
// command ignores it.
test.each([
  [token, false, false],
  [token, true, true],
  [{ ...token, alwaysBackground: true }, false, true],
  [{ ...token, kind: 'brelo' as const }, true, false],
  [null, true, false],
])('in the background, case %#', (given, switchOn, background) =>
  expect(backgroundRequested(given, switchOn)).toBe(background),
);
