/*
 * Drives the handoff code against a fake box, mostly through a rendered ChatPanel and in a few
 * tests by calling its functions directly. A test lays down what the box answers, then presses
 * buttons or emits events as the box would, and checks the words on screen, the stores and the
 * calls made. Stores and local storage outlive a test, so the session and record ids are derived
 * from a counter that must grow before each one.
 */
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import { projectWindow } from '../../../../test/support/projects.ts';
import type { InstalledApi } from '../../../shared/api.ts';
import type { HandoffRecord, HandoffSessionInfo } from '../../../shared/handoff.ts';
import { writingAt } from '../../composer/writing.ts';
import { readPlanSaved, writePlanSaved } from '../../foundation/preferences.ts';
import { useStore } from '../../foundation/store/store.ts';
import { ChatPanel } from '../chat-panel.tsx';
import { startHandoff } from './card-actions.ts';
import { readEntry } from './carry.ts';
import { walkChain } from './previous.ts';
import { applyRecord, keptRecord, loadSession } from './records.ts';

/** What the page knows of a session lasts, so each test has sessions of its own. */
let tests = 0;
let old: string;
let next: string;

// The third test, for example, works with `old3`, `next3` and the record `h3`.
beforeEach(() => {
  tests += 1;
  [old, next] = [`old${tests}`, `next${tests}`];
});
// Restored here and not at the end of the test that fakes them, so that a failing assertion can't
// leave later tests with a stopped clock.
afterEach(() => vi.useRealTimers());

const record = (fields: Partial<HandoffRecord> = {}): HandoffRecord => ({
  id: `h${tests}`,
  fromSessionId: old,
  successorId: null,
  state: 'ready',
  trigger: 'user',
  how: null,
  disposition: null,
  text: 'Go on',
  ...fields,
});
/**
 * By default the switch the tests are about: `old` was cleared, and `next` takes its place.
 */
const committed = (fields: Partial<HandoffRecord> = {}) =>
  record({ state: 'committed', how: 'clear', successorId: next, ...fields });
const info = (fields: Partial<HandoffSessionInfo> = {}) => ({
  records: [],
  links: null,
  continuation: null,
  ...fields,
});

const none = async () => null;
const empty = async () => [];
/**
 * Gives a function, so the rejected promise comes into being only when the fake is called and
 * never lies about unhandled.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message));

/**
 * Only the shown session gets `listed`; any other gets an empty answer. It is read anew at each
 * call, so a test can change the object later and have the next load see it. `members` comes last
 * and can replace any of the defaults.
 */
function show(sessionId: string, listed: Partial<HandoffSessionInfo>, members: InstalledApi = {}) {
  const fake = installFake({
    opencodeMessages: empty,
    opencodeContext: none,
    opencodeCache: none,
    opencodeInbox: async () => ({ epoch: 'e', rev: 1, items: [] }),
    opencodePermissions: empty,
    opencodeQuestions: empty,
    delegatePendingApprovals: empty,
    handoffList: async asked => info(asked.sessionId === sessionId ? listed : {}),
    ...members,
  });
  const place = { project: 'infra', window: 0 };
  const shown = { place, project: 'infra', winName: 'Billing', cwd: '/' };
  return { ...fake, ...render(<ChatPanel {...shown} sessionId={sessionId} isActive />) };
}

const field = () => screen.findByPlaceholderText<HTMLTextAreaElement>(/agent…|next task…/);
const press = async (name: string | RegExp) => fireEvent.click(await screen.findByRole('button', { name }));
/**
 * Makes the session the only listed window, which is what a switch looks for.
 */
const list = (sessionId: string) =>
  useStore.setState({
    projects: [
      { tmuxSession: 'infra', defaultCwd: '/', attached: true, windows: [projectWindow(0, sessionId)] },
    ],
  });

test('a switch that fails says so and leaves the text; told again, it is made once', async () => {
  const refresh = vi.fn(async () => {});
  useStore.setState({ refresh, projects: [] });
  list(old);
  const { emit } = show(old, {});
  fireEvent.input(await field(), { target: { value: 'Half a thought' } });
  act(() => emit('onHandoff', committed()));
  // Stored under the successor's id before the switch has succeeded, so the text would survive the
  // page closing now.
  expect(localStorage.getItem(`brelo:handoff:carry:${next}`)).toContain('Half a thought');
  await screen.findByText(/but the switch failed: the new session isn't listed yet/);
  // After the failure the text is back in the old composer alone; a carry left behind would give
  // it to the successor as well.
  expect([(await field()).value, readEntry(next)]).toEqual(['Half a thought', null]);

  refresh.mockImplementation(async () => list(next));
  // The same commit told twice in a row, as a repeated event would.
  await act(async () => {
    emit('onHandoff', committed());
    emit('onHandoff', committed());
  });
  // Counted over the whole test: one for the failed try and one for the repeat. A switch for each
  // of the three events would need more.
  expect(refresh).toHaveBeenCalledTimes(2);
  expect([writingAt(next).getState().input, readEntry(next)]).toEqual(['Half a thought', null]);
});

test('a successor gets a stored carry below each revision of its draft, once', async () => {
  // `attachments` is deliberately no list, so the stored entry has to be read with care for its
  // text to arrive.
  localStorage.setItem(`brelo:handoff:carry:${next}`, JSON.stringify({ text: 'Carried', attachments: 7 }));
  const continuation = { draft: 'Three', draftRevision: 3 };
  const listed = { records: [committed({ disposition: 'draft' })], continuation };
  const handoffDraftConsumed = vi.fn(refuse('disk full'));
  const { emit } = show(next, listed, { handoffDraftConsumed });
  // The box refuses to mark the draft as used, yet the draft is loaded and the failure only told.
  await screen.findByText("⚠ Loaded your edited handoff, but couldn't mark it as used: disk full");
  expect((await field()).value).toBe('Three\n\nCarried');

  // The record is newer but the draft is still revision 3, so this load must add nothing.
  listed.records = [committed({ disposition: 'draft', updatedAt: 1 })];
  await act(() => loadSession(next));
  Object.assign(continuation, { draft: 'Four', draftRevision: 4 });
  emit('onStreamEvent', { sub: 'resync', sessionId: '', payload: {} });
  // Revision 4 goes on top of what the composer holds. "Three" appears once, which shows that the
  // load before it put in nothing.
  await waitFor(() => expect(writingAt(next).getState().input).toBe('Four\n\nThree\n\nCarried'));
  // Once for each revision, 3 and 4, and not again for the reload between them.
  expect(handoffDraftConsumed).toHaveBeenCalledTimes(2);
});

test.each([false, true])('a successor opened later inherits, unless it has chosen itself: %s', async own => {
  const selection = { providerID: 'openai', modelID: 'gpt' };
  // When `own` is true the successor already has a model, and neither the model nor the plan
  // setting may be copied over.
  const sessions = { [old]: selection, ...(own && { [next]: selection }) };
  const modelPrefsSet = vi.fn(async () => {});
  writePlanSaved(old, true);
  show(
    next,
    { links: { replaces: old } },
    { modelPrefsGet: async () => ({ sessions, recents: [] }), modelPrefsSet },
  );
  // The mark is set in both cases, so waiting for it makes the check that nothing was copied
  // meaningful.
  await waitFor(() => expect(localStorage.getItem(`brelo:handoff:prefs-copied:${next}`)).toBe('1'));
  expect(modelPrefsSet.mock.calls).toEqual(own ? [] : [[{ sessionId: next, selection }]]);
  expect(readPlanSaved(next)).toBe(!own);
});

test.each([
  ['No row', 'gone', 'This session was deleted.'],
  ['Failed to fetch', 'gone', "⚠ Couldn't open the previous session: no connection to your box"],
  ['database is locked', 'there', "⚠ Couldn't open the previous session: database is locked"],
])('a previous session whose read fails with "%s" while it is %s', async (error, state, shown) => {
  const opencodeMessages = (id: string) => (id === old ? refuse(error)() : empty());
  const listed = [{ id: old }] as never[];
  const opencodeListSessions = vi.fn(async () => (state === 'there' ? listed : []));
  // The first listing still has the session in each case, and later ones follow `state`. "Gone"
  // therefore means that it vanished after it was first seen.
  opencodeListSessions.mockResolvedValueOnce(listed);
  show(
    next,
    { links: { branchedFrom: old }, records: [committed({ fromTitle: 'Plan' })] },
    { opencodeMessages, opencodeListSessions },
  );
  await press('Session actions');
  fireEvent.click(await screen.findByText('Branched from Plan'));
  // More than one match is allowed, since a deleted session is named both in the notice and in the
  // bar below it.
  await screen.findAllByText(shown);
});

// The ring runs 0, 1, 2 and back to 0, which leaves two predecessors because the start isn't
// counted. The endless chain has no repeat to stop at, so it is cut off at 20.
test.each([
  ['a ring', (n: number) => (n + 1) % 3, 2],
  ['no end', (n: number) => n + 1, 20],
])('a chain with %s stops', async (_, before, hops) => {
  const infoOf = (id: string) => info({ links: { replaces: String(before(Number(id))) } });
  installFake({ handoffList: async ({ sessionId }) => infoOf(sessionId) });
  expect(await walkChain('0', infoOf('0'))).toHaveLength(hops);
});

test('asks during a load lead to one more, and an older answer rolls nothing back', async () => {
  const handoffList = vi.fn(async () => info({ records: [record({ updatedAt: 1 })] }));
  installFake({ handoffList });
  applyRecord(committed({ updatedAt: 2 }));
  // Four asks at once make two calls: the first, and one more for all that came during it. Both
  // answer with `updatedAt` 1, which must not undo the committed record with 2.
  await Promise.all([old, old, old, old].map(loadSession));
  expect([handoffList.mock.calls.length, keptRecord(record().id)?.state]).toEqual([2, 'committed']);
});

test('when the line is back, nobody asks for the sessions of closed chats', async () => {
  const handoffList = vi.fn(async (_: { sessionId: string }) => info());
  const { emit } = show(next, {}, { handoffList });
  // Loads a session that no mounted chat shows, so that the page knows of it when the line comes
  // back.
  await act(() => loadSession(old));
  handoffList.mockClear();
  await act(async () => emit('onStreamEvent', { sub: 'resync', sessionId: '', payload: {} }));
  expect(handoffList.mock.calls).toEqual([[{ sessionId: next }]]);
});

test('a refused start is told in the card, and one that takes the card away in a toast', async () => {
  const pushAppToast = vi.fn();
  useStore.setState({ pushAppToast });
  // Only the first start is refused; the second press gets the cancelled record set further down.
  const handoffStart = vi.fn().mockImplementationOnce(refuse('session busy'));
  show(old, { records: [record()] }, { handoffStart });
  await press('Clear & start');
  await screen.findByText('The session is busy — wait for it to finish, then try again.');

  const reason = 'It was cancelled by a new message.';
  handoffStart.mockResolvedValue({ handoff: record({ state: 'cancelled', reason, updatedAt: 1 }) });
  await press('Clear & start');
  // The card is gone with the cancelled state, so the record's own reason has to arrive as a
  // toast.
  await waitFor(() => expect(pushAppToast).toHaveBeenCalledWith({ tone: 'error', message: reason }));
});

test.each([
  [{ state: 'starting' }, 'Still starting — it will finish in the background.'],
  [{ successorId: null }, "The new session was started, but the box didn't name it."],
  [{}, "The new session's window isn't listed yet — find it in the sidebar."],
])('a start that ends as %o says so', async (fields, message) => {
  // Set before the start, so that its timeout and pauses run on the fake clock.
  vi.useFakeTimers();
  useStore.setState({ refresh: async () => {} });
  const { listeners } = installFake({ handoffStart: async () => ({ handoff: committed(fields) }) });
  const failure = startHandoff(record(), 'new-session', 'send').catch((error: Error) => error.message);
  // Exactly the commit timeout, which the first case needs in full; the last case needs only its
  // three pauses of 400 ms.
  await vi.advanceTimersByTimeAsync(30_000);
  // No listener may remain, whichever way the start has ended.
  expect([await failure, listeners()]).toEqual([message, 0]);
});

test('a mode that the box does not take goes back', async () => {
  show(old, { mode: 'auto' }, { handoffSetMode: refuse('disk full') });
  fireEvent.click(await screen.findByTitle(/^Handoff: auto/));
  // Looked up without waiting: the new mode shows at once, before the box has refused it.
  expect(screen.getByTitle(/^Handoff: suggest/)).toBeDefined();
  await screen.findByText("Couldn't save handoff mode: disk full");
  expect(screen.getByTitle(/^Handoff: auto/)).toBeDefined();
});
