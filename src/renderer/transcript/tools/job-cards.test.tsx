/*
 * Checks the cards of background jobs by the text and roles they render. Jobs go into the real
 * store, where the cards look them up, and the clock is faked so that elapsed times come out
 * exact. The call that opens a session is replaced by one whose replies the test releases by hand,
 * so the card can be looked at while a request is still under way. After each test the timers,
 * globals and store are put back.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { DelegateJob, JobView } from '../../../shared/box-services.ts';
import type { BackgroundResultPart } from '../../../shared/transcript.ts';
import { useStore } from '../../foundation/store/store.ts';
import { windowPinId } from '../../rules/place.ts';
import { BackgroundResultCard, BackgroundRunCards } from './job-cards.tsx';
import type { BackgroundCard } from './jobs.ts';

const NOW = 1_800_000_000_000;

beforeEach(() => void vi.useFakeTimers({ now: NOW }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  // `true` replaces the whole state instead of merging into it, so jobs set by one test don't
  // reach the next.
  useStore.setState(useStore.getInitialState(), true);
});

/**
 * A job five seconds old with 3 of 7 steps done. Its times hang on the faked clock, so a card
 * reads "3/7" and "5s".
 */
const view = (more: Partial<JobView> = {}): JobView => ({
  rev: { epoch: 1, n: 1 },
  asOf: NOW,
  state: 'working',
  headline: 'Copying March',
  startedAt: NOW - 5000,
  steps: { done: 3, total: 7, items: [{ text: 'January', status: 'done' }] },
  ...more,
});

const job = (more: Partial<DelegateJob> = {}): DelegateJob => ({
  id: 'j',
  status: 'running',
  childSessionID: 'c',
  ...more,
});

const card = { jobId: 'j', name: 'Backfill', createdAt: 0 };
const running: BackgroundCard = { ...card, kind: 'running', paused: false };

// textContent joins neighbours without a space: "Backfill3/75s" is the name Backfill, the chip 3/7
// and the time 5s. The uncertain and failed rows are given a view too, which shows that those
// kinds leave progress out.
test.each<[string, BackgroundCard, JobView | null]>([
  ['Running in background:Backfill3/75s·DetailsOpen sessionCopying March', running, view()],
  [
    'Running in background:Backfill3/75s·DetailsOpen sessionNeeds a decision: Revoke it?',
    running,
    view({ state: 'needs-decision', headline: 'Revoke it?' }),
  ],
  ['Paused in background:Backfill·Open session', { ...running, paused: true }, null],
  [
    'Finished in background:Backfill— the result arrives when this turn ends·Open session',
    { ...card, kind: 'settling' },
    null,
  ],
  [
    "Couldn't confirm this started — open the session to check·Open session",
    { ...card, kind: 'uncertain' },
    view(),
  ],
  [
    'Failed to start:Backfill·Open sessionNo room left',
    { ...card, kind: 'failed', error: 'No room left' },
    view(),
  ],
])('%s', (text, card, view) => {
  useStore.getState().setJobs([job({ view })]);
  const { container } = render(<BackgroundRunCards cards={[card]} />);
  expect(container.textContent).toBe(text);
});

test('a job at work shows how far it is, and its time goes on', () => {
  useStore.getState().setJobs([job({ view: view() })]);
  render(<BackgroundRunCards cards={[running]} />);
  // 3 of 7 is 42.86%, rounded to 43.
  expect(screen.getByRole('progressbar', { name: 'Plan progress' }).getAttribute('aria-valuenow')).toBe('43');
  // Moving the fake clock fires the card's tick, which has to run inside `act` for the redraw to
  // be seen: 5s and 2s make 7s.
  act(() => void vi.advanceTimersByTime(2000));
  expect(screen.getByText('7s')).toBeTruthy();
  fireEvent.click(screen.getByText('Details'));
  expect(screen.getByRole('list').textContent).toBe('done: January');
});

test('opening a job’s session is tried once at a time, and says what went wrong', async () => {
  const replies: ((reply: object) => void)[] = [];
  // Each call leaves its resolver in `replies`, so a request stays open until the test answers it.
  const delegateOpenSession = vi.fn(() => new Promise<never>(resolve => replies.push(resolve as () => void)));
  installFake({ delegateOpenSession });
  const done: string[] = [];
  useStore.setState({
    refresh: async () => void done.push('read the windows'),
    activateWindow: async place => done.push(`show ${windowPinId(place)}`),
  });
  render(<BackgroundRunCards cards={[running]} />);

  fireEvent.click(screen.getByText('Open session'));
  // The button is disabled while it says "Opening…", so this click sends no second request.
  fireEvent.click(screen.getByText('Opening…'));
  expect(delegateOpenSession).toHaveBeenCalledExactlyOnceWith({ jobId: 'j' });
  // An answer that is ok but names no window still counts as an error.
  await act(async () => replies[0]!({ ok: true }));
  expect(screen.getByRole('alert').textContent).toBe(
    "Couldn't open the session — the box gave an unexpected answer",
  );

  fireEvent.click(screen.getByText('Open session'));
  await act(async () => replies[1]!({ ok: true, tmuxSession: 'infra', windowIndex: 2 }));
  // The windows are read before the new one is shown, and the second try has cleared the first
  // one's error.
  expect(done).toEqual(['read the windows', 'show infra/2']);
  expect(screen.queryByRole('alert')).toBeNull();
});

const result = (more: Partial<BackgroundResultPart>): BackgroundResultPart => ({
  id: 'p',
  messageID: 'm',
  type: 'background-result',
  state: 'completed',
  ...more,
});

// The second part finds its job through the child session 'c'. The third names a session that no
// stored job has, so it gets no button, and its blank text draws nothing.
test.each<[string, Partial<BackgroundResultPart>]>([
  [
    'BackgroundRunbook· doneOpen session →It has four steps.',
    { jobId: 'j', name: 'Runbook', text: 'It has **four** steps.' },
  ],
  [
    'BackgroundBackground session· Needs a decisionOpen session →',
    { childSessionId: 'c', endedBlocked: true },
  ],
  [
    'Backgroundexplore subagent· failed',
    { childSessionId: 'other', agent: 'explore', state: 'failed', text: ' \n' },
  ],
])('%s', (text, part) => {
  useStore.getState().setJobs([job()]);
  const { container } = render(<BackgroundResultCard part={result(part)} />);
  expect(container.textContent).toBe(text);
});

test('a long result opens and closes', () => {
  vi.spyOn(HTMLElement.prototype, 'scrollHeight', 'get').mockReturnValue(200);
  render(<BackgroundResultCard part={result({ text: 'A long text.' })} />);
  fireEvent.click(screen.getByText('Show more'));
  fireEvent.click(screen.getByText('Show less'));
  expect(screen.getByText('Show more').getAttribute('aria-expanded')).toBe('false');
  vi.restoreAllMocks();
});
