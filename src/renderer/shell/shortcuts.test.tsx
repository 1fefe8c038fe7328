import { fireEvent, renderHook } from '@testing-library/react';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { projectWindow } from '../../../test/support/projects.ts';
import { loadSession, reportExplorerWidth } from '../foundation/explorer-layout.ts';
import { setRightPanel, shownRightPanel } from '../foundation/right-panel.ts';
import { setSidebarHidden, useSidebarHidden } from '../foundation/sidebar-hidden.ts';
import { useStore } from '../foundation/store/store.ts';
import { windowPinId } from '../rules/place.ts';
import { type ShortcutContext, useShortcuts } from './shortcuts.ts';

/** "ctrl+alt+e"; a part in brackets is the key's place, where it isn't that of its character. */
function press(combination: string): boolean {
  const [, keys = '', code] = /^([^[]*)(?:\[(.*)\])?$/.exec(combination) ?? [];
  const parts = keys.split('+');
  const key = parts.pop() ?? '';
  const held = (name: string) => parts.includes(name);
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
      settingsOpen: false,
      gated: false,
      openSettings: note('settings'),
      closeSettings: () => {},
      explorerKeysLive: true,
      toggleSearch: note('search'),
      jumpToWindow: place => void calls.push(windowPinId(place)),
      ...context,
    }),
  );
}

beforeEach(() => {
  calls.length = 0;
  useStore.setState(useStore.getInitialState(), true);
  setRightPanel('s1', 'none');
  setSidebarHidden(false);
});

const BUSY = { settingsOpen: true, explorerKeysLive: false };
const IN_TERMINAL = { mode: 'terminal', explorerKeysLive: false } as const;

test.each<[string, Partial<ShortcutContext>, string | null]>([
  ['ctrl+,', {}, 'settings'],
  ['cmd+,', BUSY, 'settings'],
  ['ctrl+shift+,', {}, null],
  [',', {}, null],
  ['ctrl+n', {}, 'new project'],
  ['cmd+T', {}, 'new session'],
  ['ctrl+k', BUSY, 'palette'],
  ['ctrl+alt+k', {}, null],
  ['ctrl+f', {}, 'search'],
  ['ctrl+f[KeyE]', {}, 'search'],
  ['ctrl+f', BUSY, null],
  ['ctrl+f', IN_TERMINAL, null],
  ['ctrl+f', { activeSessionId: null }, null],
])('%s with %o: %s', (combination, context, called) => {
  listen(context);
  expect(press(combination)).toBe(called !== null);
  expect(calls).toEqual(called === null ? [] : [called]);
});

test('a search that a component has opened itself leaves the palette shut', () => {
  listen();
  const stop = vi.fn((event: Event) => event.preventDefault());
  document.body.addEventListener('keydown', stop, { once: true });
  press('ctrl+f');
  expect(stop).toHaveBeenCalledOnce();
  expect(calls).toEqual([]);
});

test('the sidebar hides and comes back, but not beneath the settings', () => {
  const hidden = renderHook(() => useSidebarHidden());
  const { unmount } = listen();
  press('ctrl+b');
  hidden.rerender();
  expect(hidden.result.current).toBe(true);
  unmount();
  listen(BUSY);
  expect(press('ctrl+b')).toBe(false);
  hidden.rerender();
  expect(hidden.result.current).toBe(true);
});

describe('the panels beside the chat', () => {
  const panel = () => {
    const { layout, expanded } = loadSession('s1');
    const shown = shownRightPanel('s1');
    if (shown !== 'explorer') return shown;
    return [shown, layout.treeOpen && 'tree', expanded && 'wide'].filter(Boolean).join(' ');
  };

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
    expect(press('ctrl+alt+e')).toBe(true);
    reportExplorerWidth('s1', null);
    expect(panel()).toBe('explorer');
    expect(useStore.getState().appToasts).toMatchObject([{ message: 'Widen the explorer to show the tree' }]);
  });
});

describe('from session to session', () => {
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
