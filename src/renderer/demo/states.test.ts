/*
 * Checks that an exact state name is picked, and that a missing, empty, miscased or unknown one
 * gives "full".
 */
import { expect, test } from 'vitest';
import { pickDemoState } from './states.ts';

test.each([
  ['demo&state=routines-chat', 'routines-chat'],
  ['demo', 'full'],
  ['demo&state=', 'full'],
  ['demo&state=Stream', 'full'],
  ['demo&state=routines-x', 'full'],
])('"?%s" opens the scenario "%s"', (query, state) => {
  expect(pickDemoState(new URLSearchParams(query))).toBe(state);
});
