/*
 * Pins down how versions are read, ordered and judged against the box's, largely through tables in
 * which a row is one test case.
 */
import { expect, test } from 'vitest';
import { boxNeedsMajorUpgrade, chooseUpdateSkewVariant, isCompatible } from './compatibility.ts';
import { boxUpgradeLanded, compareVersions, parseVersion } from './version.ts';

// '1..3' has an empty middle piece, which is not digits, so the readable 1 and 3 are dropped too.
test.each([
  ['1.2', [1, 2, 0]],
  ['1.2.3.4', [1, 2, 3]],
  [' 1.2.3-rc.1 ', [1, 2, 3]],
  ['v1.2.3', [0, 0, 0]],
  ['1..3', [0, 0, 0]],
  [2, [2, 0, 0]],
  [null, [0, 0, 0]],
])('%s reads %s', (version, triple) => expect(parseVersion(version)).toEqual(triple));

// '1.x' sorts below '0.0.1' because one unreadable piece turns the whole version into 0.0.0.
test.each([
  ['1.10.0', '1.9.9', 1],
  ['1.2', '1.2.0', 0],
  ['1.2.0-beta', '1.2.0', 0],
  ['1.x', '0.0.1', -1],
])('%s against %s', (a, b, order) => expect(compareVersions(a, b)).toBe(order));

// Being incompatible is not enough for an upgrade: box 0.13.2 needs one, box 2.0.0, ahead of the
// app, does not.
test.each([
  ['1.5.0', 'match', false],
  ['1.6.0', 'match', false],
  ['1.4.9', 'behind', false],
  ['1.x', 'behind', false],
  ['0.13.2', 'incompatible', true],
  ['v1.0.0', 'incompatible', true],
  ['2.0.0', 'incompatible', false],
  ['', 'unknown', false],
])('app 1.5.0 with box %s: %s, needs a major upgrade: %s', (boxVersion, variant, needed) => {
  expect(isCompatible({ desktopVersion: '1.5.0', boxVersion })).toBe(variant);
  expect(boxNeedsMajorUpgrade({ clientVersion: '1.5.0', boxVersion })).toBe(needed);
});

test('an app is outdated only below a minimum that is known', () => {
  expect(['1.5.1', '1.5.0', ''].map(min => chooseUpdateSkewVariant('1.5.0', min))).toEqual([
    'outdated',
    'ok',
    'ok',
  ]);
});

test('a box has landed when it was one version and is another', () => {
  expect([boxUpgradeLanded('1.0.0', '1.1.0'), boxUpgradeLanded(null, '1.1.0')]).toEqual([true, false]);
});
