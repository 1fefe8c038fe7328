import { expect, test } from 'vitest';
import { takeCreated } from './created-session.ts';

test('an older box names nothing, so only a known project can be found in its answer', () => {
  expect(takeCreated([], 'app')).toEqual({ projectName: 'app', windowIndex: undefined, sessionId: null });
  expect(() => takeCreated([])).toThrow("didn't report");
});
