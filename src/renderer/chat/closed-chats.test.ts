/*
 * Replays what a box lists over time and checks which unsent texts end up as drafts with a notice.
 * Each test loads the modules afresh, because closed-chats keeps its state in the module and looks
 * for written chats once, on import. So the storage is filled first, then the projects are
 * applied, and only then is it imported.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { projectWindow } from '../../../test/support/projects.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.resetModules();
});
afterEach(() => vi.useRealTimers());

/** A page that starts over what the last one has stored: a text in the chat "b". */
async function startPage() {
  const { memoryStorage, replacePageStorage } = await import('../foundation/page-storage.ts');
  replacePageStorage(memoryStorage());
  const { writeUnsent } = await import('../foundation/unsent.ts');
  const written = { input: 'half of b', attachments: [], window: { project: 'app', name: 'Billing' } };
  writeUnsent('b', [written]);
  const { useStore } = await import('../foundation/store/store.ts');
  return useStore.getState;
}

// The box lists the chats "a" and "b", then seconds pass, and so on.
test.each([
  ['that another device closes', 'ab 1 a 11', ['half of b']],
  ['that was closed while no window was open', 'a 11', ['half of b']],
  ['that the box leaves out for a moment', 'ab 1 a 8 ab 11', []],
  ['that is the last to be back after a long reboot', 'abc 1 - 14 a 8 ac 8 abc 11', []],
  ['that isn’t back with the others', 'abc 1 - 14 a 8 ac 11', ['half of b']],
])('a text in a chat %s', async (_, story, offered) => {
  const store = await startPage();
  for (const step of story.split(' ')) {
    // A step with a digit is seconds, any other is a listing, and "-" lists nothing. In "ab 1 a
    // 11", b goes missing after one second and its ten seconds of grace run out within the eleven.
    if (/\d/.test(step)) await vi.advanceTimersByTimeAsync(Number(step) * 1000);
    else {
      const windows = [...step.replace('-', '')].map(id => projectWindow(id.charCodeAt(0), id));
      store().applyProjects(windows.length > 0 ? [{ tmuxSession: 'app', defaultCwd: '/src', windows }] : []);
      // Takes effect on the first listing only; later rounds get the loaded module back.
      await import('./closed-chats.ts');
    }
  }
  expect(store().drafts.map(({ input }) => input)).toEqual(offered);
  expect(store().appToasts).toHaveLength(offered.length);
  // Dismissing a draft must take its notice along.
  for (const { id } of store().drafts) store().dismissDraft(id);
  expect(store().appToasts).toEqual([]);
});

test('a chat that is first written in when it is closed is known to the next window', async () => {
  const store = await startPage();
  const list = (...windows: ReturnType<typeof projectWindow>[]) =>
    store().applyProjects([{ tmuxSession: 'app', defaultCwd: '', windows }]);
  list(projectWindow(0, 'a'), projectWindow(1, 'b'));
  await import('./closed-chats.ts');
  list(projectWindow(1, 'b'));
  const { writingAt, writtenChats } = await import('../composer/writing.ts');
  writingAt('a').setState({ input: 'Too late' });
  // Writes the text out now instead of waiting, so that writtenChats can find it.
  (await import('../foundation/unsent.ts')).storeNow();
  expect(writtenChats()).toContainEqual({ sessionId: 'a', project: 'app', name: 'w0' });
});
