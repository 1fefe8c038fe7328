/*
 * Drives the real store through its actions and checks what the sidebar would tell of a session's
 * window: running, waiting, both or neither. Before each test the store goes back to its initial
 * state with one project of three windows and a clock that stands at 1000. Live frames, running
 * sets, status batches and project lists then go in, and the tests read the records under
 * `status`, mostly as short words from `told`. The last group stubs the global `api` with
 * functions that fail, hang or answer late, to pin down what the background sync may conclude from
 * them.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { projectWindow } from '../../../../test/support/projects.ts';
import type { InstalledApi } from '../../../shared/api.ts';
import type { StreamEnvelope } from '../../../shared/events.ts';
import type { Message } from '../../../shared/transcript.ts';
import type { Project } from '../../../shared/workspace.ts';
import { createSidebarFrameHandler } from './status.ts';
import { useStore } from './store.ts';

/**
 * Reads the state anew on every call, since a snapshot kept from before an action would not show
 * its result.
 */
const store = () => useStore.getState();

/** The user looks at window 0, which shows "seen". Window 2 is a bare terminal. */
const projects: Project[] = [
  {
    tmuxSession: 'app',
    defaultCwd: '/app',
    windows: [projectWindow(0, 'seen'), projectWindow(1, 'away'), projectWindow(2, null)],
  },
];

/**
 * These numbers must match the windows in `projects`. The terminal has no session, so its name
 * exists only here.
 */
const windowOf: Record<string, number> = { seen: 0, away: 1, terminal: 2 };

/** "running", the kind of wait, both, or "quiet". */
const told = (name: string): string => {
  // Looks only under `app` and at fixed window numbers, so tests that rename the project or move
  // its sessions read the records themselves. "nothing" means no record at all, while "quiet"
  // means a record with neither flag set.
  const record = store().status.app?.[windowOf[name]!];
  if (!record) return 'nothing';
  const { running, attention, attentionKind } = record;
  return (
    [running && 'running', attention && (attentionKind ?? 'attention')].filter(Boolean).join(' ') || 'quiet'
  );
};

beforeEach(() => {
  // `true` replaces the whole state instead of merging, so no record or live run leaks from one
  // test into the next. The time set here is what a change of run writes to `lastMessageAt`.
  useStore.setState({ ...useStore.getInitialState(), videoRenderNow: 1000 }, true);
  store().applyProjects(projects);
});

afterEach(() => vi.unstubAllGlobals());

// The same frames differ by window because a finished run is news only out of view. For "away",
// "run question end" makes the question stale, attention stays on as the window is elsewhere, and
// the kind falls back to "idle"; for "seen" attention goes off. "blocked" is no wait for an
// answer, so it outlives the end even in view. An end without a run before it sets no attention.
test.each([
  // session, its live frames in order, what the sidebar then tells
  ['seen', 'run end', 'quiet'],
  ['away', 'run end', 'idle'],
  ['away', 'end', 'quiet'],
  ['away', 'run end run', 'running idle'],
  ['seen', 'run question', 'running question'],
  ['seen', 'run question end', 'quiet'],
  ['away', 'run question end', 'idle'],
  ['away', 'run permission error', 'idle'],
  ['away', 'run blocked end', 'blocked'],
  ['seen', 'run blocked end', 'blocked'],
  ['away', 'question run', 'running question'],
  ['seen', 'idle', 'quiet'],
  ['away', 'idle', 'idle'],
  ['away', 'question none', 'quiet'],
  ['away', 'run garbled', 'idle'],
])('%s: %s leaves it %s', (sessionId, frames, expected) => {
  const handle = createSidebarFrameHandler(store());
  for (const frame of frames.split(' ')) {
    // A word that the table lacks is itself the kind of attention. A `running` frame without its
    // flag and a session error both have to count as the end of a run.
    const [sub, payload] =
      {
        run: ['running', { running: true }],
        end: ['running', { running: false }],
        garbled: ['running', {}],
        error: ['sessionError', {}],
        none: ['attention', {}],
      }[frame] ?? (['attention', { kind: frame }] as const);
    handle({ sub: sub as string, sessionId, payload: payload as Record<string, unknown> });
  }
  expect(told(sessionId)).toBe(expected);
});

test('looking at a window clears its wait', () => {
  store().setChatAttention('away', 'question');
  store().setActive({ project: 'app', window: 1 });
  expect(told('away')).toBe('quiet');
});

test('the running set corrects what the page believes, and dates only what changed', () => {
  store().setChatRunning('seen', true);
  store().setChatRunning('away', true);
  store().setChatRunning('elsewhere', true);
  // Moves the clock so that the dates tell who changed: "seen" runs on and keeps 1000, "away" ends
  // and gets 2000. "elsewhere" has no window, so its end shows only in `liveRunning`, where
  // "unseen" appears in its stead.
  useStore.setState({ videoRenderNow: 2000 });
  store().reconcileRunningSet(['seen', 'unseen']);
  expect(store().liveRunning).toEqual({ seen: true, unseen: true });
  expect([told('seen'), told('away')]).toEqual(['running', 'idle']);
  expect([0, 1].map(index => store().status.app?.[index]?.lastMessageAt)).toEqual([1000, 2000]);

  // Subscribes only now, so that just the repeated set counts. A set that changes nothing must not
  // wake a single subscriber.
  const calm = vi.fn();
  const stop = useStore.subscribe(calm);
  store().reconcileRunningSet(['seen', 'unseen']);
  stop();
  expect(calm).not.toHaveBeenCalled();
});

test('a run that is told of before its window shows there, and its end is news', () => {
  // With no projects the session has no owner, so the run is held in `liveRunning` alone. When the
  // window arrives its record must take over the running flag; otherwise the later end would find
  // no run to finish and leave the window quiet.
  store().applyProjects([]);
  store().reconcileRunningSet(['away']);
  store().applyProjects(projects);
  expect(told('away')).toBe('running');
  store().setChatRunning('away', false);
  expect(told('away')).toBe('idle');
});

// A window number does not identify a session. In the first case "away" moves from window 1 to 0
// and takes its question along; in the second it is gone, and "new" must not inherit the question
// from window 1.
test.each([
  // "away" waits for an answer; then the project has these sessions, in windows 0 and 1
  ['app', ['away', 'seen'], ['question', null]],
  ['app', ['seen', 'new'], [null, null]],
  ['renamed', ['seen', 'away'], [null, 'question']],
])('a status follows its session: in %s with %j, %j', (tmuxSession, sessions, kinds) => {
  store().setChatAttention('away', 'question');
  store().applyProjects([
    {
      tmuxSession,
      defaultCwd: '/app',
      windows: sessions.map((session, index) => projectWindow(index, session)),
    },
  ]);
  const records = store().status[tmuxSession];
  expect([0, 1].map(index => records?.[index]?.attentionKind ?? null)).toEqual(kinds);
});

test('a status batch tells of terminals, and leaves chats to their live frames', () => {
  // The position of an argument is the window's index, so a shorter call leaves out the last
  // windows.
  const batch = (...running: boolean[]) =>
    store().applyStatusBatch(
      running.map((isRunning, index) => ({
        session: 'app',
        windowIndex: index,
        running: isRunning,
        subagents: 0,
      })),
    );
  store().setChatRunning('away', true);
  batch(false, false, true);
  expect(['seen', 'away', 'terminal'].map(told)).toEqual(['quiet', 'running', 'running']);
  // The terminal stops out of view, which sets attention without a kind, hence the bare word.
  // "away" keeps running although the batch denies it, because its record comes from live frames.
  batch(false, false, false);
  expect(told('terminal')).toBe('attention');
  batch(false, false);
  expect(['away', 'terminal'].map(told)).toEqual(['running', 'nothing']);
});

test.each(['__proto__', 'constructor'])('a project may be called %s', name => {
  store().applyStatusBatch([{ session: name, windowIndex: 7, running: true, subagents: 0 }]);
  // Assigning under such a name could write to `Object.prototype` or to `Object` itself, and
  // window 7 would then turn up on one of them. `Object.entries` below lists own keys only, so it
  // proves that the name was stored as an ordinary project.
  expect([Reflect.get({}, 7), Reflect.get(Object, 7)]).toEqual([undefined, undefined]);
  expect(Object.entries(store().status)).toMatchObject([[name, { 7: { running: true } }]]);
});

test('a new running set clears questions and permissions, and nothing else', () => {
  store().setChatAttention('seen', 'question');
  store().setChatAttention('away', 'blocked');
  store().clearBlockingAttention();
  expect(['seen', 'away'].map(told)).toEqual(['quiet', 'blocked']);
});

describe('the background sync', () => {
  // Without `completed` the assistant's turn is still open; with a number it is over.
  const messages = (completed?: number) =>
    [
      { info: { id: 'm', role: 'assistant', time: { created: 1, completed } }, parts: [] },
    ] as unknown as Message[];

  // A question outranks a permission when both are open. Only a turn known to be over gets its
  // question rejected, by `requestId` and not by `id`; if the messages fail to load or come back
  // null, nothing is marked and nothing rejected.
  test.each([
    { turn: 'running', asks: 'question permission', told: 'question', rejected: [] },
    { turn: 'running', asks: 'permission', told: 'permission', rejected: [] },
    { turn: 'over', asks: 'question permission', told: 'nothing', rejected: ['req'] },
    { turn: 'unreadable', asks: 'question', told: 'nothing', rejected: [] },
    { turn: 'unanswered', asks: 'question', told: 'nothing', rejected: [] },
  ])('$asks of a turn that is $turn: $told', async ({ turn, asks, told: expected, rejected }) => {
    const item = { id: 'i', requestId: 'req', sessionID: 'away', questions: [], permission: 'bash' };
    const reject = vi.fn(async () => {});
    const api: InstalledApi = {
      // Some boxes answer with every session's items.
      opencodeQuestions: async () => (asks.includes('question') ? [item] : []),
      opencodePermissions: async () => (asks.includes('permission') ? [item] : []),
      opencodeMessages: async () => {
        if (turn === 'unreadable') throw new Error('timed out');
        if (turn === 'unanswered') return null as never;
        return messages(turn === 'over' ? 2 : undefined);
      },
      opencodeQuestionReject: reject,
    };
    vi.stubGlobal('api', api);
    await store().replayChatAttention();
    expect([told('seen'), told('away')]).toEqual(['nothing', expected]);
    expect(reject.mock.calls.map(([id]: unknown[]) => id)).toEqual(rejected);
  });

  // The messages never arrive here, so the mark can only appear if a session already known to run
  // is marked without waiting for them.
  test('marks who runs before it reads more, as the user may answer meanwhile', async () => {
    vi.stubGlobal('api', {
      opencodePermissions: async () => [{ id: 'i', sessionID: 'away', permission: 'bash' }],
      opencodeMessages: () => new Promise(() => {}),
    } satisfies InstalledApi);
    store().setChatRunning('away', true);
    await store().replayChatAttention();
    expect(told('away')).toBe('running permission');
  });

  test('marks nobody for what was answered elsewhere while the box was asked', async () => {
    const heard = new Set<(frame: StreamEnvelope) => void>();
    vi.stubGlobal('api', {
      onStreamEvent: listener => {
        heard.add(listener);
        return () => heard.delete(listener);
      },
      opencodePermissions: vi
        .fn(async () => [])
        .mockResolvedValueOnce([{ id: 'i', sessionID: 'away', permission: 'bash' }] as never),
      // Answers late, so the attention frame comes in while the requests are still under way. The
      // permission is handed out to the first ask alone.
      opencodeQuestions: () => new Promise(resolve => setTimeout(resolve, 5, [])),
    } satisfies InstalledApi);
    store().setChatRunning('away', true);
    const replayed = store().markWaitingSessions(['away']);
    // Runs in the same tick as the call above, so the listener has to be in place before the first
    // await. The empty set at the end shows that it was also removed.
    for (const hear of heard) hear({ sub: 'attention', sessionId: 'away', payload: { kind: null } });
    await replayed;
    expect([told('away'), heard.size]).toEqual(['running', 0]);
  });

  test('marks who waits at once on a new line, whatever went down with the old one', async () => {
    const lost = vi.fn(() => new Promise<never>(() => {}));
    vi.stubGlobal('api', { opencodeQuestions: lost, opencodePermissions: lost } satisfies InstalledApi);
    void store().replayChatAttention();
    // Two sessions with two requests apiece, none of which ever settles. They fill the four places
    // that the last test allows, yet the marking below must still get through.
    expect(lost).toHaveBeenCalledTimes(4);
    vi.stubGlobal('api', {
      opencodePermissions: async () => [{ id: 'i', sessionID: 'away', permission: 'bash' }],
    } satisfies InstalledApi);
    store().setChatRunning('away', true);
    await store().markWaitingSessions(['away']);
    expect(told('away')).toBe('running permission');
  });

  test('fills in when sessions last spoke, but not over what a live frame told', async () => {
    vi.stubGlobal('api', {
      opencodeListSessions: async (folder: string) => {
        if (folder !== '/app') throw new Error('no such folder');
        return [
          { id: 'seen', title: '', time: { updated: 7 }, cost: 0.5 },
          { id: 'away', title: '', time: { updated: 8 } },
        ];
      },
    } satisfies InstalledApi);
    store().applyProjects([
      ...projects,
      { tmuxSession: 'gone', defaultCwd: '/gone', windows: [projectWindow(0, 'lost')] },
    ]);
    // Dates "away" at 1000, which the listed time of 8 must not replace; "seen" has no date yet
    // and takes 7. The folder that throws must not keep the others from being filled in.
    store().setChatRunning('away', true);
    await store().runBackgroundSync();
    expect([0, 1].map(index => store().status.app?.[index]?.lastMessageAt)).toEqual([7, 1000]);
    expect(store()).toMatchObject({ sessionCost: { seen: 0.5 }, backgroundSyncing: false });
  });

  test('keeps four requests in flight at most, however many sessions there are and whoever asks', async () => {
    let inFlight = 0;
    let most = 0;
    const folders = Array.from({ length: 30 }, (_, index) => ({
      tmuxSession: `p${index}`,
      defaultCwd: `/p${index}`,
      windows: [projectWindow(0, `s${index}`)],
    }));
    const list = vi.fn(async () => {
      inFlight += 1;
      most = Math.max(most, inFlight);
      // Holds each request open past the current tick, so that overlapping ones are counted.
      await new Promise(resolve => setImmediate(resolve));
      inFlight -= 1;
      return [];
    });
    vi.stubGlobal('api', { opencodeListSessions: list, opencodeQuestions: list, opencodePermissions: list });
    store().applyProjects(folders);
    await Promise.all([store().markWaitingSessions(['s1', 's2', 's3']), store().runBackgroundSync()]);
    // 30 folders with three requests each make 90, and three sessions with two each add 6. Both
    // callers share one limit; with a limit apiece the peak could reach 8.
    expect([list.mock.calls.length, most]).toEqual([96, 4]);
  });
});
