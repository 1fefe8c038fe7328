/*
 * Checks the pure functions behind the completion list, without a field or a controller. Text goes
 * through `detectTypeaheadTrigger` first, and its trigger then feeds `typeaheadRows` and
 * `isTypeaheadExactMatch`, the same order the composer depends on. `resolveAgentMentions` is
 * tested on its own, since it reads finished text and needs no trigger.
 */
import { expect, test } from 'vitest';
import { processorMs } from '../../../test/support/processor-time.ts';
import {
  type Completions,
  detectTypeaheadTrigger,
  isTypeaheadExactMatch,
  resolveAgentMentions,
  typeaheadRows,
} from './typeahead.ts';

/** A bar marks the caret, brackets mark in the answer what a chosen row takes the place of. */
const detect = (marked: string) => {
  const caret = marked.indexOf('|');
  const text = marked.replace('|', '');
  const found = detectTypeaheadTrigger(text, caret);
  if (!found) return null;
  const { mode, query, anchorStart: start, anchorEnd: end } = found;
  return `${mode} ${query}: ${text.slice(0, start)}[${text.slice(start, end)}]${text.slice(end)}`;
};

test.each([
  ['/|', 'command : [/]'],
  ['/com|p the rest', 'command comp: [/comp] the rest'],
  ['/compact |', null],
  ['see /comp|', null],
  ['fix @|', 'file : fix [@]'],
  ['fix @src/a|.ts now', 'file src/a: fix [@src/a.ts] now'],
  ['/review @a|', 'file a: /review [@a]'],
  ['ask @@rev|', 'agent rev: ask [@@rev]'],
  ['@@@|', null],
  ['mail mira@home|', null],
  ['@a|@b', 'file a: [@a@b]'],
  ['done @a |', null],
])('%j offers %j', (text, found) => expect(detect(text)).toBe(found));

test('a word of 50,000 letters is searched in no time', () => {
  const text = `${'x'.repeat(50_000)} `.repeat(4);
  const start = processorMs();
  // The text ends in a space, so this caret stands right behind the last long word, and the search
  // has to walk back over all its 50,000 letters.
  for (let round = 0; round < 10; round += 1) detectTypeaheadTrigger(text, text.length - 1);
  expect(processorMs() - start).toBeLessThan(500);
});

const offered: Completions = {
  commands: [{ name: 'help' }, { name: 'commit', description: 'Commits' }],
  agents: [{ name: 'reviewer' }, { name: 'explore' }],
  references: [{ name: 'runbooks' }, { name: 'run-secret', hidden: true }],
  files: ['src/run.ts'],
  textOnlyModel: null,
};
/**
 * The caret is at the end of the text. A text without a trigger would give null and throw in
 * `typeaheadRows`.
 */
const rowsFor = (text: string, more: Partial<Completions> = {}) =>
  typeaheadRows(detectTypeaheadTrigger(text, text.length)!, { ...offered, ...more });

// Built-in commands come before the offered ones. `typeaheadRows` filters references by the query
// but passes files through as they are, so `files` has to fit the query already.
test.each([
  ['/', ['/clear', '/fork', '/compact', '/handoff', '/help', '/commit']],
  ['/COM', ['/compact', '/commit']],
  ['@@', ['@reviewer', '@explore']],
  ['@run', ['@runbooks', '@src/run.ts']],
  ['@@nobody', []],
])('%j lists %j', (text, shown) => expect(rowsFor(text).map(({ primary }) => primary)).toEqual(shown));

test('a model that reads text only offers no files, and its notice can not be inserted', () => {
  const rows = rowsFor('@run', { textOnlyModel: 'Tiny' });
  expect(rows).toMatchObject([{ key: '', primary: "⚠ Tiny doesn't support file attachments" }]);
});

test.each([
  ['/help', true],
  ['/hel', false],
  ['@@explore', false],
])('%j leaves nothing to complete: %s', (text, exact) => {
  const state = { ...detectTypeaheadTrigger(text, text.length)!, selectedIdx: 0 };
  expect(isTypeaheadExactMatch(text, state, rowsFor(text))).toBe(exact);
});

test.each([
  ['Ask @reviewer-now', [4]],
  ['Ask @reviewerX, then @reviewer.', [21]],
  ['mira@reviewer', []],
  ['Ask @review', []],
])('%j names the agent at %j', (text, places) => {
  const found = resolveAgentMentions(text, [{ id: 'm', name: 'reviewer' }]);
  expect(found.map(({ source }) => source.start)).toEqual(places);
  for (const { source } of found) expect(text.slice(source.start, source.end)).toBe('@reviewer');
});
