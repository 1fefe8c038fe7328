import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { boxVersion, installFake } from '../../../test/support/fake-api.ts';
import { projectWindow } from '../../../test/support/projects.ts';
import type { InstalledApi } from '../../shared/api.ts';
import { raisePageEvent } from '../foundation/page-events.ts';
import { useStore } from '../foundation/store/store.ts';
import { ChatPanel, type ChatPanelProps } from './chat-panel.tsx';

const nothing = async () => null;

const install = (members: InstalledApi = {}) =>
  installFake({
    opencodeMessages: async () => [],
    opencodeContext: nothing,
    opencodeCache: nothing,
    opencodeInbox: async () => ({ epoch: 'e', rev: 1, items: [] }),
    opencodePermissions: async () => [],
    opencodeQuestions: async () => [],
    opencodeVcsBranch: nothing,
    opencodeSessionAgent: nothing,
    progressGet: nothing,
    delegatePendingApprovals: async () => [],
    apiVersion: async () => boxVersion(),
    ...members,
  });

const props: ChatPanelProps = {
  sessionId: 's',
  tmuxSession: 'infra',
  projectName: 'infra',
  windowIndex: 0,
  cwd: '/home/dev/infra',
  isActive: true,
  winName: 'Billing',
  mode: 'chat',
  onModeChange() {},
  availableLaunchers: [],
  artifactsOpen: false,
  onToggleArtifacts() {},
  registerModelControl() {},
  unregisterModelControl() {},
};

const field = () => screen.findByRole('textbox') as Promise<HTMLTextAreaElement>;

beforeEach(() => {
  localStorage.clear();
});

test('a session that cannot be loaded says so, and loads when the user tries again', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  let isDown = true;
  install({
    opencodeMessages: async () => {
      if (isDown) throw new Error('no line');
      return [];
    },
  });
  render(<ChatPanel {...props} />);
  await screen.findByText('Connecting to session…');
  await vi.advanceTimersByTimeAsync(2000);
  await screen.findByText("Couldn't load session");
  isDown = false;
  fireEvent.click(screen.getByText('Retry'));
  expect(await field()).toBeDefined();
  vi.useRealTimers();
});

test('texts for its composer come from elsewhere in the page, and only its own', async () => {
  install();
  useStore.getState().setSeedPrompt({ sid: 's', text: 'abc' });
  render(<ChatPanel {...props} seedPrompt={{ sid: 's', text: 'abc' }} />);
  const input = await field();
  await waitFor(() => expect(input.value).toBe('abc'));
  await waitFor(() => expect(useStore.getState().seedPrompt).toBeNull());
  raisePageEvent('brelo-forge-comment', { sessionId: 'other', text: 'no' });
  raisePageEvent('brelo-forge-comment', { sessionId: 's', text: 'See line 7' });
  expect(input.value).toBe('abc\nSee line 7');
});

test('a session that is cleared from elsewhere hands on what was being written', async () => {
  install({ opencodeClearSession: async () => ({ newSessionId: 'next', projects: [] }) });
  render(<ChatPanel {...props} />);
  fireEvent.input(await field(), { target: { value: 'Half a thought' } });
  raisePageEvent('brelo-run-clear', { sessionId: 's' });
  await waitFor(() =>
    expect(useStore.getState().seedPrompt).toEqual({ sid: 'next', text: 'Half a thought' }),
  );
});

test('a prompt that waits for a new session is sent once', async () => {
  const opencodePrompt = vi.fn(nothing);
  install({ opencodePrompt });
  const autoSubmit = { sid: 's', text: 'Begin', plan: false };
  const { rerender } = render(<ChatPanel {...props} autoSubmit={autoSubmit} />);
  await waitFor(() => expect(opencodePrompt).toHaveBeenCalled());
  rerender(<ChatPanel {...props} />);
  expect(opencodePrompt).toHaveBeenCalledOnce();
  expect((await field()).value).toBe('');
});

test('files that are dragged over it can be dropped, other things not', async () => {
  install();
  render(<ChatPanel {...props} />);
  const input = await field();
  fireEvent.dragEnter(input, { dataTransfer: { types: ['text/plain'] } });
  expect(screen.queryByText('Drop to attach')).toBeNull();
  fireEvent.dragEnter(input, { dataTransfer: { types: ['Files'] } });
  fireEvent.dragEnter(input, { dataTransfer: { types: ['Files'] } });
  fireEvent.dragLeave(input, { dataTransfer: { types: ['Files'] } });
  expect(screen.getByText('Drop to attach')).toBeDefined();
  fireEvent.dragLeave(input, { dataTransfer: { types: ['Files'] } });
  expect(screen.queryByText('Drop to attach')).toBeNull();
});

test('an agent that stays blocked has its mark again after an answer has taken it away', async () => {
  useStore.setState({
    projects: [{ tmuxSession: 'infra', defaultCwd: '/', attached: true, windows: [projectWindow(0, 's')] }],
  });
  const mark = () => useStore.getState().status.infra?.[0]?.attentionKind;
  const progressGet = async () => ({ sessionID: 's', state: 'blocked', label: 'Waits' });
  const { emit } = install({ progressGet });
  render(<ChatPanel {...props} />);
  await waitFor(() => expect(mark()).toBe('blocked'));
  useStore.getState().setChatAttention('s', null);
  emit('onProgressUpdated', { sessionID: 's' });
  await waitFor(() => expect(mark()).toBe('blocked'));
});
