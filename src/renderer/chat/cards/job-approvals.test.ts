/*
 * Checks how JobApprovals offers waiting jobs one at a time, and what becomes of a card when a
 * decision, a poll or the user's typing comes in between. The setup puts two jobs into a fake box,
 * starts the polling on fake timers and lets the first answer arrive. The tests then change the
 * waiting list or the reply to a decision, and move the clock by the poll interval of 3000 ms to
 * let the card catch up.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { DelegateApproval, PermissionRule } from '../../../shared/box-services.ts';
import { tellBoxLeft } from '../../foundation/box-left.ts';
import { useStore } from '../../foundation/store/store.ts';
import { keepWriting, writtenAt } from '../../foundation/writing.ts';
import { accessPlace, JobApprovals } from './job-approvals.ts';

const asks = (id: string): DelegateApproval => ({
  id,
  name: id,
  prompt: '',
  tools: [{ permission: 'bash', pattern: 'ls' }],
});
/**
 * Differs from the "ls" that each job asks for, so a card shows by its tools whether it carries
 * the user's rules or the job's own.
 */
const edited: PermissionRule[] = [{ permission: 'bash', pattern: 'ls -a' }];

let waiting: DelegateApproval[];
let approve: ReturnType<typeof vi.fn>;
let approvals: JobApprovals;
let stop: () => void;

beforeEach(async () => {
  vi.useFakeTimers();
  waiting = [asks('a'), asks('b')];
  approve = vi.fn();
  installFake({
    // Each poll gets a fresh copy, so a check by identity can tell a card that was kept from one
    // replaced by its equal.
    delegatePendingApprovals: async () => structuredClone(waiting),
    delegateApprove: approve as never,
    delegateDecline: approve as never,
  });
  approvals = new JobApprovals('s');
  stop = approvals.start();
  // No time passes, but the promises of the first poll settle, so that a test begins with the card
  // of job a.
  await vi.advanceTimersByTimeAsync(0);
});
afterEach(() => {
  stop();
  // Decisions are held in a map of the module and not in the instance, and the tests use the same
  // ids again. An entry left behind would change which card shows next, or with which rules.
  tellBoxLeft();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  useStore.setState(useStore.getInitialState(), true);
});

const shown = () => approvals.store.getState();
const toasts = () => useStore.getState().appToasts.map(({ message }) => message);
/**
 * Needs a card that shows, since its approval is passed on unchecked.
 */
const decide = (decision: 'approve' | 'decline') =>
  approvals.decide(decision, shown().approval!, decision === 'approve' ? edited : shown().approval!.tools);

test('one after the other shows, and the card that shows is left alone', async () => {
  const first = shown().approval;
  expect(first).toEqual(asks('a'));
  await vi.advanceTimersByTimeAsync(3000);
  expect(shown().approval).toBe(first);

  approve.mockImplementation(async () => {
    waiting = [asks('b')];
    return { ok: true };
  });
  const deciding = decide('approve');
  // The card goes before the box is even asked, so this holds without waiting for the decision.
  expect(shown().approval).toBeNull();
  // A second press on the same job. It finds the decision in flight and returns, which is why the
  // box hears of it once.
  void approvals.decide('approve', first!, edited);
  await deciding;
  expect(approve).toHaveBeenCalledOnce();
  // Settling a decision does not bring up the next job; the next poll does.
  await vi.advanceTimersByTimeAsync(3000);
  expect(shown().approval?.id).toBe('b');
});

test('access that was edited holds nobody up once its job is not listed, and still holds if it is again', async () => {
  keepWriting(accessPlace('a'), edited);
  await vi.advanceTimersByTimeAsync(3000);
  expect(writtenAt(accessPlace('a'))).toBe(edited);
  // Another device has decided, or the box is starting.
  waiting = [];
  // Two polls pass. The first finds job a gone and moves its edited rules in with the decisions;
  // the second finds nothing more to take and must leave those rules alone.
  await vi.advanceTimersByTimeAsync(6000);
  expect(writtenAt(accessPlace('a'))).toBeUndefined();
  waiting = [asks('a')];
  // Its chat may have left the window together with the list.
  stop();
  approvals = new JobApprovals('s');
  stop = approvals.start();
  await vi.advanceTimersByTimeAsync(0);
  // The job asks for "ls" again, but the rules that were kept replace its tools, so the card comes
  // back with "ls -a".
  expect(shown().approval?.tools).toEqual(edited);
});

test('a card stays for as long as somebody types on it', async () => {
  stop();
  let isTyping = true;
  approvals = new JobApprovals('s', () => isTyping);
  stop = approvals.start();
  await vi.advanceTimersByTimeAsync(0);
  // The empty list would clear the card, but the poll returns early while the typing lasts. The
  // first poll after it ends takes the card away.
  waiting = [];
  await vi.advanceTimersByTimeAsync(3000);
  expect(shown().approval?.id).toBe('a');
  isTyping = false;
  await vi.advanceTimersByTimeAsync(3000);
  expect(shown().approval).toBeNull();
});

// Each row gives the decision, the box's reply, the card that is left and the toasts. A refusal
// with a reason returns the card with that reason and no toast, an unconfirmed decision returns it
// with a toast, and an approval that is no longer available leaves only the toast.
test.each([
  ['approve', { ok: false, error: 'No room' }, { tools: edited, error: 'No room' }, []],
  [
    'approve',
    new Error('timeout'),
    { tools: edited, error: "Couldn't reach your box — try again" },
    [/^Couldn’t confirm that the background job was started/],
  ],
  [
    'decline',
    undefined,
    { tools: asks('a').tools, error: null },
    [/^Couldn’t confirm that the background job was declined/],
  ],
  ['decline', { ok: false }, null, [/^This approval is no longer available/]],
] as const)('to %s with the reply %j', async (decision, reply, card, told) => {
  waiting = [asks('a')];
  if (reply instanceof Error) approve.mockRejectedValue(reply);
  else approve.mockResolvedValue(reply);
  await decide(decision);
  const { approval, error } = shown();
  expect(approval && { tools: approval.tools, error }).toEqual(card);
  expect(toasts()).toEqual(told.map(text => expect.stringMatching(text)));
});

test('an answer from before a decision brings nothing back, nor one to a chat that was left', async () => {
  // Becomes the resolver of the latest poll, so the test chooses when the box answers.
  let answer = (_: DelegateApproval[]) => {};
  installFake({
    delegatePendingApprovals: () =>
      new Promise(resolve => {
        answer = resolve;
      }),
    delegateApprove: async () => ({ ok: true }),
  });
  await vi.advanceTimersByTimeAsync(3000);
  await decide('approve');
  // This list still names job a, but the epoch has gone up twice since its poll began, so it is
  // dropped.
  answer(waiting);
  await vi.advanceTimersByTimeAsync(0);
  expect(shown().approval).toBeNull();

  await vi.advanceTimersByTimeAsync(3000);
  // Stopping raises the generation, which makes the poll begun just before it stale in the same
  // way.
  stop();
  answer(waiting);
  await vi.advanceTimersByTimeAsync(0);
  expect(shown().approval).toBeNull();
});
