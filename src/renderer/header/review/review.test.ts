import { expect, test } from 'vitest';
import { pullRequestAt } from './review.ts';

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
