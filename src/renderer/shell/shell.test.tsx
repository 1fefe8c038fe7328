/*
 * Renders the whole Shell against a fake API, with its heavy screens mocked down to short texts.
 * Those texts name a panel and whether it is shown, so the text of the content area tells what is
 * mounted and what is seen. Before each test the page storage and the store start afresh, with one
 * project of three windows. What a test wants to find at the start, such as a saved mode or an
 * empty project list, has to be set before the render.
 */
import { act, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import { projectWindow } from '../../../test/support/projects.ts';
import type { Project } from '../../shared/workspace.ts';
import type { TerminalProps } from '../files/terminal/terminal.tsx';
import { raisePageEvent } from '../foundation/page-events.ts';
import { memoryStorage, replacePageStorage } from '../foundation/page-storage.ts';
import { writeSavedMode } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { Shell } from './shell.tsx';

vi.mock('../chat/chat-panel.tsx', () => ({
  ChatPanel: ({ sessionId, isActive }: { sessionId: string; isActive: boolean }) =>
    `${sessionId} ${isActive ? 'shown' : 'hidden'}. `,
}));
vi.mock('../new-session/new-session-screen.tsx', () => ({ NewSessionScreen: () => null }));
// Throws for 'voice', which gives the dialogs' error boundary something to catch.
vi.mock('../settings/settings.tsx', () => ({
  Settings: ({ initialSection }: { initialSection: string }) => {
    if (initialSection === 'voice') throw new Error('No voices.');
    return <p>Settings at {initialSection}.</p>;
  },
}));
// Named by its launcher first, then by its tmux target; a terminal with neither reads 'terminal'.
// Window 2 thus reads 'app:2', and an agent's own terminal reads 'claude'.
vi.mock('../files/terminal/terminal.tsx', () => ({
  Terminal: ({ tmuxTarget, launcher, active }: TerminalProps) =>
    `${launcher?.id ?? tmuxTarget ?? 'terminal'} ${active ? 'shown' : 'hidden'}. `,
}));

/**
 * The third window has no session id, so it can be nothing but a terminal.
 */
const project: Project = {
  tmuxSession: 'app',
  defaultCwd: '/app',
  windows: [projectWindow(0, 'ses-a'), projectWindow(1, 'ses-b'), projectWindow(2)],
};

/**
 * Terminals come before chats in this text, whatever order they were opened in, because
 * SessionPanels draws them first.
 */
const panels = () => document.querySelector('.content')?.textContent?.trim();
const go = (window: number) => act(async () => useStore.getState().setActive({ project: 'app', window }));

beforeEach(() => {
  replacePageStorage(memoryStorage());
  // The second argument replaces the state instead of merging, so nothing a former test has set is
  // left. The initial state brings the store's actions along.
  useStore.setState({ ...useStore.getInitialState(), loaded: true }, true);
  useStore.getState().applyProjects([project]);
});

afterEach(() => {
  vi.unstubAllGlobals();
});

test('each session comes back as it was looked at: as a chat, in a terminal, or in an agent’s own', async () => {
  writeSavedMode('ses-b', 'tui:claude');
  installFake({
    launchersList: async () => [{ id: 'claude', label: 'Claude', flags: [] }],
    syncSnapshot: async () => ({ gen: 'g', seq: 1, changed: {} }),
  });
  render(<Shell />);
  await screen.findByText('ses-a shown.');
  expect(panels()).toBe('ses-a shown.');
  // Shell leaves out its title row while a chat is active, and the chat panel is mocked, so no
  // mode button is drawn.
  expect(screen.queryByRole('button', { name: 'Terminal' })).toBeNull();

  await go(1);
  await waitFor(() => expect(panels()).toBe('claude shown. ses-a hidden. ses-b hidden.'));
  await userEvent.click(screen.getByRole('button', { name: 'Terminal' }));
  // The claude terminal stays mounted when the mode changes; leaving it must not end it.
  expect(panels()).toBe('claude hidden. terminal shown. ses-a hidden. ses-b hidden.');
  await userEvent.click(screen.getByRole('button', { name: 'Chat' }));
  expect(panels()).toBe('claude hidden. terminal hidden. ses-a hidden. ses-b shown.');

  await go(2);
  expect(panels()).toBe('claude hidden. terminal hidden. app:2 shown. ses-a hidden. ses-b hidden.');
  // Without a session id there is no chat to switch to.
  expect(screen.queryByRole('button', { name: 'Chat' })).toBeNull();
});

test('the settings open at their first page, or where they were', async () => {
  installFake({ syncSnapshot: async () => ({ gen: 'g', seq: 1, changed: {} }) });
  render(<Shell />);
  await userEvent.click(screen.getByRole('button', { name: 'Settings…' }));
  expect(await screen.findByText('Settings at general.')).toBeTruthy();
});

test('no chat is active under a draft', async () => {
  installFake({ syncSnapshot: async () => ({ gen: 'g', seq: 1, changed: {} }) });
  render(<Shell />);
  await screen.findByText('ses-a shown.');
  await act(async () => void useStore.getState().createDraft({ project: 'app' }));
  // The mocked new-session screen draws nothing, so what is left is the chat: still mounted, but
  // covered by the draft.
  expect(panels()).toBe('ses-a hidden.');
});

test('the CTO opens on a box without projects, too', async () => {
  installFake({ syncSnapshot: async () => ({ gen: 'g', seq: 1, changed: {} }) });
  // Overrides the project of beforeEach, which makes Shell take its branch for a box without
  // projects until the CTO opens.
  useStore.getState().applyProjects([]);
  render(<Shell />);
  await userEvent.click(screen.getByRole('button', { name: 'Open the CTO overview' }));
  // The routines panel is in the content area too but hidden, so a panel without that attribute
  // has to be another one.
  await waitFor(() => expect(document.querySelector('.content > .panel:not([hidden])')).not.toBeNull());
});

test('a request for settings that there aren’t opens the first page', async () => {
  installFake({ syncSnapshot: async () => ({ gen: 'g', seq: 1, changed: {} }) });
  render(<Shell />);
  // The cast gets a section past the types that they don't allow.
  act(() => raisePageEvent('brelo-open-settings', { section: 'bygone' as never }));
  expect(await screen.findByText('Settings at general.')).toBeTruthy();
});

test('a dialog that can’t be drawn closes and says so, and the window stays', async () => {
  installFake({ syncSnapshot: async () => ({ gen: 'g', seq: 1, changed: {} }) });
  // React reports errors that a boundary catches to the console; this keeps the expected one out
  // of the test output.
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  render(<Shell />);
  act(() => raisePageEvent('brelo-open-settings', { section: 'voice' }));
  await screen.findByText("Couldn't show that: No voices.");
  // A second request shows that the failure has not left the boundary stuck: another section draws
  // as usual.
  act(() => raisePageEvent('brelo-open-settings', { section: 'box' }));
  await screen.findByText('Settings at box.');
  logged.mockRestore();
});
