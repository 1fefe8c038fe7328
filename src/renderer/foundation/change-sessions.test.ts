/*
 * Closes the window in front on a fake box whose reply carries no list, then plays the box's later
 * lists by hand. Between these steps it looks at `missingFront`, the store's note of a front
 * window that is gone.
 */
import { expect, test } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import { projectWindow } from '../../../test/support/projects.ts';
import { closeSession } from './change-sessions.ts';
import { useStore } from './store/store.ts';

const store = () => useStore.getState();
/** "-" is a terminal. */
const list = (sessions: string) =>
  store().applyProjects([
    {
      tmuxSession: 'app',
      defaultCwd: '',
      windows: [...sessions].map((id, index) => projectWindow(index, id === '-' ? null : id)),
    },
  ]);

test.each([
  ['chat', 'b'],
  ['terminal', null],
])(
  'whoever closes the %s in front goes on with the next, also when the box’s list follows its answer late',
  async (_, opencodeSessionId) => {
    installFake({ sessionsClose: async () => ({ ok: true }) });
    list(opencodeSessionId ? 'abc' : 'a-c');
    store().setActive({ project: 'app', window: 1 });
    await closeSession({
      project: 'app',
      windowIndex: 1,
      expect: { opencodeSessionId, worktreePath: null },
    });
    // Windows are numbered by position, so "c" moves from 2 to 1, the number that was just closed.
    list('ac');
    expect(store().missingFront).toBeNull();
    // The next has its number now, and another device closes it.
    store().setActive({ project: 'app', window: 1 });
    // This loss is not the user's own closing, so it has to be reported although the earlier
    // closing was of the same number.
    list('a');
    expect(store().missingFront?.window.opencodeSessionId).toBe('c');
  },
);
