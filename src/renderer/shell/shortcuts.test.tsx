/*
 * Runs useShortcuts alone, without the Shell, and presses keys on the document body. Actions
 * passed in by the context write their name to a shared list, while those that change the sidebar
 * or the right panel are checked by reading that state back. Most cases also check whether the key
 * was taken, since one that does nothing must stay free for others. The list, the store and the
 * panel state outlive a test, so they are reset before each.
 */
import { fireEvent, renderHook } from '@testing-library/react';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { projectWindow } from '../../../test/support/projects.ts';
import { loadSession, reportExplorerWidth } from '../foundation/explorer-layout.ts';
import { closeModals, useFocusTrap } from '../foundation/kit/focus-trap.ts';
import { setRightPanel, shownRightPanel } from '../foundation/right-panel.ts';
import { setSidebarHidden, useSidebarHidden } from '../foundation/sidebar-hidden.ts';
import { useStore } from '../foundation/store/store.ts';
import { windowPinId } from '../rules/place.ts';
import { type ShortcutContext, useShortcuts } from './shortcuts.ts';

/** "ctrl+alt+e"; a part in brackets is the key's place, where it isn't that of its character. */
function press(combination: string): boolean {
  // 'ctrl+f[KeyE]' gives the keys 'ctrl+f' and the code 'KeyE'; without brackets the code is
  // undefined and is made from the character below.
  const [, keys = '', code] = /^([^[]*)(?:\[(.*)\])?$/.exec(combination) ?? [];
  const parts = keys.split('+');
  const key = parts.pop() ?? '';
  const held = (name: string) => parts.includes(name);
  // fireEvent returns false once a listener has prevented the default, so the negation gives true
  // for a key that was taken. Made-up codes such as 'KeyARROWDOWN' do no harm, as the shortcuts
  // compare the code with 'KeyE' alone.
  return !fireEvent.keyDown(document.body, {
    key,
    code: code ?? `Key${key.toUpperCase()}`,
    ctrlKey: held('ctrl'),
    metaKey: held('cmd'),
    shiftKey: held('shift'),
    altKey: held('alt'),
  });
}

const calls: string[] = [];
const note = (name: string) => () => void calls.push(name);

/**
 * Starts from an open chat with nothing over it; the given context is spread last, so a test names
 * just what differs.
 */
function listen(context: Partial<ShortcutContext> = {}) {
  const handle = {
    openNewProject: note('new project'),
    openNewSessionInActive: note('new session'),
    openPalette: note('palette'),
  };
  return renderHook(() =>
    useShortcuts({
      sidebar: { current: handle },
      activeSessionId: 's1',
      mode: 'chat',
      gated: false,
      openSettings: note('settings'),
      explorerKeysLive: true,
      searchOpen: false,
      toggleSearch: note('search'),
      // Logs the target as project and index, such as 'a/1', the form that the tables below
      // expect.
      jumpToWindow: place => void calls.push(windowPinId(place)),
      ...context,
    }),
  );
}

beforeEach(() => {
  // Emptied in place, because the functions made by note hold on to this very array.
  calls.length = 0;
  useStore.setState(useStore.getInitialState(), true);
  setRightPanel('s1', 'none');
  setSidebarHidden(false);
});

/**
 * Both fields are needed: the mode rules out search and artifacts, the flag rules out the explorer
 * keys.
 */
const IN_TERMINAL = { mode: 'terminal', explorerKeysLive: false } as const;

// Null means that nothing is called and the key stays free. 'cmd+T' shows that case doesn't
// matter. 'ctrl+f[KeyE]' is an F typed at the place of E: a Latin letter counts by its character,
// so it searches and leaves the explorer alone.
test.each<[string, Partial<ShortcutContext>, string | null]>([
  ['ctrl+,', {}, 'settings'],
  ['cmd+,', {}, 'settings'],
  ['ctrl+shift+,', {}, null],
  [',', {}, null],
  ['ctrl+n', {}, 'new project'],
  ['cmd+T', {}, 'new session'],
  ['ctrl+k', {}, 'palette'],
  ['ctrl+alt+k', {}, null],
  ['ctrl+f', {}, 'search'],
  ['ctrl+f[KeyE]', {}, 'search'],
  ['ctrl+f', IN_TERMINAL, null],
  ['ctrl+f', { activeSessionId: null }, null],
])('%s with %o: %s', (combination, context, called) => {
  listen(context);
  expect(press(combination)).toBe(called !== null);
  expect(calls).toEqual(called === null ? [] : [called]);
});

test('a search that a component has opened itself leaves the palette shut', () => {
  listen();
  // Listens on the body, which the event reaches before the window, so the shortcut finds the
  // default already prevented and does nothing.
  const stop = vi.fn((event: Event) => event.preventDefault());
  document.body.addEventListener('keydown', stop, { once: true });
  press('ctrl+f');
  expect(stop).toHaveBeenCalledOnce();
  expect(calls).toEqual([]);
});

describe('under a dialog', () => {
  // Without onClose the dialog has no way to be closed, which the test of one that has to stay
  // relies on.
  const cover = (onClose?: () => void) => {
    const dialog = document.body.appendChild(document.createElement('div'));
    dialog.setAttribute('aria-modal', 'true');
    onTestFinished(() => dialog.remove());
    renderHook(() => useFocusTrap(dialog, true, onClose));
    return dialog;
  };

  // 'closed' comes first where the key leads elsewhere, because the dialogs must close before the
  // action runs. The palette opens without closing anything. An empty string means that the key is
  // left free.
  test.each([
    ['ctrl+,', 'closed, settings'],
    ['ctrl+n', 'closed, new project'],
    ['ctrl+t', 'closed, new session'],
    ['ctrl+1', 'closed, a/0'],
    ['ctrl+k', 'palette'],
    ['ctrl+f', ''],
    ['ctrl+b', ''],
    ['ctrl+e', ''],
    ['ctrl+i', ''],
  ])('nothing happens unseen: %s', (combination, done) => {
    const windows = [projectWindow(0)];
    useStore.setState({ projects: [{ tmuxSession: 'a', defaultCwd: '', windows }] });
    cover(note('closed'));
    listen();
    expect(press(combination)).toBe(done !== '');
    expect(calls.join(', ')).toBe(done);
    // The sidebar and panel toggles don't write to the list, so their state is checked too.
    expect([shownRightPanel('s1'), renderHook(useSidebarHidden).result.current]).toEqual(['none', false]);
  });

  test('one that has to stay keeps its user there, until something comes before everything else', () => {
    const dialog = cover();
    listen();
    press('ctrl+n');
    // The first dialog has to go before the second is set up, so that the second press meets only
    // the one marked as staying.
    dialog.remove();
    cover(note('closed')).dataset.stays = '';
    press('ctrl+n');
    expect(calls).toEqual([]);
    closeModals({ mayLose: true });
    expect(calls).toEqual(['closed']);
  });

  test('the search closes by the key that has opened it', () => {
    cover(note('closed'));
    listen({ searchOpen: true });
    // An open search is itself a cover, so this key has to work under one. It toggles directly and
    // closes no dialogs, hence no 'closed' in the list.
    press('ctrl+f');
    expect(calls).toEqual(['search']);
  });
});

test('the sidebar hides', () => {
  listen();
  press('ctrl+b');
  expect(renderHook(useSidebarHidden).result.current).toBe(true);
});

describe('the panels beside the chat', () => {
  // Puts the panel state into words: the explorer with its tree open and expanded reads 'explorer
  // tree wide', and flags that are off drop out.
  const panel = () => {
    const { layout, expanded } = loadSession('s1');
    const shown = shownRightPanel('s1');
    if (shown !== 'explorer') return shown;
    return [shown, layout.treeOpen && 'tree', expanded && 'wide'].filter(Boolean).join(' ');
  };

  // In 'ctrl+alt+´[KeyE]' the character is no Latin letter, so the key's place decides: it counts
  // as E and, with Alt held, shuts the tree that ctrl+e has shown.
  test.each([
    ['ctrl+e', 'explorer tree'],
    ['ctrl+e ctrl+e', 'none'],
    ['ctrl+e ctrl+shift+E', 'explorer tree wide'],
    ['ctrl+e ctrl+alt+´[KeyE]', 'explorer'],
    ['ctrl+i', 'artifacts'],
    ['ctrl+i ctrl+i', 'none'],
  ])('%s shows %s', (combinations, shown) => {
    listen();
    for (const combination of combinations.split(' ')) expect(press(combination)).toBe(true);
    expect(panel()).toBe(shown);
  });

  // With Shift or Alt the key changes an explorer that is already shown; it doesn't open one.
  test.each([
    ['ctrl+shift+e', {}],
    ['ctrl+alt+e', {}],
    ['ctrl+e', IN_TERMINAL],
    ['ctrl+i', IN_TERMINAL],
  ])('%s is left alone with %o', (combination, context) => {
    listen(context);
    expect(press(combination)).toBe(false);
    expect(panel()).toBe('none');
  });

  test('a narrow explorer says why it has no tree', () => {
    listen();
    press('ctrl+e');
    press('ctrl+alt+e');
    reportExplorerWidth('s1', 300);
    // The key counts as taken although no tree appears: the action runs and answers with the
    // toast.
    expect(press('ctrl+alt+e')).toBe(true);
    // The reset before each test doesn't cover the reported width, so it is taken back here.
    reportExplorerWidth('s1', null);
    expect(panel()).toBe('explorer');
    expect(useStore.getState().appToasts).toMatchObject([{ message: 'Widen the explorer to show the tree' }]);
  });
});

describe('from session to session', () => {
  // 'a/1' makes project a active at window 1; null leaves no project active. The sizes say how
  // many windows each project gets.
  const show = (active: string | null, sizes: Record<string, number>) => {
    const [activeProjectName = null, index] = active?.split('/') ?? [];
    useStore.setState({
      projects: Object.entries(sizes).map(([tmuxSession, size]) => ({
        tmuxSession,
        defaultCwd: '',
        windows: Array.from({ length: size }, (_, n) => projectWindow(n)),
      })),
      activeProjectName,
      activeWindowByProject: activeProjectName ? { [activeProjectName]: Number(index) } : {},
    });
  };

  // The sessions lie in one row: a/0, a/1, b/0. Down from a/1 goes from index 1 to 2, which is
  // b/0, and from there round to a/0. With none active the index is -1, so up starts at the last
  // and down at the first. Digits count from 1: ctrl+3 is index 2, ctrl+4 finds nothing. A digit
  // jumps even to the session already active, unlike a step.
  test.each([
    ['ctrl+alt+ArrowDown', 'a/0', 'a/1'],
    ['ctrl+alt+ArrowDown', 'a/1', 'b/0'],
    ['ctrl+alt+ArrowDown', 'b/0', 'a/0'],
    ['cmd+alt+ArrowUp', 'a/0', 'b/0'],
    ['ctrl+alt+ArrowUp', null, 'b/0'],
    ['ctrl+alt+ArrowDown', null, 'a/0'],
    ['ctrl+ArrowDown', 'a/0', null],
    ['ctrl+3', 'a/0', 'b/0'],
    ['ctrl+1', 'a/0', 'a/0'],
    ['ctrl+4', 'a/0', null],
    ['ctrl+0', 'a/0', null],
    ['ctrl+alt+1', 'a/0', null],
  ])('%s leads from %s to %s', (combination, from, to) => {
    show(from, { a: 2, b: 1 });
    listen();
    expect(press(combination)).toBe(to !== null);
    expect(calls).toEqual(to === null ? [] : [to]);
  });

  test('a single session keeps the key and stays; without any the key is free', () => {
    listen();
    expect(press('ctrl+alt+ArrowDown')).toBe(false);
    // Set after listen on purpose to no effect on the hook: the sessions are read from the store
    // at each press. With one session the step leads back to itself, so the key is taken but
    // nothing jumps.
    show('a/0', { a: 1 });
    expect(press('ctrl+alt+ArrowDown')).toBe(true);
    expect(calls).toEqual([]);
  });
});

test('no key opens anything over the upgrade gate', () => {
  calls.length = 0;
  listen({ gated: true });
  for (const keys of ['ctrl+k', 'ctrl+f', 'ctrl+n']) press(keys);
  expect(calls).toEqual([]);
});
