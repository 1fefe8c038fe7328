/*
 * Checks the pure helpers that turn a changelog entry into the dialog's words: labels and links,
 * trimmed notes, counts, chips and dates. Inputs that a helper doesn't know come out as null,
 * undefined or nothing, and no test needs a rendered component.
 */
import { expect, test } from 'vitest';
import {
  componentChips,
  countSmallerChanges,
  formatDate,
  resolveWhatsNewAction,
  stripShips,
} from './release-notes.ts';

const handlers = { onOpenRoutines: () => {}, onOpenSettings: () => {} };

test.each([
  ['routines', 'Open Routines'],
  ['settings:box', 'Open Server settings'],
  ['settings:background', 'Open Background work settings'],
  ['settings:cto', undefined],
  ['settings:', undefined],
  [undefined, undefined],
])('a highlight’s action %s reads %s', (action, label) => {
  expect(resolveWhatsNewAction(action, handlers)?.label).toBe(label);
  expect(resolveWhatsNewAction(action, {})).toBeNull();
});

test('notes leave out what was shipped, and count what has no card', () => {
  const markdown = 'Ships: server 1.6\n\n\n- one\n- two\n* three\n+ four\n-five\n\n ships: more\n- six';
  expect(stripShips(markdown)).toBe('- one\n- two\n* three\n+ four\n-five');
  const highlights = [
    { title: 'One', text: '' },
    { title: 'Two', text: '' },
  ];
  // The count reads the whole markdown, so "- six" counts although its paragraph is stripped,
  // while "-five" lacks the space: 5 points less 2 highlights leaves 3.
  expect(countSmallerChanges({ version: '1', markdown, highlights })).toBe(3);
  expect(countSmallerChanges({ version: '1', highlights })).toBe(0);
});

test('chips and dates show only what is known', () => {
  expect(componentChips(['desktop', 'BOX', 'server', 'phone', null])).toEqual(['Server', 'Desktop']);
  expect(['2026-03-05', '2026-3-05', '2026-13-05', 5].map(formatDate)).toEqual([
    'Mar 5, 2026',
    null,
    null,
    null,
  ]);
});
