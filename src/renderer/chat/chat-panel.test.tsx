/*
 * Drives a whole ChatPanel against a fake box API and checks what the user sees, what the API is
 * asked and what the stores hold. A test installs its answers first, because the panel asks for
 * them as soon as it is rendered; then it acts through DOM events, page events or the fake's
 * `emit`. The main store, the box's capabilities and the writing of each session live outside the
 * component and outlast a test. That is why the tests that replace a session use ids of their own,
 * and some put back what they changed.
 */
import { act, createEvent, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { boxVersion, installFake } from '../../../test/support/fake-api.ts';
import { projectWindow } from '../../../test/support/projects.ts';
import { transcript } from '../../../test/support/transcript-notation.ts';
import type { InstalledApi } from '../../shared/api.ts';
import type { DelegateJob } from '../../shared/box-services.ts';
import { NO_WRITING, writingAt } from '../composer/writing.ts';
import { refreshBoxCapabilities } from '../foundation/capabilities.ts';
import { raisePageEvent } from '../foundation/page-events.ts';
import { readPlanSaved, writePlanSaved } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { ChatPanel, type ChatPanelProps } from './chat-panel.tsx';
import { hasSuccessor } from './succession.ts';

const nothing = async () => null;

/**
 * The defaults describe a session that loads and is empty. `members` is spread last, so a test
 * names only the answers that matter to it. What comes back holds `emit`, with which a test raises
 * the box's events.
 */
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

/**
 * Session 's' in window 0 of 'infra'. Tests spread this first and put their own props after it,
 * which then win.
 */
const props: ChatPanelProps = {
  sessionId: 's',
  place: { project: 'infra', window: 0 },
  project: 'infra',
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

/**
 * Either placeholder will do, as the wording depends on the panel's state. It waits for the field,
 * so it also serves to wait until the session has loaded.
 */
const field = () => screen.findByPlaceholderText<HTMLTextAreaElement>(/agent…|next task…/);

beforeEach(() => {
  localStorage.clear();
  // Writing is kept by session id, not in the panel, so text that one test left in 's' would stand
  // in the field of the next.
  writingAt('s').setState(NO_WRITING);
});

test('a session that cannot be loaded says so, and loads when the user tries again', async () => {
  // `shouldAdvanceTime` lets the fake clock run along with the real one; without it the polling of
  // `findByText` could stand still.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  // Read at each call, so the same fake fails at first and answers once Retry is clicked.
  let isDown = true;
  install({
    opencodeMessages: async () => {
      if (isDown) throw new Error('no line');
      return [];
    },
  });
  render(<ChatPanel {...props} />);
  await screen.findByText('Connecting to session…');
  // A failure is not told at once: the panel still says that it is connecting, and the test moves
  // the clock on by 2000 ms before it looks for the error.
  await vi.advanceTimersByTimeAsync(2000);
  await screen.findByText("Couldn't load session");
  isDown = false;
  fireEvent.click(screen.getByText('Retry'));
  expect(await field()).toBeDefined();
  vi.useRealTimers();
});

test('texts for its composer come from elsewhere in the page, and only its own', async () => {
  install();
  for (const id of ['s', 'other']) useStore.getState().setSeedPrompt(id, id === 's' ? 'abc' : 'no');
  render(<ChatPanel {...props} />);
  const input = await field();
  await waitFor(() => expect(input.value).toBe('abc'));
  // A seed is taken out of the store once its panel has used it; the one for 'other' stays for its
  // own panel.
  await waitFor(() => expect(useStore.getState().seedPrompts).toEqual({ other: 'no' }));
  raisePageEvent('brelo-forge-comment', { sessionId: 'other', text: 'no' });
  raisePageEvent('brelo-forge-comment', { sessionId: 's', text: 'See line 7' });
  // The comment goes on a new line below the seed, 'abc', and the text for 'other' leaves no
  // trace. Nothing is awaited here, so the event has to change the field at once.
  expect(input.value).toBe('abc\nSee line 7');
});

/**
 * Replaces the project's list with one whose window 0 holds this session, or with one that has no
 * windows. Two calls with different ids look like a window whose session was replaced.
 */
const listSession = (sessionId: string | null) =>
  act(() => {
    const windows = sessionId ? [projectWindow(0, sessionId)] : [];
    useStore.getState().applyProjects([{ tmuxSession: 'infra', defaultCwd: '/', attached: true, windows }]);
  });

// The first reply never comes, the second fails as a lost connection does. In the third case this
// page asks for no clear, and learns of the new session from the list alone.
test.each([
  ['late', () => new Promise<never>(() => {})],
  ['lost', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['for another device', null],
])('a window that is cleared keeps text, files and plan mode, when the reply is %s', async (how, clear) => {
  // The case is part of the ids, as in 'old late' and 'next late', so nothing that is kept by
  // session passes from one case to another.
  const [old, next] = [`old ${how}`, `next ${how}`];
  install({ uploadBuffer: async () => '/up/a', ...(clear && { opencodeClearSession: clear }) });
  // Empties the window first. Otherwise the old session would itself seem to succeed the one that
  // an earlier test or case had listed there.
  listSession(null);
  listSession(old);
  writePlanSaved(old, true);
  const { unmount } = render(<ChatPanel {...props} sessionId={old} />);
  fireEvent.input(await field(), { target: { value: 'Half a thought' } });
  raisePageEvent('brelo-attach-files', { sessionId: old, files: [new File(['x'], 'a.txt')] });
  if (clear) raisePageEvent('brelo-run-clear', { sessionId: old });
  // The title shows the path that the upload gave, so the file has arrived before the list
  // changes.
  await screen.findByTitle('/up/a');
  listSession(next);
  // Read before any panel for the new session exists: the change of the list is enough to carry
  // plan mode over.
  expect(readPlanSaved(next)).toBe(true);
  // The next panel starts from nothing, so its text and file can only come from what is kept for
  // the new session.
  unmount();
  render(<ChatPanel {...props} sessionId={next} />);
  expect((await field()).value).toBe('Half a thought');
  expect(screen.getByTitle('/up/a')).toBeDefined();
});

test('a window that is cleared twice before its list tells of it keeps the text', async () => {
  // The reply names 'second', but the list never shows it and goes from 'first' straight to
  // 'third'. The text has to get there all the same.
  install({ opencodeClearSession: async () => ({ newSessionId: 'second', projects: [] }) });
  listSession(null);
  listSession('first');
  render(<ChatPanel {...props} sessionId="first" />);
  fireEvent.input(await field(), { target: { value: 'Half a thought' } });
  raisePageEvent('brelo-run-clear', { sessionId: 'first' });
  // Waits until the reply has been noted; only then does the list name a session other than the
  // one in the reply.
  await waitFor(() => expect(hasSuccessor('first')).toBe(true));
  listSession('third');
  expect(writingAt('third').getState().input).toBe('Half a thought');
});

test('after a clear that failed, a later successor gets the model that was chosen since', async () => {
  const modelPrefsSet = vi.fn(async () => {});
  // Catches what the panel registers, so that the test can choose a model as the surroundings
  // would. `& {}` takes undefined out of the optional prop's type.
  const registerModelControl = vi.fn<ChatPanelProps['registerModelControl'] & {}>();
  install({ modelPrefsSet, opencodeClearSession: () => Promise.reject(new Error('No room left')) });
  listSession(null);
  listSession('stays');
  render(<ChatPanel {...props} sessionId="stays" registerModelControl={registerModelControl} />);
  await field();
  raisePageEvent('brelo-run-clear', { sessionId: 'stays' });
  await screen.findByText(/No room left/);
  const selection = { providerID: 'anthropic', modelID: 'opus' };
  // The second argument of a registration is the function that sets the model. The last call is
  // used, since the panel may have registered again in the meantime.
  act(() => registerModelControl.mock.lastCall![1](selection));
  listSession('later');
  // Looks at the last call, because the choice may have been saved for 'stays' before.
  await waitFor(() => expect(modelPrefsSet).toHaveBeenLastCalledWith({ sessionId: 'later', selection }));
});

test('in plan mode nothing is sent until the agents are known, which are read again when the line is back', async () => {
  const opencodePrompt = vi.fn(nothing);
  // Fails on each call until the test gives it an answer below.
  const opencodeAgents = vi.fn().mockRejectedValue(new TypeError('Failed to fetch'));
  const { emit } = install({ opencodePrompt, opencodeAgents });
  writePlanSaved('planner', true);
  render(<ChatPanel {...props} sessionId="planner" />);
  const input = await field();
  fireEvent.input(input, { target: { value: 'Plan the move' } });
  fireEvent.keyDown(input, { key: 'Enter' });
  await screen.findByText(/Not sent: plan mode is on/);
  // Enter neither sent the prompt nor emptied the field, so the same text can be sent later.
  expect([input.value, opencodePrompt.mock.calls]).toEqual(['Plan the move', []]);

  opencodeAgents.mockResolvedValue([{ name: 'plan', mode: 'primary' }]);
  // A resync makes the panel read the agents again. The title that is awaited next shows that
  // 'plan' is known, and then the second Enter goes through with it among the arguments.
  emit('onSyncDelta', { resync: true });
  await screen.findByTitle(/^Plan mode on — edits blocked/);
  fireEvent.keyDown(input, { key: 'Enter' });
  await waitFor(() => expect(opencodePrompt.mock.lastCall).toContain('plan'));
});

test("a background job's session offers nothing that would change it", async () => {
  const job = { headline: 'Audit', parentLine: '', statusLine: '' };
  const uploadBuffer = vi.fn(async () => '/up/a');
  install({
    uploadBuffer,
    // The box has to name this capability, and `refreshBoxCapabilities` has to read it before the
    // render, for the panel to treat the session as a job's.
    apiVersion: async () => boxVersion('chat-cards-1'),
    delegateJobForSession: vi.fn().mockResolvedValue({ readOnly: true, job }),
  });
  await refreshBoxCapabilities();
  const { unmount } = render(<ChatPanel {...props} />);
  const bar = await screen.findByText(/Audit/);
  const dataTransfer = { types: ['Files'], files: [new File(['x'], 'a.txt')] };
  // The same kind of drag brings up the notice in an ordinary chat, so its absence here is due to
  // the job.
  fireEvent.dragEnter(bar, { dataTransfer });
  expect(screen.queryByText('Drop to attach')).toBeNull();
  fireEvent.drop(bar, { dataTransfer });
  expect(uploadBuffer).not.toHaveBeenCalled();
  expect(screen.queryByRole('button', { name: 'Session actions' })).toBeNull();
  unmount();
  // Reads the capabilities of a plain box again. The same session then has its actions, which
  // shows that the button was looked for under the right name.
  install();
  await refreshBoxCapabilities();
  render(<ChatPanel {...props} />);
  await screen.findByRole('button', { name: 'Session actions' });
});

test('out of sight, a session has its field again as soon as its job has ended', async () => {
  const answer = { readOnly: true, job: { headline: 'Audit', parentLine: '', statusLine: '' } };
  const { emit } = install({
    // Each call gives a copy, so changing `answer` later does not reach into what the panel
    // already holds; it has to ask again.
    apiVersion: async () => boxVersion('chat-cards-1'),
    delegateJobForSession: vi.fn(async () => ({ ...answer }) as never),
  });
  useStore.getState().setJobs([{ id: 'j', childSessionID: 's', status: 'running' } as DelegateJob]);
  await refreshBoxCapabilities();
  const { rerender } = render(<ChatPanel {...props} />);
  await screen.findByText(/Audit/);
  // Goes out of sight before the job ends, so the event has to be heard by a panel that is not
  // active.
  rerender(<ChatPanel {...props} isActive={false} />);
  answer.readOnly = false;
  emit('onDelegateUpdated', { id: 'j', status: 'completed' });
  expect(await field()).toBeDefined();
  // The main store outlasts the test, and the job would still be listed as running for 's'.
  useStore.getState().setJobs([]);
});

test('a prompt that waits for a new session is sent once, with a model that is its own', async () => {
  const opencodePrompt = vi.fn(nothing);
  const modelPrefsSet = vi.fn(async () => {});
  install({ opencodePrompt, modelPrefsSet });
  const model = { providerID: 'anthropic', modelID: 'opus' };
  // Set before the render, so the panel finds the prompt waiting when it mounts.
  useStore.getState().setAutoSubmitPrompt('s', { text: 'Begin', plan: false, model });
  const { rerender } = render(<ChatPanel {...props} />);
  await waitFor(() => expect(opencodePrompt).toHaveBeenCalled());
  rerender(<ChatPanel {...props} />);
  expect(opencodePrompt).toHaveBeenCalledOnce();
  // The model travels with the prompt and is not saved as a preference. It is compared by content,
  // so a copy will do.
  expect(opencodePrompt.mock.lastCall).toContainEqual(model);
  expect(modelPrefsSet).not.toHaveBeenCalled();
  expect((await field()).value).toBe('');
});

test('files that are dragged over it can be dropped, other things not', async () => {
  install();
  render(<ChatPanel {...props} />);
  const input = await field();
  fireEvent.dragEnter(input, { dataTransfer: { types: ['text/plain'] } });
  expect(screen.queryByText('Drop to attach')).toBeNull();
  const dataTransfer = { types: ['Files'] };
  // `relatedTarget` is the element that the pointer goes to, and is put on the event by hand. The
  // field's parent is still inside the panel, so the notice stays; the body is outside, so it
  // goes.
  const leaveFor = (relatedTarget: Element) =>
    fireEvent(input, Object.assign(createEvent.dragLeave(input, { dataTransfer }), { relatedTarget }));
  // An element that is drawn anew beneath the pointer is entered twice, and left once.
  fireEvent.dragEnter(input, { dataTransfer });
  fireEvent.dragEnter(input, { dataTransfer });
  leaveFor(input.parentElement!);
  expect(screen.getByText('Drop to attach')).toBeDefined();
  leaveFor(document.body);
  expect(screen.queryByText('Drop to attach')).toBeNull();
});

test('an agent that stays blocked has its mark again after an answer has taken it away', async () => {
  // Window 0 of 'infra' must hold 's' for its mark to appear under `status.infra[0]`, where `mark`
  // looks.
  useStore.setState({
    projects: [{ tmuxSession: 'infra', defaultCwd: '/', attached: true, windows: [projectWindow(0, 's')] }],
  });
  const mark = () => useStore.getState().status.infra?.[0]?.attentionKind;
  const progressGet = async () => ({ sessionID: 's', state: 'blocked', label: 'Waits' });
  const { emit } = install({ progressGet });
  render(<ChatPanel {...props} />);
  await waitFor(() => expect(mark()).toBe('blocked'));
  useStore.getState().setChatAttention('s', null);
  // The event carries no state, only the session's id. The mark can come back only because the
  // panel asks `progressGet` again, which still says 'blocked'.
  emit('onProgressUpdated', { sessionID: 's' });
  await waitFor(() => expect(mark()).toBe('blocked'));
});

const withoutWindow = { place: null };
/**
 * `as const` keeps 'previous' as a literal, as the type of `kind` needs.
 */
const previous = { ...withoutWindow, kind: { name: 'previous', label: 'Before', onBack() {} } } as const;

// The number is how many buttons are expected: one in a chat, none in a previous session.
test.each([
  ['a chat', 1, {}],
  ['a previous session', 0, previous],
])('%s has %i way to send failed checks to its agent', async (_, ways, place) => {
  const chip = { label: '1 of 3 checks failed', tone: 'danger' };
  const view = { panel: 'none', checks: { chip, failuresPrompt: 'Mend these', logsUrl: 'https://ci.test' } };
  install({
    forgeStatus: async () => ({ connected: true }),
    forgePullRequest: async () => ({
      pr: null,
      checks: [],
      view,
      branch: 'main',
      base: 'main',
      aheadCount: 0,
    }),
  });
  render(<ChatPanel {...props} {...place} />);
  fireEvent.click(await screen.findByRole('button', { name: /^Checks/ }));
  // The link to the logs shows that the checks are open, so a count of 0 does not come from
  // looking too early.
  await screen.findByText(/^Open logs/);
  expect(screen.queryAllByText(/Send failures to the agent/)).toHaveLength(ways);
});

test.each([
  ['a chat', {}, 'Quote, Quote in new session'],
  ['a chat without a window', withoutWindow, 'Quote'],
  ['a previous session', previous, ''],
])('a selection in %s offers only what can be done there', async (_, place, offered) => {
  // Gives the selection a fixed place and size, so the offer does not depend on any layout.
  vi.spyOn(Range.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(20, 40, 100, 18));
  install({ opencodeMessages: async () => transcript('u: say') });
  render(<ChatPanel {...props} {...place} />);
  const list = await screen.findByRole('region', { name: 'Transcript' });
  list.append('Words to quote');
  // While the list still finds its end, its scrolling takes the offer away.
  await waitFor(() => {
    // Selects anew at each attempt, since one that was made too early has lost its offer.
    document.getSelection()!.selectAllChildren(list);
    fireEvent.pointerUp(list);
    const buttons = screen.queryAllByRole('button', { name: /^Quote/ });
    // Compares names and order in one go; an empty text means that there is no such button.
    expect(buttons.map(({ textContent }) => textContent).join(', ')).toBe(offered);
  });
});
