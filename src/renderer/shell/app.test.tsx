/*
 * Checks that the error fallback's button clears the saved snapshot before drawing again.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { memoryStorage, readJson, replacePageStorage, writeJson } from '../foundation/page-storage.ts';
import { SNAPSHOT_KEY } from '../foundation/store/snapshot.ts';
import { loadPersistedSnapshot, useStore } from '../foundation/store/store.ts';
import { App } from './app.tsx';

// Throws as long as the store holds a project, so a mere redraw would fail again; only forgetting
// the list helps.
vi.mock('./shell.tsx', () => ({
  Shell() {
    if (useStore(state => state.projects.length > 0)) throw new Error('This list cannot be drawn.');
    return 'The window';
  },
}));

test('"Reload" forgets what was saved of the box, so that neither this start nor the next fails on it', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  replacePageStorage(memoryStorage());
  const config = { serverUrl: 'https://box.dev' };
  writeJson(SNAPSHOT_KEY, { gen: 'g', seq: 4, projects: [{ tmuxSession: 'app' }], config });
  loadPersistedSnapshot('');
  useStore.setState({ boxToken: 'a'.repeat(32) });
  render(<App />);
  fireEvent.click(screen.getByRole('button', { name: 'Reload' }));
  screen.getByText('The window');
  // The empty storage serves the next start, and the null in place of the snapshot's 4 shows that
  // the running store has forgotten it too.
  expect([readJson(SNAPSHOT_KEY) ?? null, useStore.getState().syncSeq]).toEqual([null, null]);
});
