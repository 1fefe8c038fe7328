/*
 * Feeds `takeCreated` replies of different completeness and compares what it returns with what the
 * store then lists. The store is shared by the tests, so those that depend on its projects apply
 * their own list first.
 */
import { expect, test } from 'vitest';
import { projectWindow } from '../../../test/support/projects.ts';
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
  // The reply has no `projects` at all, which differs from an empty list: nothing is applied.
  takeCreated({ sessionId: 's', windowIndex: 1 } as CreatedSession, 'app');
  expect(useStore.getState().projects).toHaveLength(1);
});

test('a late answer takes nothing away that the box has listed since', () => {
  const list = (...sessions: string[]) => [
    { tmuxSession: 'app', defaultCwd: '/app', windows: sessions.map((id, at) => projectWindow(at, id)) },
  ];
  useStore.getState().applyProjects(list('newer', 'own'));
  // The answer puts "own" at window 0, but the store already has it at 1, behind "newer". The held
  // list wins, so the result says 1 and both windows stay.
  const created = takeCreated({ name: 'app', sessionId: 'own', windowIndex: 0, projects: list('own') });
  expect(created).toEqual({ project: 'app', window: 1, sessionId: 'own' });
  expect(useStore.getState().projects[0]!.windows).toHaveLength(2);
});
