/*
 * Runs the new session screen against a fake box and the real store, by keyboard and mouse as a
 * user would. Before each test the store goes back to its initial state and gets one project,
 * "app", and the fake answers are installed anew. A test opens a draft of some mode, acts on the
 * screen, and then looks at the store, the focus or the calls that reached the box.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { boxVersion, installFake } from '../../../test/support/fake-api.ts';
import { useStore } from '../foundation/store/store.ts';
import { NewSessionScreen } from './new-session-screen.tsx';

const store = () => useStore.getState();
/**
 * Its promise never settles, so a session that was sent stays on its way for the rest of the test.
 */
const tmuxNewWindow = vi.fn(() => new Promise<never>(() => {}));

beforeEach(() => {
  // Replaces the state instead of merging, so nothing of an earlier test is left.
  useStore.setState(useStore.getInitialState(), true);
  // The mock is shared by the tests; this forgets its calls and keeps what it does.
  tmuxNewWindow.mockClear();
  installFake({
    tmuxNewWindow,
    apiVersion: async () => boxVersion('sessions-naming-1'),
    fsListDirs: async dir => ({ dir, entries: [] }),
    gitListWorktrees: async () => [],
    forgeProbe: async () => ({ repos: [{ path: '/srv/app', name: 'app', branch: 'main' }] }),
    sessionsProposeName: async ({ hint }) => ({ name: hint, hint: '' }),
  });
  store().applyProjects([{ tmuxSession: 'app', defaultCwd: '/srv/app', windows: [] }]);
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Takes the type of the mode from createDraft itself. The draft must be in the store before the
 * screen is drawn with its id.
 */
const open = (mode: Parameters<ReturnType<typeof store>['createDraft']>[0]) => {
  const draftId = store().createDraft(mode);
  return { draftId, ...render(<NewSessionScreen draftId={draftId} />) };
};

test('a prompt is written and sent by the keyboard, and no key of an input method sends or discards it', async () => {
  const { draftId } = open({ project: 'app' });
  const prompt = screen.getByLabelText('Prompt');
  // The prompt has the focus without a click, so the keys below go there.
  expect(document.activeElement).toBe(prompt);
  await userEvent.keyboard('修正{Shift>}{Enter}{/Shift}');
  // Both keys arrive as part of a composition. Afterwards the draft is still there with its text,
  // and no window was asked for.
  fireEvent.keyDown(prompt, { key: 'Enter', isComposing: true });
  fireEvent.keyDown(prompt, { key: 'Escape', isComposing: true });
  expect(store().drafts).toMatchObject([{ id: draftId, cwd: '/srv/app', input: '修正\n' }]);
  expect(tmuxNewWindow).not.toHaveBeenCalled();
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(tmuxNewWindow).toHaveBeenCalledOnce());
  // The request is still open here. Escape leaves the screen, so no draft is active, but the draft
  // itself is kept.
  await userEvent.keyboard('{Escape}');
  expect([store().activeDraftId, store().drafts.length]).toEqual([null, 1]);
});

test('a new project is asked for its place once, also when the user comes back to it', async () => {
  const { draftId, unmount } = open('new-project');
  await screen.findByText('Found 1 repository on your server.');
  // Picking the found repository is what the enabled button below shows.
  await userEvent.click(screen.getByText('⎇ main · /srv/app · no remote'));
  expect(screen.getByRole('button', { name: 'Set up 1 workspace' })).toHaveProperty('disabled', false);

  await userEvent.click(screen.getByRole('button', { name: 'Browse for a folder…' }));
  // At once: an emptied field soon has the home folder.
  fireEvent.change(screen.getByRole('textbox'), { target: { value: '/srv/new' } });
  // Enter accepts the folder, and the focus moves on to the prompt.
  await userEvent.type(screen.getByRole('textbox'), '{Enter}');
  await vi.waitFor(() => expect(document.activeElement).toBe(screen.getByLabelText('Prompt')));
  await userEvent.keyboard('Begin');
  // Drawing the screen anew for the same draft leaves it just the store to go by: the text and the
  // folder must come from there, and the place isn't asked for again.
  unmount();
  render(<NewSessionScreen draftId={draftId} />);
  expect(screen.getByLabelText('Prompt')).toHaveProperty('value', 'Begin');
  expect(screen.getByTitle('/srv/new').textContent).toBe('new');
  // Lets updates that are still pending finish inside act before the test ends.
  await act(async () => {});
});

test('"Done" goes on with the workspaces that were made when others failed', async () => {
  const projects = [{ tmuxSession: 'app', defaultCwd: '/srv/app', windows: [] }];
  installFake({
    apiVersion: async () => boxVersion('sessions-naming-1'),
    forgeProbe: async () => ({
      repos: ['app', 'full'].map(name => ({ path: `/srv/${name}`, name, branch: 'main' })),
    }),
    // One of the two workspaces fails by its folder, the other is made and brings its project
    // along.
    tmuxNewSession: async ({ cwd }) => {
      if (cwd === '/srv/full') throw new Error('No room left');
      return { name: 'app', sessionId: 'ses_1', windowIndex: 0, projects };
    },
  });
  open('new-project');
  // The rows appear after the probe has answered, so each is waited for.
  for (const name of ['app', 'full']) await userEvent.click(await screen.findByLabelText(`Set up ${name}`));
  await userEvent.click(screen.getByRole('button', { name: 'Set up 2 workspaces' }));
  await screen.findByText('No room left');
  await userEvent.click(screen.getByRole('button', { name: 'Done' }));
  // The screen has moved on to the project that was made, and the draft is gone in spite of the
  // failure.
  expect(store()).toMatchObject({ activeProjectName: 'app', drafts: [] });
});
