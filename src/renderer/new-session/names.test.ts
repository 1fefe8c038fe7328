/*
 * Checks that made-up names for windows and projects keep to plain characters and lengths.
 */
import { expect, test } from 'vitest';
import { generateProjectName, promptWindowName } from './names.ts';
import { ADJECTIVES, NOUNS } from './project-words.ts';

// Letters outside a to z are dropped, not replaced, and a word with nothing left gives "session".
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
  // Just below 1, the largest draw must still hit the last word and not run past the list.
  expect(generateProjectName(() => 0.999999)).toBe(`${ADJECTIVES.at(-1)}-${NOUNS.at(-1)}-${NOUNS.at(-1)}`);
});
