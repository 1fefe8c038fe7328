/*
 * Sends lists of projects through the real store and checks that what is kept by window number or
 * project name follows the chat session it belongs to. Each test starts from the same four chats,
 * and calls `tell` again with the next list to make windows move, vanish or change hands. A letter
 * stands for a session and a digit for its window number, so a letter under another digit is a
 * chat that moved. The results are read from both the store and the saved preferences.
 */
import { beforeEach, expect, test } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import { projectWindow } from '../../../../test/support/projects.ts';
import { parsePinId } from '../../rules/place.ts';
import { memoryStorage, replacePageStorage } from '../page-storage.ts';
import {
  appendPromptHistory,
  readPromptHistory,
  readSavedActiveSession,
  readSavedDelegateModel,
  readSavedMode,
  writeSavedDelegateModel,
  writeSavedMode,
} from '../preferences.ts';
import { useStore } from './store.ts';

const store = () => useStore.getState();

/** "app 0a 1b": a project with two chats, each with its number. */
const tell = (...projects: string[]) =>
  store().applyProjects(
    projects.map(project => {
      // "app 0a 1b" gives the name "app" and the windows "0a" and "1b". `parseInt` stops at the
      // letter, and `replace` takes the digits away, so "0a" becomes 0 and "a".
      const [tmuxSession = '', ...windows] = project.split(' ');
      const chats = windows.map(each => projectWindow(Number.parseInt(each, 10), each.replace(/\d+/, '')));
      return { tmuxSession, defaultCwd: '/src', windows: chats };
    }),
  );
/**
 * A chat without prompts reads as an empty text here.
 */
const written = (...pinIds: string[]) => pinIds.map(pinId => readPromptHistory(parsePinId(pinId)!).join());

// The storage and the store are emptied before the first list is told, so that nothing of an
// earlier test is carried into it.
beforeEach(() => {
  installFake({});
  replacePageStorage(memoryStorage());
  useStore.setState(useStore.getInitialState(), true);
  tell('app 0a 1b 2c', 'web 0d');
});

test('view, drafts and histories go along with windows that get other numbers and another project name', async () => {
  const model = { providerID: 'p', modelID: 'm' };
  writeSavedDelegateModel('app', model);
  for (const [pinId, text] of Object.entries({ 'app/0': 'a', 'app/1': 'b', 'app/2': 'c', 'web/0': 'd' }))
    appendPromptHistory(parsePinId(pinId)!, text);
  // Window 2 comes last, so it is the one in view when the next list arrives.
  for (const window of [1, 2]) store().setActive({ project: 'app', window });
  store().createDraft({ project: 'app' });

  // Session a stays at 0, c goes from 2 to 1 and b is gone, while their project is now "shop". So
  // the view follows c to shop/1, and b's entry drops out of the recent windows.
  tell('web 0d', 'shop 0a 1c');
  expect(store()).toMatchObject({
    activeProjectName: 'shop',
    activeWindowByProject: { web: 0, shop: 1 },
    recentWindows: ['shop/1'],
    drafts: [{ mode: { project: 'shop' } }],
  });
  // `setActive` saves the place from a timer, so the saved one may not be there yet.
  await expect.poll(readSavedActiveSession).toEqual({ project: 'shop', window: 1 });
  expect([readSavedDelegateModel('shop'), readSavedDelegateModel('app')]).toEqual([model, null]);
  expect(written('shop/0', 'shop/1', 'app/1', 'app/2', 'web/0')).toEqual(['a', 'c', '', '', 'd']);
});

test('a new session under an old number begins without a history, and one that takes over has it', () => {
  const place = { project: 'app', window: 2 };
  appendPromptHistory(place, 'mine');
  writeSavedMode('c', 'terminal');
  // x stands where c stood and c is nowhere else in the list, so x takes over both its prompts and
  // its mode.
  tell('app 0a 1b 2x', 'web 0d');
  expect([written('app/2'), readSavedMode('x')]).toEqual([['mine'], 'terminal']);
  // The list between them leaves window 2 empty. What x had is then held under x's own session,
  // and y gets none of it.
  tell('app 0a 1b', 'web 0d');
  tell('app 0a 1b 2y', 'web 0d');
  expect([written('app/2'), readSavedMode('y')]).toEqual([[''], 'chat']);
});

test('a chat that one list leaves out has its history again', () => {
  appendPromptHistory({ project: 'app', window: 2 }, 'mine');
  tell('app 0a 1b', 'web 0d');
  expect(written('app/2')).toEqual(['']);
  // The prompts wait under the session and not the number, so they come back at 3, where c is now.
  tell('app 0a 1b 3c', 'web 0d');
  expect(written('app/2', 'app/3')).toEqual(['', 'mine']);
});
