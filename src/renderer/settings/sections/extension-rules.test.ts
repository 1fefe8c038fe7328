/*
 * Pins down how reference targets are sorted into paths and repositories, and how a plugin's
 * figures and inputs are worded.
 */
import { expect, test } from 'vitest';
import { classifyReferenceTarget, pluginFigures, pluginInputs } from './extension-rules.ts';

test.each([
  ['path', ['docs', '../a.git', './a/b', '~/a', '/a', 'a/b/c', 'my docs/api']],
  ['repository', ['acme/api', 'git@host:a/b', 'https://host/a', 'a/b/c.git', 'host:a/b/c']],
])('what counts as a %s', (kind, targets) => {
  // Collects the targets that were classed wrongly, so a failure names them.
  expect(targets.filter(target => classifyReferenceTarget(target) !== kind)).toEqual([]);
});

// Times are rounded: 59,999 ms reads as 60s, and 90,000 ms, one and a half minutes, as 2m.
test.each([
  [0, null, '0 steps'],
  [1, 999, '1 step · 999ms'],
  [2, 59_999, '2 steps · 60s'],
  [2, 90_000, '2 steps · 2m'],
])('%d steps within %s ms read "%s"', (stepCount, timeoutMs, text) => {
  expect(pluginFigures({ stepCount, timeoutMs })).toBe(text);
});

test('inputs show their defaults, also a false one', () => {
  expect(pluginInputs([{ id: 'a' }, { id: 'b', default: false }, { id: 'c', default: 'x' }])).toBe(
    'a, b=false, c="x"',
  );
});
