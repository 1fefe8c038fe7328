/** The installed Chromium that shows our windows: one process for one profile, driven over a pipe. */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { DevTools, type Session } from './pipe.ts';
import { writePreferences } from './preferences.ts';
import { keepAtItsAddress } from './requests.ts';

export interface BrowserOptions {
  program: string;
  /** Belongs to us alone. */
  profile: string;
  /** By which a desktop tells our windows from the user's browser. */
  windowClass: string;
  env: NodeJS.ProcessEnv;
}

export interface Size {
  width: number;
  height: number;
}

/** A window that waits until it is told to go on. */
export interface Target {
  id: string;
  session: Session;
  /** Settles when the window has closed. */
  gone: Promise<void>;
}

const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-breakpad',
  '--disable-search-engine-choice-screen',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--use-mock-keychain',
];
/**
 * While it is driven from outside, the engine wants to know every function's lines as soon as anything is
 * thrown, and would read the page's whole script a second time for it.
 */
const QUICK = ['--js-flags=--no-enable-lazy-source-positions'];
/** Speech plays without a click, and a chat that runs behind other windows runs as fast as in front. */
const AWAKE = [
  '--autoplay-policy=no-user-gesture-required',
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
];

/** What the page stores is on the disk a second later. Else it may take a minute, and a shutdown waits for nobody. */
const LASTING = ['--enable-aggressive-domstorage-flushing'];

/** A widget takes no keys before somebody has clicked on it. */
const POLITE = ['--enable-features=BlockingFocusWithoutUserActivation'];

const HOLD_NEW_TARGETS = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };

/** How long an older browser on the same profile may take to end. */
const RETRY_MS = 100;
const RETRIES = 100;
const CLOSE_MS = 5000;
/** What the browser says when it cannot start fits into its last lines. */
const LAST_WORDS = 600;

export class Browser {
  private running: { devTools: DevTools; ended: Promise<unknown>; kill(): void } | undefined;
  private expected: { blank: string; resolve(target: Target): void }[] = [];
  private readonly leaving = new Map<string, () => void>();
  private readonly headless: boolean;

  constructor(
    private readonly options: BrowserOptions,
    /** A page opened a window by itself. That window is closed before it loads anything. */
    private readonly uninvited: (openerId: string | undefined) => void,
  ) {
    this.headless = options.env.BRELO_HEADLESS === '1';
  }

  get commands(): Session {
    if (!this.running) throw new Error('The browser is not running');
    return this.running.devTools.browser;
  }

  /** Opens a window on a blank page, an address with "data:". The first one starts the browser. */
  async open(blank: string, size: Size): Promise<Target> {
    const target = new Promise<Target>(resolve => this.expected.push({ blank, resolve }));
    if (!this.running) return this.launch(blank, size, target);
    if (this.headless) await this.commands.send('Target.createTarget', { url: blank, newWindow: true });
    // The second process hands over to the first and leaves.
    else spawn(this.options.program, this.flags(blank), { env: this.options.env, stdio: 'ignore' });
    return target;
  }

  async close(): Promise<void> {
    if (!this.running) return;
    const { devTools, ended, kill } = this.running;
    devTools.browser.tell('Browser.close');
    const timer = setTimeout(kill, CLOSE_MS);
    await ended;
    clearTimeout(timer);
  }

  private flags(blank: string): string[] {
    const { profile, windowClass, env } = this.options;
    return [
      `--user-data-dir=${profile}`,
      // Otherwise it lies in a folder of its own, which stays when this one is deleted.
      `--disk-cache-dir=${join(profile, 'cache')}`,
      `--class=${windowClass}`,
      // On Wayland the browser would ignore the class.
      ...(process.platform === 'linux' && env.DISPLAY && !this.headless ? ['--ozone-platform=x11'] : []),
      // Cuts its menus down to editing, and locks the developer tools.
      ...(env.BRELO_PAGE_SERVER ? [] : ['--force-app-mode']),
      ...QUIET,
      ...AWAKE,
      ...QUICK,
      ...POLITE,
      ...LASTING,
      // Chromium refuses to run as root with its sandbox; the second flag hides the warning about it.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      ...(this.headless ? ['--headless=new'] : []),
      ...(env.BRELO_BROWSER_FLAGS?.split(' ').filter(Boolean) ?? []),
      `--app=${blank}`,
    ];
  }

  private async launch(blank: string, size: Size, target: Promise<Target>): Promise<Target> {
    for (let tries = 0; tries < RETRIES; tries += 1) {
      const code = await Promise.race([target, this.startProcess(blank, size)]);
      if (typeof code === 'object') return code;
      // An older browser on this profile took the call while it was closing.
      await sleep(RETRY_MS);
    }
    throw new Error('The browser that showed this window before does not end');
  }

  /** Settles only when the process has ended, and fails when it ended in failure. */
  private async startProcess(blank: string, { width, height }: Size): Promise<void> {
    const flags = ['--remote-debugging-pipe', ...this.flags(blank)];
    const isNew = !existsSync(this.options.profile);
    writePreferences(this.options.profile);
    // Afterwards the browser knows where the user has put the window, which this would overrule.
    if (isNew || this.headless) flags.unshift(`--window-size=${width},${height}`);
    const child = spawn(this.options.program, flags, {
      env: this.options.env,
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    });
    let lastWords = '';
    child.stderr?.on('data', (text: Buffer) => {
      lastWords = (lastWords + text).slice(-LAST_WORDS);
    });
    const ended = new Promise<number | null>((resolve, reject) => {
      child.on('error', reject);
      child.on('exit', resolve);
    });
    const devTools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable);
    this.running = { devTools, ended: ended.catch(() => {}), kill: () => child.kill('SIGKILL') };
    devTools.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) =>
      this.attached(devTools, sessionId, targetInfo),
    );
    devTools.browser.on('Target.detachedFromTarget', ({ sessionId }) => this.detached(devTools, sessionId));
    devTools.browser.tell('Target.setAutoAttach', {
      ...HOLD_NEW_TARGETS,
      filter: [{ type: 'page' }],
    });
    try {
      const code = await ended;
      if (code !== 0) throw new Error(`The browser ended with code ${code}: ${lastWords}`);
    } finally {
      this.running = undefined;
      for (const leave of this.leaving.values()) leave();
      this.leaving.clear();
    }
  }

  /** Runs scripts in every frame below a page, those in other processes too: in a named world, or its content's. */
  async enterFrames(session: Session, scripts: { source: string; worldName?: string }[]): Promise<void> {
    const devTools = this.running?.devTools;
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const frame = devTools?.session(sessionId);
      if (!frame) return;
      // A frame that is held answers nothing, but it takes its orders in turn.
      void this.enterFrames(frame, scripts);
      keepAtItsAddress(frame);
      frame.tell('Runtime.runIfWaitingForDebugger');
    });
    session.on('Target.detachedFromTarget', ({ sessionId }) => devTools?.forget(sessionId));
    await Promise.all([
      session.tell('Page.enable'),
      ...scripts.map(script =>
        session.tell('Page.addScriptToEvaluateOnNewDocument', { ...script, runImmediately: true }),
      ),
      session.tell('Target.setAutoAttach', { ...HOLD_NEW_TARGETS, filter: [{ type: 'iframe' }] }),
    ]);
  }

  private attached(
    devTools: DevTools,
    sessionId: string,
    info: { targetId: string; url: string; openerId?: string },
  ): void {
    const session = devTools.session(sessionId);
    const expected = this.expected.find(({ blank }) => blank === info.url);
    if (this.options.env.BRELO_PAGE_SERVER && info.url.startsWith('devtools:')) {
      session.tell('Runtime.runIfWaitingForDebugger');
      return;
    }
    if (!expected) {
      devTools.browser.tell('Target.closeTarget', { targetId: info.targetId });
      // An opener hangs as long as the window that it opened is held.
      session.tell('Runtime.runIfWaitingForDebugger');
      this.uninvited(info.openerId);
      return;
    }
    this.expected = this.expected.filter(other => other !== expected);
    const gone = new Promise<void>(resolve => this.leaving.set(sessionId, resolve));
    expected.resolve({ id: info.targetId, session, gone });
  }

  private detached(devTools: DevTools, sessionId: string): void {
    devTools.forget(sessionId);
    this.leaving.get(sessionId)?.();
    this.leaving.delete(sessionId);
  }
}
