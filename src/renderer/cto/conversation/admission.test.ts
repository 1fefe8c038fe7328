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

function failingOnce(reason: string) {
  const submit = vi.fn(async (_: CtoSubmitInput) => ({})).mockRejectedValueOnce(new Error(reason));
  installFake({ ctoConversationSubmit: submit });
  const admission = new Admission();
  const send = () => admission.submitTurn({ text: 'continue' }, WRITING);
  return { admission, send, sent: () => submit.mock.calls.map(([input]) => input) };
}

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
  admission.generation = 7;
  await admission.retryUnknown();
  expect(sent()[1]).toEqual(sent()[0]);
  expect(admission.store.getState().unknownPending).toBeNull();
});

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
