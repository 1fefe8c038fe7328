/*
 * Checks that a message sent to the box is neither lost nor sent under a second id while its fate
 * is unclear. Most tests let the first submit fail, then retry, retype or report a queue state,
 * and compare the payloads sent with what is back in the composer. The error text decides the
 * path: a refusal or a stale generation returns the words, while a timeout leaves the send in
 * doubt under its id.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { CtoSubmitInput } from '../../../shared/cto.ts';
import { NO_WRITING, type Writing, writingAt } from '../../composer/writing.ts';
import { queueIn } from '../answers.ts';
import { Admission, CTO_SCOPE } from './admission.ts';

const FILE = {
  id: 'a',
  filename: 'a.png',
  mime: 'image/png',
  status: 'ready',
  remotePath: '/a.png',
} as const;
const WRITING: Writing = { input: 'continue', agentMentions: [], attachments: [FILE] };

/**
 * Only the first submit is rejected; later ones succeed unless a test queues another rejection.
 * The payloads are read when sent is called, so it includes sends made since.
 */
function failingOnce(reason: string) {
  const submit = vi.fn(async (_: CtoSubmitInput) => ({})).mockRejectedValueOnce(new Error(reason));
  installFake({ ctoConversationSubmit: submit });
  const admission = new Admission();
  const send = () => admission.submitTurn({ text: 'continue' }, WRITING);
  return { admission, submit, send, sent: () => submit.mock.calls.map(([input]) => input) };
}

// The composer's store is shared by scope and outlives each Admission, so words given back in one
// test would otherwise reach the next.
beforeEach(() => writingAt(CTO_SCOPE).setState(NO_WRITING));

test.each(['queue at cap', 'stale generation'])(
  'after "%s" text and files are back, above newer words',
  async reason => {
    writingAt(CTO_SCOPE).setState({ input: 'newer' });
    await failingOnce(reason).send();
    expect(writingAt(CTO_SCOPE).getState()).toMatchObject({
      input: 'continue\n\nnewer',
      attachments: [FILE],
    });
  },
);

test('a send that timed out is tried again exactly as it was', async () => {
  const { admission, send, sent } = failingOnce('timed out');
  await send();
  // A retry must repeat the stored payload, so the newer generation must not show up in it.
  admission.generation = 7;
  await admission.retryUnknown(sent()[0]!.id);
  expect(sent()[1]).toEqual(sent()[0]);
  expect(admission.store.getState().unknownPending).toEqual([]);
});

// Seeing the send as queued takes it off the unknown list, but the memo still holds its id for the
// same words. Once it is accepted or completed the memo is cleared, and the same words count as a
// new message.
test.each([
  ['queued', true],
  ['accepted', false],
  ['completed', false],
])('once an uncertain send is %s, the same words keep its id: %s', async (status, keeps) => {
  const { admission, send, sent } = failingOnce('timed out');
  await send();
  admission.see(queueIn({ submissions: [{ id: sent()[0]?.id, status }] }));
  await send();
  expect(sent()[1]?.id === sent()[0]?.id).toBe(keeps);
});

// The send of 'other' replaces the memo, so the id has to be found through the unknown list. The
// third call brings no files, and those of the first send are added to it.
test('typed again after another send, the words of an uncertain one keep its id and its files', async () => {
  const { admission, sent } = failingOnce('timed out');
  const attachments = [{ remotePath: '/a.png', mime: 'image/png', filename: 'a.png' }];
  await admission.submitTurn({ text: 'continue', attachments }, WRITING);
  await admission.submitTurn({ text: 'other' }, NO_WRITING);
  await admission.submitTurn({ text: 'continue' }, { ...NO_WRITING, input: 'continue' });
  expect(sent()[2]).toEqual(sent()[0]);
});

// Dismissing removes the row but not the memo, so the id stays. Sending again must also lift the
// dismissal, or the second timeout would be kept quiet.
test('a dismissed send that is typed again and times out again has its row back', async () => {
  const { admission, submit, send, sent } = failingOnce('timed out');
  await send();
  admission.dismissUnknown(sent()[0]!.id);
  submit.mockRejectedValueOnce(new Error('timed out'));
  await send();
  expect(admission.store.getState().unknownPending).toEqual([{ id: sent()[0]!.id, text: 'continue' }]);
});

// A messageID shows that the words got through, so that failure returns nothing. A cancellation
// returns nothing either, as it wasn't asked for here.
test.each([
  [{ status: 'failed' }, WRITING],
  [{ status: 'failed', messageID: 'm' }, NO_WRITING],
  [{ status: 'cancelled' }, NO_WRITING],
])('a send that ends as %o is given back, once, only if it failed on its way', async (end, back) => {
  const { admission, send, sent } = failingOnce('timed out');
  await send();
  // The queue is reported twice because polls repeat finished entries; the first pass forgets the
  // send, so the second has nothing to give back.
  for (const _ of [1, 2]) admission.see(queueIn({ submissions: [{ id: sent()[0]?.id, ...end }] }));
  expect(writingAt(CTO_SCOPE).getState()).toEqual(back);
});

test('those that wait go out in their order, and come back in it when the first is refused', async () => {
  const { admission, sent } = failingOnce('queue at cap');
  const turn = (text: string) => admission.submitTurn({ text }, { ...NO_WRITING, input: text });
  writingAt(CTO_SCOPE).setState({ input: 'four' });
  await Promise.all(['one', 'two', 'three'].map(turn));
  expect(sent().map(({ text }) => text)).toEqual(['one']);
  expect(writingAt(CTO_SCOPE).getState().input).toBe('one\n\ntwo\n\nthree\n\nfour');
  // The same words said twice at once are two messages: the first is still on its way, so the
  // second gets its own id. With 'one' that makes three.
  await Promise.all(['continue', 'continue'].map(turn));
  expect(new Set(sent().map(({ id }) => id)).size).toBe(3);
});

test('what the user stops before it ran is back in the field, and what waits is never sent to another box', async () => {
  const interrupt = vi.fn(async () => ({ status: 'cancelled' }));
  const submit = vi.fn(async (_: CtoSubmitInput) => ({}));
  installFake({ ctoConversationSubmit: submit, ctoConversationInterrupt: interrupt });
  const admission = new Admission();
  await admission.submitTurn({ text: 'continue', agent: 'plan' }, WRITING);
  const queue = (status: string) =>
    queueIn({ submissions: [{ id: submit.mock.calls[0]![0].id, origin: 'human', status }] });
  admission.see(queue('queued'));
  // The stop is noted before the box is asked, and a failed request must leave the way open for
  // another try.
  interrupt.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await admission.interrupt();
  expect(admission.fields.sendError).toBe('No connection to your box');
  await admission.interrupt();
  expect(admission.fields.sendError).toBeNull();
  admission.see(queue('cancelled'));
  expect(writingAt(CTO_SCOPE).getState()).toEqual(WRITING);
  expect(admission.ways.getState()).toEqual({ planOn: true });

  // The first goes out at once and the second waits behind it. Forgetting empties the line, so the
  // total is two submits: the earlier 'continue' and 'one'.
  const sends = ['one', 'two'].map(text => admission.submitTurn({ text }, NO_WRITING));
  admission.forget();
  await Promise.all(sends);
  expect(submit).toHaveBeenCalledTimes(2);
});
