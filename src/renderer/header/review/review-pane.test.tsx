/*
 * Drives `ReviewPane` through its buttons and text fields against a stubbed window API, mostly to
 * see what happens when an answer comes late, is refused or no longer fits. `openFirst` shows pull
 * request 1 and hands back `answer`, which settles the pending write when the test wants it, so
 * that a test can act between a press and its reply. Tests that need the diff to change in between
 * set up their own API. Each test has to raise `repositories` before it calls `pane`, or it would
 * meet the review that an earlier one left behind.
 */
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { diffFile } from '../../../../test/box/forge-state.ts';
import type { ForgeDiffResult } from '../../../shared/forge.ts';
import { setWindowApi } from '../../foundation/api.ts';
import { ReviewPane } from './review-pane.tsx';

/** Reviews outlive their views, so that each test takes a repository of its own. */
let repositories = 0;
/**
 * Reads the counter when called, so a rerender within one test stays in the same repository and
 * changes only the number.
 */
const pane = (number: number) => (
  <ReviewPane target={{ repoKey: `acme/${repositories}`, number }} sessionId="s" />
);

const FIRST = diffFile('first.ts', 1, ['+one', '+two']);
/**
 * Stands for a file whose lines are withheld: it has figures but no rows, so only the figures can
 * tell that it changed.
 */
const LARGE = { path: 'lock.json', added: 3000, removed: 4, truncated: true, rowCount: 3005, rows: [] };

const APPROVED: ForgeDiffResult = {
  files: [FIRST, LARGE],
  threads: [{ id: 't', resolved: false, comments: [{ author: 'priya', body: 'Why?' }] }],
  draft: { comments: [{ id: 'c', body: 'Fine.' }], verdict: 'approved', headSha: 'a', stale: false },
};

/**
 * Shared by the tests that expect no submission at all. A test that does submit brings its own
 * stub, since a call counted here would fail the others.
 */
const forgeDraftSubmit = vi.fn(async () => ({ ok: true }));

/** Shows the first pull request. A second one has no diff to give, and every write waits for `answer`. */
async function openFirst() {
  repositories += 1;
  let settle: (reply: unknown) => void;
  // The executor runs at once, so `settle` is set before anybody can call `answer`. Both kinds of
  // write share this one promise, which settles once.
  const written = new Promise(resolve => {
    settle = resolve;
  });
  setWindowApi({
    // The empty list of files is what makes the second pull request read "No diff."
    forgeDiff: async ({ number }: { number: number }) =>
      number === 1 ? APPROVED : { stale: true, files: [] },
    forgeDraftComment: () => written,
    forgeThreadReply: () => written,
    forgeDraftSubmit,
  } as never);
  const { rerender } = render(pane(1));
  await screen.findByText('first.ts');
  // Inside `act`, so that the state changes that follow from the reply are applied before the test
  // looks again.
  return { rerender, answer: (reply: unknown) => act(async () => settle(reply)) };
}

const fields = () => screen.getAllByRole<HTMLTextAreaElement>('textbox');
/**
 * Writes into the last field on the page. After a second composer is opened further down, that is
 * the new one, and the first keeps its text.
 */
const type = (value: string) => fireEvent.change(fields().at(-1)!, { target: { value } });
/**
 * `line` counts from 0 over the rows drawn, not by line number: 0 is "one" and 1 is "two".
 */
const commentOn = (line: number) =>
  fireEvent.keyDown(screen.getAllByRole('group', { name: 'Comment on this line' })[line]!, { key: 'Enter' });

test("another pull request shows neither the last one's diff nor its draft, even when that is answered late", async () => {
  const { rerender, answer } = await openFirst();
  fireEvent.click(screen.getByText('Approve'));
  rerender(pane(2));
  expect(screen.queryByText('Submit')).toBeNull();
  await screen.findByText('No diff.');
  // This answers the approval of pull request 1 while 2 is on show. Its draft has a comment, so a
  // "Submit" button would appear if it landed in the wrong pane.
  await answer({ ok: true, draft: APPROVED.draft });
  expect([screen.queryByText('Submit'), screen.queryByText('first.ts')]).toEqual([null, null]);
});

test("a review isn't submitted under the old verdict when the new one is refused", async () => {
  const { answer } = await openFirst();
  fireEvent.click(screen.getByText('Request changes'));
  // Pressed while the new verdict is still unanswered. The draft that was loaded says "approved",
  // and that is what must not go out.
  fireEvent.click(screen.getByText('Submit'));
  await answer({ ok: false, message: 'Not now.' });
  await screen.findByText(/Not now\.$/);
  // A second press after the refusal is held back as well, until a verdict is chosen anew.
  fireEvent.click(screen.getByText('Submit'));
  await screen.findByText(/^Choose your verdict again\..*Not now\.$/);
  expect(forgeDraftSubmit).not.toHaveBeenCalled();
});

// `begin` opens a field, `moveOn` is what the user does while the write is pending, and `words`
// are the texts of all fields after the refusal, from top to bottom.
test.each([
  {
    what: 'comment stays while another is written',
    begin: () => commentOn(0),
    moveOn() {
      commentOn(1);
      type('Second');
    },
    words: ['First', 'Second'],
  },
  {
    what: 'reply comes back to whoever has closed its field',
    begin: () => fireEvent.click(screen.getByText('Reply')),
    moveOn: () => fireEvent.click(screen.getByText('Cancel')),
    words: ['First'],
  },
])('a refused $what', async ({ begin, moveOn, words }) => {
  const { answer } = await openFirst();
  begin();
  type('First');
  fireEvent.keyDown(fields()[0]!, { key: 'Enter' });
  // Until the box has answered.
  screen.getByText(/^(Adding|Replying)…$/);
  moveOn();
  await answer({ ok: false, message: 'Not now.' });
  await screen.findByText('Not now.');
  expect(fields().map(({ value }) => value)).toEqual(words);
});

test.each([
  ['a line', [diffFile('first.ts', 1, ['+one', '+three']), LARGE]],
  ['the figures of a file that is too large to show', [FIRST, { ...LARGE, added: 2900, removed: 104 }]],
])('%s that changed while the last look was on its way is not approved', async (_, files) => {
  repositories += 1;
  // Only the clock is faked. `findByText` needs real timers to go on looking.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  let reply = APPROVED;
  const forgeDiff = vi.fn(async () => reply);
  setWindowApi({ forgeDiff, forgeDraftSubmit } as never);
  render(pane(1));
  await screen.findByText('first.ts');
  // The next look still returns the old diff, but by the time it arrives the clock is 5 seconds on
  // and `reply` holds the new files. Only a further look can find the change. For the large file,
  // 3000 + 4 and 2900 + 104 both make 3004 lines, so the sum wouldn't tell them apart.
  forgeDiff.mockImplementationOnce(async () => {
    vi.setSystemTime(Date.now() + 5000);
    reply = { ...APPROVED, files };
    return APPROVED;
  });
  fireEvent.click(screen.getByText('Submit'));
  await screen.findByText(/^The pull request or your review has changed/);
  expect(forgeDraftSubmit).not.toHaveBeenCalled();
});

test('what is submitted from the inbox waits no longer beside the chat', async () => {
  repositories += 1;
  let reply: ForgeDiffResult = APPROVED;
  setWindowApi({
    forgeDiff: async () => reply,
    forgeDraftSubmit: async () => {
      // From now on a fresh look finds no pending review, as after a real submission.
      reply = { ...APPROVED, draft: null };
      return { ok: true };
    },
  } as never);
  render(
    <>
      {pane(1)}
      <ReviewPane target={{ repoKey: `acme/${repositories}`, number: 1 }} />
    </>,
  );
  await waitFor(() => expect(screen.getAllByText('Submit')).toHaveLength(2));
  // The second button belongs to the pane without a session, and the bar of the pane with one has
  // to go too.
  fireEvent.click(screen.getAllByText('Submit')[1]!);
  await waitFor(() => expect(screen.queryAllByText('Submit')).toEqual([]));
});

test('signs that turn the direction of reading are written out, in a line and in a file name', async () => {
  repositories += 1;
  // U+202E and U+2066 are invisible and reorder the text around them, so a line or a name could
  // read otherwise than it is.
  const files = [diffFile('a\u202Est.ts', 1, ['+allow\u2066 = 1'])];
  setWindowApi({ forgeDiff: async () => ({ files }) } as never);
  render(pane(1));
  await screen.findByText('a‹U+202E›st.ts');
  screen.getByText('allow‹U+2066› = 1');
});
