/*
 * Checks two lookups: which pull request an address names, and which line of a new diff is the one
 * that was commented on.
 */
import { expect, test } from 'vitest';
import { diffFile } from '../../../../test/box/forge-state.ts';
import { anchorOfLine, commentedLine, pullRequestAt } from './review.ts';

test.each([
  ['https://github.com/acme/infra/pull/482', 'acme/infra', 482],
  ['https://git.acme.dev:8443/acme/infra/pull/7/files#diff-1', 'acme/infra', 7],
  ['https://gitlab.com/acme/shop/web/-/merge_requests/12', 'acme/shop/web', 12],
])('%s names its pull request', (url, repoKey, number) => {
  expect(pullRequestAt(url)).toEqual({ repoKey, number });
});

test.each(['', 'https://github.com/acme/infra', 'https://github.com/acme/infra/issues/482'])(
  '"%s" names none',
  url => expect(pullRequestAt(url)).toBeNull(),
);

test.each([
  ['moves with its words', 'a b* c', 'new a b c', 3],
  ['stays when its neighbours change', 'a b* c', 'x b y', 2],
  ['is told from its twin by its neighbours', '} a }* b', 'new } a } b', 4],
  ['stays among twins that have not moved', 'x x x* x x', 'x x x x x', 3],
  ['is gone', 'a b* c', 'a c', undefined],
  ["can't be told from its twins", 'a b* c', 'b x b', undefined],
])('a line that %s: %s, %s', (_, before, now, line) => {
  const [held, fresh] = [before, now].map(lines => [
    diffFile(
      'a.ts',
      1,
      lines.split(' ').map(text => `+${text.replace('*', '')}`),
    ),
  ]);
  // The star has to come off the texts above but is still in `before`, which gives the line its
  // number here.
  const commented = before.split(' ').findIndex(text => text.endsWith('*')) + 1;
  const spot = commentedLine(held!, { path: 'a.ts', line: commented, side: 'RIGHT' });
  expect(anchorOfLine(fresh!, spot)?.line).toBe(line);
});
