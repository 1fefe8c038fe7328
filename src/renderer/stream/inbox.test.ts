/*
 * Feeds made-up snapshots to the inbox tracker and checks which ones it takes and what it then
 * shows. The order of the offers matters, since a tracker weighs an offer against what it already
 * holds.
 */
import { expect, test } from 'vitest';
import { createInboxTracker } from './inbox.ts';

const snapshot = (epoch: unknown, rev: unknown, items: unknown = []) => ({ epoch, rev, items });

test('only the newest snapshot shows, and an epoch that was followed by another never comes back', () => {
  const shown: string[] = [];
  const retired = new Set<string>();
  const tracker = createInboxTracker(items => shown.push(items.map(({ id }) => id).join()), retired);
  const offers: [payload: unknown, accepted: boolean][] = [
    [snapshot('a', 3, ['bare', { id: 7 }, { id: 'm1' }]), true],
    [snapshot('a', 3, [{ id: 'm2' }]), false],
    [snapshot('a', 2), false],
    [snapshot('', 9), false],
    [snapshot('a', Number.NaN), false],
    [snapshot('a', 9, 'none'), false],
    [null, false],
    [snapshot('b', 1), true],
    [snapshot('a', 9), false],
  ];
  expect(offers.map(([payload]) => tracker.offerFrame(payload))).toEqual(offers.map(offer => offer[1]));
  // Entries without a text id fall out, which leaves m1 of the first three; the empty list of b
  // then joins to empty text.
  expect(shown).toEqual(['m1', '']);
  // A second tracker refuses a as well, because both were given the same set of retired epochs.
  expect(createInboxTracker(() => {}, retired).offerFrame(snapshot('a', 9))).toBe(false);
});

test('a reply to what was asked before the line was down is refused, and so is everything in the end', () => {
  const tracker = createInboxTracker(() => {}, new Set());
  const stamp = tracker.beginRequest();
  tracker.markResync();
  expect(tracker.offerResponse(stamp, snapshot('a', 5))).toBe(false);
  // Revision 1 gets in after the refused 5, as a refused reply leaves nothing held to measure
  // against.
  expect(tracker.offerResponse(tracker.beginRequest(), snapshot('a', 1))).toBe(true);
  tracker.dispose();
  expect(tracker.offerFrame(snapshot('a', 6))).toBe(false);
});
