/**
 * Clients for tests: each in a home of its own and under a headless browser, so that they meet
 * neither each other nor the user's own client.
 */
import { spawn } from 'node:child_process';
import { on, once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { vi } from 'vitest';
import { WebSocket } from 'ws';

export const dist = join(import.meta.dirname, '..', '..', 'dist');

export interface Home {
  folder: string;
  env: NodeJS.ProcessEnv;
  /** The addresses that went to the user's own browser. */
  opened(): string[];
  remove(): void;
}

export function createHome(): Home {
  const folder = mkdtempSync(join(tmpdir(), 'brelo-test-'));
  const opened = join(folder, 'opened');
  const programs = join(folder, 'programs');
  mkdirSync(programs);
  writeFileSync(opened, '');
  for (const [name, script] of [
    ['xdg-open', `echo "$1" >> '${opened}'`],
    ['xdg-mime', 'exit 0'],
  ]) {
    writeFileSync(join(programs, name!), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  const env = {
    ...process.env,
    HOME: folder,
    XDG_CONFIG_HOME: folder,
    XDG_DATA_HOME: join(folder, 'share'),
    XDG_RUNTIME_DIR: folder,
    DBUS_SESSION_BUS_ADDRESS: '',
    PATH: `${programs}${delimiter}${process.env.PATH}`,
    BRELO_HEADLESS: '1',
    BRELO_BROWSER_FLAGS: '--remote-debugging-port=0',
  };
  return {
    folder,
    env,
    opened: () => readFileSync(opened, 'utf8').split('\n').filter(Boolean),
    // The browser's last processes may still be writing.
    remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }),
  };
}

/** What the client of this home keeps of its pairing. */
export const configFile = ({ folder }: Home) => join(folder, 'brelo-dev', 'config.json');

/** Where the browser of this home listens, once it does. */
const browserAddress = ({ folder }: Home): Promise<URL> =>
  vi.waitFor(
    () => {
      for (const name of readdirSync(folder)) {
        try {
          const note = join(folder, name, 'browser', 'DevToolsActivePort');
          const [port, path] = readFileSync(note, 'utf8').split('\n');
          if (!path) continue;
          // It would outlive its browser and mislead whoever looks for the next one.
          rmSync(note);
          return new URL(path, `ws://127.0.0.1:${port}`);
        } catch {}
      }
      throw new Error('No browser is running');
    },
    { timeout: 40_000, interval: 20 },
  );

const SHOWS_PAGE = "location.origin === 'http://localhost:1' && document.readyState === 'complete'";

/** Settles when a window shows the page. In the middle of its load a question may get lost, so it is asked again. */
async function pageShown(debuggerUrl: string, signal: AbortSignal): Promise<void> {
  const line = new WebSocket(debuggerUrl);
  await once(line, 'open', { signal });
  const question = JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression: SHOWS_PAGE } });
  const asking = setInterval(() => line.send(question), 50);
  try {
    for await (const [answer] of on(line, 'message', { signal })) {
      if (JSON.parse(String(answer)).result?.result.value) return;
    }
  } finally {
    clearInterval(asking);
    line.close();
  }
}

/** Gives the page that a home's client shows, for Playwright to drive. */
export async function attach(home: Home): Promise<Page> {
  const address = await browserAddress(home);
  const windows = await vi.waitFor(async () => {
    const reply = await fetch(`http://${address.host}/json/list`);
    const targets: { type: string; webSocketDebuggerUrl: string }[] = await reply.json();
    const pages = targets.filter(({ type }) => type === 'page');
    if (pages.length === 0) throw new Error('No window is open');
    return pages;
  });
  // Playwright itself may hang when it attaches in the middle of a load, or never hear of its end.
  const patience = AbortSignal.timeout(80_000);
  await Promise.any(windows.map(({ webSocketDebuggerUrl }) => pageShown(webSocketDebuggerUrl, patience)));
  const browser = await chromium.connectOverCDP(address.href);
  const pages = browser.contexts()[0]!.pages();
  const page = pages.find(page => page.url().startsWith('http://localhost:1/'))!;
  page.setDefaultTimeout(40_000);
  return page;
}

export interface Client {
  pid: number;
  /** What it has printed so far. */
  output(): string;
  /** Its exit code, or the signal that ended it. */
  ended: Promise<number | string | null>;
  kill(signal?: NodeJS.Signals): void;
}

/** Starts a built program such as "host/main.js" as a process of its own. */
export function startClient(home: Home, program: string, ...args: string[]): Client {
  const child = spawn(process.execPath, [join(dist, program), ...args], { env: home.env });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream.on('data', text => (output += text));
  return {
    pid: child.pid!,
    output: () => output,
    ended: new Promise(resolve => child.on('exit', (code, signal) => resolve(code ?? signal))),
    kill: signal => void child.kill(signal),
  };
}
