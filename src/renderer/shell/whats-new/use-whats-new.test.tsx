/*
 * Runs useWhatsNew against a faked changelog and in-memory page storage. A test calls tell to set
 * what the box answers, then open to mount a new hook, which asks at once because it starts
 * connected. Storage outlives each mount within a test, so a second open behaves like a later
 * visit and compares the answer with what the first one recorded.
 */
import { act, renderHook } from '@testing-library/react';
import { beforeEach, expect, test } from 'vitest';
import type { ChangelogEntry } from '../../../shared/box-services.ts';
import { setWindowApi } from '../../foundation/api.ts';
import { memoryStorage, readJson, replacePageStorage } from '../../foundation/page-storage.ts';
import { useWhatsNew } from './use-whats-new.ts';

/** Releases, the newest first; what follows an "*" is the revision of the notes. */
const parse = (releases: string): ChangelogEntry[] =>
  releases.split(' ').map(release => {
    const [version = '', fingerprint = ''] = release.split('*');
    return { version, fingerprint };
  });

const tell = (releases: string) =>
  setWindowApi({ serverChangelog: async () => ({ serverId: 'box', entries: parse(releases) }) });

const stored = () => Object.keys((readJson('brelo:whats-new:box') as { versions: object }).versions);

const IDLE = { connected: true, gateVisible: false, blocked: false };

async function open(inputs: Partial<typeof IDLE> = {}) {
  const hook = renderHook(useWhatsNew, { initialProps: { ...IDLE, ...inputs } });
  // The empty async act lets the changelog promise settle and its state update land before
  // anything is read.
  await act(async () => {});
  return {
    hook,
    shown: () => {
      const { view } = hook.result.current;
      // A null previous joins as an empty string, so an expected value that starts with a space,
      // such as " 1.1", means that no earlier version is named.
      return view && [view.previous, ...view.entries.map(({ version }) => version)].join(' ');
    },
  };
}

beforeEach(() => replacePageStorage(memoryStorage()));

test('nothing on the first meeting, then each release once', async () => {
  tell('1.1 1.0');
  expect((await open()).shown()).toBeNull();

  tell('1.9 1.8 1.7 1.6 1.5 1.4 1.3 1.2 1.1');
  const { hook, shown } = await open();
  // Eight releases, 1.2 to 1.9, are new, but only the newest five are shown after the previous
  // version, 1.1.
  expect(shown()).toBe('1.1 1.9 1.8 1.7 1.6 1.5');
  act(() => hook.result.current.close());
  expect(shown()).toBeNull();
  // Closing acknowledged all that the box told of, so 1.2 to 1.4, which were never shown, don't
  // turn up now.
  expect((await open()).shown()).toBeNull();
});

test.each([
  ['1.3 1.2 1.1 1.0', '1.1 1.3 1.2'],
  ['1.3 1.2', '1.1 1.3 1.2'],
  ['1.1*new 1.0', ' 1.1'],
  ['1.1 1.0*new', null],
])('after 1.1 and 1.0 the box tells of %s', async (releases, expected) => {
  tell('1.1 1.0');
  await open();
  tell(releases);
  expect((await open()).shown()).toBe(expected);
});

test('only the latest fifty are remembered', async () => {
  tell(Array.from({ length: 60 }, (_, i) => `1.${60 - i}`).join(' '));
  await open();
  expect(stored()).toHaveLength(50);
  // Of 1.60 down to 1.11, the oldest one kept comes first in the stored object.
  expect(stored()[0]).toBe('1.11');
});

test('the news wait behind whatever lies over the window, and a release that was asked for does not', async () => {
  tell('1.0');
  await open();
  tell('1.1 1.0');
  const { hook, shown } = await open({ blocked: true });
  expect(shown()).toBeNull();
  act(() => hook.result.current.showEntry({ version: '0.9' }));
  expect(shown()).toBe(' 0.9');
  act(() => hook.result.current.close());
  hook.rerender(IDLE);
  expect(shown()).toBe('1.0 1.1');
  // Closing the release that was asked for acknowledges nothing, so 1.1 was still due afterwards
  // and isn't stored yet.
  expect(stored()).toEqual(['1.0']);
});

test('another box’s answer that comes late is dropped', async () => {
  tell('1.0');
  await open();
  let answer = () => {};
  setWindowApi({
    serverChangelog: () =>
      new Promise(resolve => {
        answer = () => resolve({ serverId: 'box', entries: parse('1.1 1.0') });
      }),
  });
  const { shown } = await open();
  const late = answer;
  // A new API object raises the hook's question counter, so the answer still under way no longer
  // matches and is ignored.
  act(() => setWindowApi({}));
  await act(async () => late());
  expect(shown()).toBeNull();
});
