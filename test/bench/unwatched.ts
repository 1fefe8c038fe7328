/** The paired client without Playwright, which wakes it and copies what it sends, and what its processes use. */
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import { WebSocket } from 'ws';
import { Browser } from '../../src/desktop/chromium/browser.ts';
import { findBrowser } from '../../src/desktop/chromium/find-browser.mjs';
import type { TestBox } from '../box/box.ts';
import { createHome, startClient } from '../support/desktop.ts';

export type Evaluate = (expression: string) => Promise<unknown>;

/**
 * Waits for a promise to settle and returns its value as plain data instead of a reference to an
 * object in the page.
 */
const evaluating = (expression: string) => ({ expression, awaitPromise: true, returnByValue: true });

export async function startUnwatched(box: TestBox) {
  const home = createHome();
  const client = startClient(home, 'host/main.js');
  /** Attaches for this one command. */
  const send = async (method: string, params = {}) => {
    // The port stands on the first line of this file. Until the browser has written it, reading
    // throws, and `until` tries again.
    const [port] = readFileSync(join(home.folder, 'brelo-dev/browser/DevToolsActivePort'), 'utf8').split(
      '\n',
    );
    const targets: Record<string, string>[] = await (await fetch(`http://127.0.0.1:${port}/json`)).json();
    const socket = new WebSocket(targets.find(({ type }) => type === 'page')!.webSocketDebuggerUrl!);
    await once(socket, 'open');
    socket.send(JSON.stringify({ id: 1, method, params }));
    // The socket carries a single command, so the first message on it is taken as the answer.
    const [answer] = await once(socket, 'message');
    const { result, error } = JSON.parse(String(answer));
    socket.close();
    if (error) throw new Error(error.message);
    return result;
  };
  const evaluate: Evaluate = async expression => {
    const result = await send('Runtime.evaluate', evaluating(expression));
    // Turns an error in the page into one here, which is what `until` relies on.
    if (result.exceptionDetails) throw new Error(result.result.description);
    return result.result.value;
  };
  // Tries again as long as the expression throws, for up to 40 seconds. An expression that merely
  // gives false counts as done, so conditions have to throw.
  const until = (expression: string) => vi.waitFor(() => evaluate(expression), 40_000);
  await until('void __breloPreload');
  const claim = JSON.stringify({ serverUrl: box.url, code: box.pairingCode });
  // The reload waits for a task of its own, so that this evaluation can be answered before its
  // page goes away.
  await evaluate(`__breloPreload.authClaim(${claim}).then(() => void setTimeout(() => location.reload()))`);
  // While there is no such row, reading `id` of null throws and keeps the wait going.
  await until('document.querySelector("[role=treeitem]").id');
  const stop = async () => {
    client.kill();
    await client.ended;
    // The client's files are in this home, so it goes only after the process has ended.
    home.remove();
  };
  return { pid: client.pid, send, evaluate, until, stop };
}

/** The floor: an empty window of the same browser, as a child of this process. */
export async function startEmpty() {
  const home = createHome();
  const options = { program: findBrowser() ?? '', profile: join(home.folder, 'empty'), windowClass: 'empty' };
  const browser = new Browser({ ...options, env: home.env }, () => {});
  const { session } = await browser.open('data:text/html,empty', { width: 1400, height: 900 });
  await session.send('Runtime.runIfWaitingForDebugger');
  const evaluate: Evaluate = async expression =>
    (await session.send('Runtime.evaluate', evaluating(expression))).result.value;
  const { processInfo } = await browser.commands.send('SystemInfo.getProcessInfo');
  const stop = () => browser.close().then(home.remove);
  return { pid: processInfo.find(({ type }) => type === 'browser')!.id, session, evaluate, stop };
}

/**
 * A process may end between the listing and the reading. Its file then counts as empty, and
 * `field` gives 0.
 */
function proc(path: string): string {
  try {
    return readFileSync(`/proc/${path}`, 'utf8');
  } catch {
    return '';
  }
}

const field = (path: string, name: string) =>
  Number(new RegExp(`^${name}:\\s*(\\d+)`, 'm').exec(proc(path))?.[1] ?? 0);

/**
 * The kernel gives this in kB, so `VmRSS: 204800 kB` becomes 200.
 */
export const megabytes = (pid: number): number => field(`${pid}/status`, 'VmRSS') / 1024;
export const peakMegabytes = (pid: number): number => field(`${pid}/status`, 'VmHWM') / 1024;

/** What each thread of a process and of all below it has used so far. */
export function threadsOf(root: number): Map<string, { cpuMs: number; wakeUps: number }> {
  const all = readdirSync('/proc').filter(name => /^\d+$/.test(name));
  const parents = all.map(pid => [Number(pid), field(`${pid}/status`, 'PPid')] as const);
  const family = new Set([root]);
  // A set's loop also visits members added while it runs, so one pass finds grandchildren too. If
  // 10 started 20 and 20 started 30, then 10 adds 20, and 20 adds 30.
  for (const member of family) for (const [pid, parent] of parents) if (parent === member) family.add(pid);
  return new Map(
    [...family]
      .flatMap(pid => readdirSync(`/proc/${pid}/task`).map(thread => `${pid}/task/${thread}`))
      .map(path => [
        path,
        {
          cpuMs: Number(proc(`${path}/schedstat`).split(' ')[0]) / 1e6,
          wakeUps: field(`${path}/status`, 'voluntary_ctxt_switches'),
        },
      ]),
  );
}
