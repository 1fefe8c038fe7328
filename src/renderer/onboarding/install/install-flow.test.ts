/*
 * Drives InstallFlow through a hand-made bridge whose installer events the tests send themselves.
 * `begun` subscribes, starts an install and leaves it without a handle, so the first event a test
 * sends is what names it. From there a test finishes, cancels or leaves the install, lets the fake
 * timers run out, and looks at the store and at the calls the bridge got.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BreloPreload } from '../../../shared/bridge.ts';
import type { InstallerEvent } from '../../../shared/installer.ts';
import { InstallFlow } from './install-flow.ts';

// The longest claim below waits four times 4000 ms between its attempts; with fake timers those 16
// seconds pass at once.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** An install whose start hasn't answered yet. `claims` are the kinds of the claim's answers, in turn. */
async function begun(claims: string[] = []) {
  // `start` puts the flow's own listener here, so `send` must be read after that call, as the
  // return below does.
  let send = (_event: InstallerEvent) => {};
  const bridge = {
    onInstallerEvent: (take: typeof send) => {
      send = take;
      return () => {};
    },
    installerState: async () => ({}),
    // With no answer to the start, only an event can tell the flow its handle.
    installerStart: () => new Promise(() => {}),
    installerCancel: vi.fn(async () => {}),
    authCancelClaim: vi.fn(async () => {}),
    installerMintAndClaim: vi.fn(async () => {
      const kind = claims.shift();
      return { ok: kind === 'ok', kind, message: kind };
    }),
  };
  const flow = new InstallFlow(bridge as unknown as BreloPreload);
  // The subscription comes first. By the time the host's state arrives, `install` has raised the
  // turn, so nothing is recovered over the new install.
  const leave = flow.start();
  flow.install('prod');
  await vi.runAllTimersAsync();
  return { flow, bridge, send, leave };
}

const DONE = { kind: 'done', handleId: 'h', ok: true, code: 0, signal: null } as const;

// Network and server errors are tried again, a wrong code is not. In the last row the fifth
// attempt is the limit, so its error shows and the "ok" behind it is never asked for.
test.each([
  ['network server_error ok', 3, { paired: true }],
  ['wrong_code ok', 1, { claimError: 'wrong_code' }],
  ['network network network network server_error ok', 5, { claimError: 'server_error' }],
])('a claim that is answered %s', async (answers, attempts, end) => {
  const { flow, bridge, send } = await begun(answers.split(' '));
  send(DONE);
  await vi.runAllTimersAsync();
  expect(bridge.installerMintAndClaim).toHaveBeenCalledTimes(attempts);
  expect(flow.store.getState()).toMatchObject({ claimRunning: false, ...end });
});

test('a cancel waits for the handle, and nothing of that install shows afterwards', async () => {
  const { flow, bridge, send } = await begun(['ok']);
  // No handle is known here, so this only notes the wish. The secret event brings "h", which is
  // cancelled and marked dead, and DONE is then dropped before it can start a claim.
  flow.cancel();
  send({ kind: 'secret', handleId: 'h', secretKind: 'passphrase', prompt: '' });
  send(DONE);
  await vi.runAllTimersAsync();
  expect(bridge.installerCancel.mock.calls).toEqual([[{ handleId: 'h' }]]);
  expect(flow.store.getState()).toMatchObject({ cancelled: true, prompt: null, paired: false });
});

test.each(['cancels it', 'goes elsewhere'])('a claim ends when its user %s', async how => {
  const { flow, bridge, send, leave } = await begun(['network', 'ok']);
  // The first attempt is under way when the user goes. Its "network" answer would allow another
  // after the delay, but the turn has moved on and the loop ends.
  send(DONE);
  if (how === 'cancels it') flow.cancel();
  else leave();
  await vi.runAllTimersAsync();
  expect(bridge.installerMintAndClaim).toHaveBeenCalledOnce();
  expect(bridge.authCancelClaim).toHaveBeenCalledOnce();
});

test('a flood of lines is drawn once, and the newest stay', async () => {
  const { flow, send } = await begun();
  const drawn = vi.fn();
  flow.store.subscribe(drawn);
  // Only the first line sets the timer; the others join its batch. Of 10,000 lines the last 500
  // are kept, so the first one left is 9501.
  for (let n = 1; n <= 10_000; n++) send({ kind: 'line', handleId: 'h', text: String(n) });
  await vi.runAllTimersAsync();
  expect(drawn).toHaveBeenCalledOnce();
  expect(flow.store.getState().lines[0]).toBe('9501');
});
