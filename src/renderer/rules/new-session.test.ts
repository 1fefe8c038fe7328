/*
 * Checks the names given to new windows and projects, the shape given to the box's reply, and the
 * line that describes a repository. Random draws are passed in as functions, which makes the
 * generated names predictable.
 */
import { expect, test } from 'vitest';
import { describeRepoRow, generateProjectName, normalizeCreate, promptWindowName } from './new-session.ts';
import { ADJECTIVES, NOUNS } from './project-words.ts';

// Letters outside a-z are dropped, not transliterated, and a first word left empty becomes
// "session".
test.each([
  ['  Fix the login', 'fix'],
  ['Überprüfe das', 'berprfe'],
  ['🎉 party', 'session'],
  ['', 'session'],
  ['a'.repeat(30), 'a'.repeat(24)],
])('a window for "%s" is called %s', (prompt, name) => expect(promptWindowName(prompt)).toBe(name));

test('every name can be a folder on the box, whatever is drawn', () => {
  for (const words of [ADJECTIVES, NOUNS])
    expect(words.filter(word => !/^[a-z]{2,10}$/.test(word))).toEqual([]);
  expect(generateProjectName(() => 0)).toBe(`${ADJECTIVES[0]}-${NOUNS[0]}-${NOUNS[0]}`);
  // A draw just under 1 must round down to the last index, never past it.
  expect(generateProjectName(() => 0.999999)).toBe(`${ADJECTIVES.at(-1)}-${NOUNS.at(-1)}-${NOUNS.at(-1)}`);
});

test('an older box names nothing', () => {
  expect(normalizeCreate([])).toEqual({ name: null, sessionId: null, projects: [] });
});

test('a repository is told by its branch, and by its place when it has no remote', () => {
  expect(describeRepoRow({ path: '/home/u/api', branch: 'main', originUrl: 'git@x' }, '/home/u')).toBe(
    '⎇ main',
  );
  expect(describeRepoRow({ path: '/home/u/api' }, '/home/u')).toBe('no branch · ~/api · no remote');
});
