import { expect, test } from 'vitest';
import type { CreatedSession } from '../../shared/box-calls.ts';
import { takeCreated } from './created-session.ts';
import { useStore } from './store/store.ts';

test('an older box names nothing, so only a known project can be found in its answer', () => {
  expect(takeCreated([], 'app')).toEqual({ project: 'app', window: undefined, sessionId: null });
  expect(() => takeCreated([])).toThrow("didn't report");
});

test('an answer without projects leaves the sidebar as it is', () => {
  useStore
    .getState()
    .applyProjects([{ tmuxSession: 'app', defaultCwd: '/app', attached: true, windows: [] }]);
  takeCreated({ sessionId: 's', windowIndex: 1 } as CreatedSession, 'app');
  expect(useStore.getState().projects).toHaveLength(1);
});
