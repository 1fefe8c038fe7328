/** The ways out of a sign-in that take minutes or need a box that misbehaves. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { ProviderAuthReply } from '../../../shared/accounts.ts';
import type { InstalledApi } from '../../../shared/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { CLAUDE_SIGN_IN_HOST } from '../../rules/hosts.ts';
import { AddSeat } from './add-seat.ts';
import { ConnectFlow, providersOnline } from './connect-flow.ts';
import { ResignSeat } from './resign-seat.ts';

const MINUTE = 60_000;
/**
 * The start reply that opens a Claude login; its session key is what turns up in `told` as `kill
 * login`.
 */
const LOGIN = { shape: 'claude-login', sessionKey: 'login' };
/**
 * Moves the fake clock and lets promise callbacks run. With no argument it just lets calls that
 * are already answered take effect.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const unreachable = () => Promise.reject(new Error('Failed to fetch'));

/** `told` lists what the page has asked the box to end or restart. */
function box(members: InstalledApi, auth: Record<string, Partial<ProviderAuthReply>> = {}) {
  const told: string[] = [];
  // Makes a handler that records its call and answers that it went well.
  const note = (what: string) => async () => {
    told.push(what);
    return { ok: true } as const;
  };
  // `members` is spread last, so a test's own handler replaces the default one together with its
  // recording.
  const fake = installFake({
    // Cuts a trailing number off the session key, so that `claude-install-7` is told as `kill
    // claude-install` whatever its number.
    ptyKill: key => note(`kill ${key.replace(/-\d+$/, '')}`)(),
    ptyWrite: (_, data) => note(`type ${data}`)(),
    claudeLoginCancel: note('login-cancel'),
    accountsCancelSeat: note('cancel-seat'),
    accountsResignCancel: note('resign-cancel'),
    opencodeRestart: note('restart'),
    // The CLI counts as installed unless a test says otherwise, so a connection goes straight to
    // the login.
    opencodeClaudeCliStatus: async () => ({ installed: true, path: '' }),
    accountsAddSeat: async () => ({ seatId: 'new', connect: LOGIN }),
    accountsResignSeat: async () => ({ flowId: 'flow', connect: LOGIN }),
    async opencodeProviderAuth({ action }) {
      if (action === 'oauth-cancel') told.push(action);
      // Spreading `undefined` adds nothing, so an action without an entry in `auth` is answered
      // with just its name. The entry is read anew on each call, which lets a test change it
      // midway.
      return { action, ...auth[action] };
    },
    ...members,
  });
  return { ...fake, told };
}

/**
 * Returns once the box's immediate answers have been taken in, so a test begins at the first real
 * phase. `phase` is a function because the store's state is replaced with each change.
 */
async function run<F extends ConnectFlow | AddSeat | ResignSeat>(flow: F) {
  const stop = flow.start();
  await pass();
  return { flow, stop, phase: () => flow.store.getState().phase };
}
const connect = () => run(new ConnectFlow('p'));
const addSeat = () => run(new AddSeat('claude', 'work'));
const resign = () => run(new ResignSeat({ provider: 'claude', seatId: 'home', seatLabel: 'Home' }));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const NO_CLI = { opencodeClaudeCliStatus: async () => ({ installed: false, path: null }) };
/**
 * What ending a Claude login tells the box, in this order.
 */
const LOGIN_ENDED = ['login-cancel', 'kill login'];

// Each row has a name, the flow, handlers, provider replies, the limit, words from the message and
// what the box is told. The seat rows use 15.5 minutes: the box's 900,000 ms plus the 30,000 ms
// that the client waits beyond it, which makes 930,000 ms and falls on a tick of the 2,000 ms
// poll.
test.each([
  [
    'the install',
    connect,
    NO_CLI,
    {},
    5 * MINUTE,
    "didn't install in time",
    ['kill claude-install', 'login-cancel'],
  ],
  ['the login', connect, {}, {}, 5 * MINUTE, "didn't complete in time", LOGIN_ENDED],
  [
    'the restart',
    connect,
    {},
    { 'claude-status': { progress: { state: 'pre-existing' } } },
    31_000,
    "didn't come online",
    [...LOGIN_ENDED, 'restart'],
  ],
  [
    'a new seat',
    addSeat,
    { accountsSeatStatus: async () => ({ state: 'pending' }) },
    {},
    15.5 * MINUTE,
    "That didn't work",
    ['cancel-seat', ...LOGIN_ENDED],
  ],
  [
    'a seat out of reach',
    resign,
    { accountsResignStatus: unreachable },
    {},
    15.5 * MINUTE,
    'Home was not changed',
    ['resign-cancel', ...LOGIN_ENDED],
  ],
])(
  '%s gives up at its limit, and leaves nothing behind',
  async (_, start, members, auth, limit, words, ended) => {
    // `auth` comes after `start`, so a row can add replies or replace the login.
    const { told, listeners } = box(members, { start: LOGIN, ...auth });
    const { phase, stop } = await start();
    // Pins the limit to the millisecond: one short of it there is no message yet, and the last one
    // brings the failure.
    await pass(limit - 1);
    expect(phase()).not.toHaveProperty('message');
    await pass(1);
    expect(phase()).toHaveProperty('message', expect.stringContaining(words));
    // Checked before `stop`, because giving up has to clear timers and listeners by itself.
    expect([vi.getTimerCount(), listeners()]).toEqual([0, 0]);
    stop();
    // Checked after `stop`, so a second cancel sent on leaving would show up here.
    expect(told).toEqual(ended);
  },
);

// The restart is answered after 20 s and the provider connects at 49 s, which is 29 s after that
// answer. The wait must therefore count from the answer and not from the request. In the second
// row the card closes after 1 s, with the restart still open, and the flow must carry on to `done`
// and give its notice once.
test.each([
  ['with its card open', false],
  ['after its card was closed', true],
])('a provider that needs its whole time after a slow restart comes online, %s', async (_, isClosed) => {
  const since = Date.now();
  const heard = vi.fn();
  const stopHearing = providersOnline.subscribe(heard);
  box(
    {
      // The third argument of `setTimeout` is what `resolve` is called with.
      opencodeRestart: () => new Promise(resolve => setTimeout(resolve, 20_000, { ok: true })),
      async opencodeProviderAuth({ action }) {
        const connected = Date.now() - since >= 49_000;
        return { action, ok: true, shape: 'api-key', providers: [{ id: 'p', label: 'P', connected }] };
      },
    },
    {},
  );
  const { flow, phase, stop } = await connect();
  void flow.submit('key');
  await pass(1000);
  if (isClosed) stop();
  await pass(MINUTE);
  expect([phase().kind, heard.mock.calls.length, vi.getTimerCount()]).toEqual(['done', 1, 0]);
  stopHearing();
});

test.each([
  ['saved, and a restart is put off', 'api-key', [], true],
  ['not begun, where the sign-in itself restarts the engine', 'claude-login', ['login-cancel'], false],
])(
  'while an agent works, a provider whose card is closed at the question is %s',
  async (_, shape, ended, due) => {
    // The store is shared between tests, so the flag that is read at the end is set back first.
    useStore.setState({ boxToken: 'token', opencodeRestartNeeded: false });
    const sessionsWindowStatus = async () => ({ someone: { running: true } });
    const { told } = box({ sessionsWindowStatus }, { start: { ...LOGIN, shape }, key: { ok: true } });
    const { flow, phase, stop } = await connect();
    // A key is saved before the question comes up, while a Claude login asks before it starts;
    // hence the submit in one row only.
    if (shape === 'api-key') await flow.submit('key');
    await pass();
    // While the question stands, the box has been told nothing.
    expect([phase().kind, told]).toEqual(['endsTurns', []]);
    stop();
    await pass();
    // A saved key leaves a restart due. The login has changed nothing yet, so it is cancelled and
    // no restart is owed.
    expect([told, useStore.getState().opencodeRestartNeeded]).toEqual([ended, due]);
  },
);

test('a link that comes in two pieces is told whole, and a code is typed without its blanks', async () => {
  const { emit, told } = box({}, { start: LOGIN });
  const { flow, phase } = await connect();
  const link = `https://${CLAUDE_SIGN_IN_HOST}/cai/oauth/authorize?code=true&state=abc`;
  // The cut falls inside `state=abc`: the first piece ends in `stat`, the second begins with
  // `e=abc`. The bracket, the full stop and the colour code around the link must not end up in it,
  // and the repeat must not change it.
  for (const data of [`[${link.slice(0, -5)}`, `${link.slice(-5)}].\x1b[0m`, link]) {
    emit('onPtyEvent', { sessionKey: 'login', kind: 'data', data });
  }
  expect(phase()).toHaveProperty('url', link);
  await flow.submit(' abc#1 ');
  // The blanks are gone, and the carriage return stands for the Enter key.
  expect(told).toEqual(['type abc#1\r']);
});

// The box's word outranks the exit code: with `completed`, code 1 still leads on to the restart.
test.each([
  ['waiting', 'failed'],
  ['completed', 'applying'],
])('a login whose CLI ends badly while the box says %s is %s', async (state, kind) => {
  const { emit } = box({}, { start: LOGIN, 'claude-status': { progress: { state } } });
  const { phase } = await connect();
  emit('onPtyEvent', { sessionKey: 'login', kind: 'exit', code: 1 });
  await pass(1000);
  expect(phase().kind).toBe(kind);
});

test('a device code is waited for past its countdown, and cancelled only while it is open', async () => {
  // Changed in place further down, and the next poll sees it. A pending state that carries
  // `expired` is no failure yet.
  const status = { state: 'pending', error: 'expired' };
  const { told } = box({}, { start: { shape: 'oauth-auto' }, 'oauth-status': status });
  const { flow, phase, stop } = await connect();
  await pass(20 * MINUTE);
  status.state = 'error';
  await pass(3000);
  // The box has already closed this code, so no cancel is sent; the one below belongs to the
  // retry.
  expect([phase(), told]).toEqual([{ kind: 'failed', message: 'The sign-in code expired. Try again.' }, []]);
  flow.retry();
  await pass();
  stop();
  expect(told).toEqual(['oauth-cancel']);
});

test.each([
  [addSeat, 'cancel-seat'],
  [resign, 'resign-cancel'],
])('a start that is answered after its flow has gone is cancelled on the box', async (start, cancel) => {
  // Carries both ids, so one reply serves the new seat and the old one.
  const opened = { seatId: 'new', flowId: 'flow', connect: LOGIN };
  const slowly = () => new Promise<typeof opened>(resolve => setTimeout(resolve, 500, opened));
  const { told } = box({ accountsAddSeat: slowly, accountsResignSeat: slowly });
  // Stops before the 500 ms are over, so `begin` finds its step ended and has to drop the id and
  // the login itself.
  (await start()).stop();
  await pass(500);
  expect([told, vi.getTimerCount()]).toEqual([[cancel, 'login-cancel'], 0]);
});

test.each([
  ['a login', LOGIN, false, ['login-cancel']],
  ['a device code', { shape: 'oauth-auto' }, false, ['oauth-cancel']],
  ['a device code whose provider is being connected anew', { shape: 'oauth-auto' }, true, []],
])('a connection that is left before the box has begun %s', async (_, start, anew, ended) => {
  // One promise answers both starts in the last row. A cancel from the card that was left would
  // hit the code that its successor is now waiting for, so none may be sent.
  const late = new Promise<ProviderAuthReply>(resolve =>
    setTimeout(resolve, 500, { action: 'start', ...start }),
  );
  const { told } = box({
    async opencodeProviderAuth({ action }) {
      if (action !== 'start') told.push(action);
      return late;
    },
  });
  (await connect()).stop();
  if (anew) await connect();
  await pass(500);
  expect(told).toEqual(ended);
});

test('a cancel that the box misses closes all the same, is told, and is not sent again', async () => {
  const accountsResignCancel = vi.fn(unreachable);
  box({ accountsResignCancel });
  const { flow, stop } = await resign();
  // `stop` plays the host that closes the dialog. `cancel` has taken the open id by then, so
  // leaving finds nothing to drop and the count stays at one.
  await flow.cancel(stop);
  await vi.advanceTimersByTimeAsync(0);
  expect([accountsResignCancel.mock.calls.length, vi.getTimerCount()]).toEqual([1, 0]);
  expect(useStore.getState().appToasts.at(-1)?.message).toMatch(/expire by itself\. Home was not changed/);
});

test('a key that its refusal quotes is not shown', async () => {
  box({}, { start: { shape: 'key' }, key: { ok: false, error: 'no such key: sk-secret' } });
  const { flow, phase } = await connect();
  await flow.submit('sk-secret');
  // The refusal repeats the submitted key, and the mask takes the place of just that part.
  expect(phase()).toMatchObject({ inputError: 'Save failed: no such key: ••••' });
});
