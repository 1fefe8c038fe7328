/*
 * Pins down the limits of following the tail: how near counts as there, and how long a scroll
 * stays the user's.
 */
import { expect, test } from 'vitest';
import {
  classifyFollowOnScroll,
  createUserScrollIntent,
  hasUserScrollIntent,
  releaseUserScrollIntent,
} from './follow.ts';

// The distance is 1500 + 2 - 1000 - 500 = 2 in the first row, which follows even on an upward
// scroll by the user.
test.each([
  [2, -50, true, true],
  [3, -50, true, false],
  [3, -50, false, undefined],
  [3, 50, true, undefined],
])('%s px above the tail, moved by %s px, by the user: %s', (distance, moved, byUser, follow) => {
  const metrics = { scrollTop: 1000, clientHeight: 500, scrollHeight: 1500 + distance };
  expect(classifyFollowOnScroll(metrics, 1000 - moved, byUser)).toBe(follow);
});

test("a scroll is the user's while the pointer is down and shortly after", () => {
  const intent = createUserScrollIntent();
  expect(hasUserScrollIntent(intent, 0)).toBe(false);
  Object.assign(intent, { pointerDown: true, pointerScrolled: true });
  expect(hasUserScrollIntent(intent, 9999)).toBe(true);
  releaseUserScrollIntent(intent, 1000);
  // Both ends of the 250 ms window, counted from the release at 1000.
  expect([1250, 1251].map(now => hasUserScrollIntent(intent, now))).toEqual([true, false]);
});
