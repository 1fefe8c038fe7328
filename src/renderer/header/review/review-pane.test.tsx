import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { diffFile } from '../../../../test/box/forge-state.ts';
import type { ForgeDiffResult } from '../../../shared/forge.ts';
import { setWindowApi } from '../../foundation/api.ts';
import { ReviewPane } from './review-pane.tsx';

const pane = (number: number) => <ReviewPane target={{ repoKey: 'acme/infra', number }} />;

const APPROVED: ForgeDiffResult = {
  files: [diffFile('first.ts', 1, ['+one', '+two'])],
  threads: [{ id: 't', resolved: false, comments: [{ author: 'priya', body: 'Why?' }] }],
  draft: { comments: [{ id: 'c', body: 'Fine.' }], verdict: 'approved', headSha: 'a', stale: false },
};

/** Shows the first pull request. A second one has no diff to give, and every write waits for `answer`. */
async function openFirst() {
  let settle: (reply: unknown) => void;
  const written = new Promise(resolve => {
    settle = resolve;
  });
  setWindowApi({
    forgeDiff: async ({ number }: { number: number }) =>
      number === 1 ? APPROVED : { stale: true, files: [] },
    forgeDraftComment: () => written,
    forgeThreadReply: () => written,
  } as never);
  const { rerender } = render(pane(1));
  await screen.findByText('first.ts');
  return { rerender, answer: (reply: unknown) => act(async () => settle(reply)) };
}

const field = () => screen.getByRole<HTMLTextAreaElement>('textbox');
const type = (value: string) => fireEvent.change(field(), { target: { value } });
const commentOn = (line: number) =>
  fireEvent.keyDown(screen.getAllByRole('group', { name: 'Comment on this line' })[line]!, { key: 'Enter' });

test("another pull request shows neither the last one's diff nor its draft, even when that is answered late", async () => {
  const { rerender, answer } = await openFirst();
  fireEvent.click(screen.getByText('Approve'));
  rerender(pane(2));
  expect(screen.queryByText('Submit')).toBeNull();
  await screen.findByText('No diff.');
  await answer({ ok: true, draft: APPROVED.draft });
  expect([screen.queryByText('Submit'), screen.queryByText('first.ts')]).toEqual([null, null]);
});

test.each([
  {
    what: 'comment',
    begin: () => commentOn(0),
    moveOn() {
      commentOn(1);
      type('Second');
    },
    words: 'First\n\nSecond',
  },
  {
    what: 'reply',
    begin: () => fireEvent.click(screen.getByText('Reply')),
    moveOn: () => fireEvent.keyDown(field(), { key: 'Escape' }),
    words: 'First',
  },
])('a $what that is refused after the user has moved on comes back', async ({ begin, moveOn, words }) => {
  const { answer } = await openFirst();
  begin();
  type('First');
  fireEvent.keyDown(field(), { key: 'Enter' });
  moveOn();
  await answer({ ok: false, message: 'Not now.' });
  await screen.findByText('Not now.');
  expect(field().value).toBe(words);
});
