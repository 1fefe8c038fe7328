/** One window with our page in it, and the host's end of that page's bridge. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { WindowBounds } from '../../shared/config.ts';
import type { ShellWindow, Stop, WindowOptions } from '../api.ts';
import { Listeners } from '../listeners.ts';
import type { Browser, Target } from './browser.ts';
import type { FromPage, IsolatedWorld, ToPage } from './page-scripts/wire.ts';
import { Requests, type Site } from './requests.ts';

/** What all windows share. */
export interface House extends Site {
  readonly scripts: { main: string; isolated: string; frame: string; frameMain: string };
  answer(channel: string, from: ShellWindow, args: unknown[]): unknown;
  userChanged(user: { idle: boolean; locked: boolean }): void;
  readonly watchesUser: boolean;
}

type Question = Extract<FromPage, { kind: 'ask' }>;

/** The isolated world's name. */
const WORLD = 'brelo';

/** Granted to the page's origin alone. A browser that doesn't know a name has no such barrier. */
const PERMISSIONS = [
  'loopback-network',
  'local-network',
  'local-network-access',
  'notifications',
  'microphone',
  'clipboard-read',
  'clipboard-write',
  'idle-detection',
];

/** The browser keeps every logged object for a console that nobody opens, until it is told not to. */
const LOGS_KEPT = 500;
const MOVE_POLL_MS = 250;
const CRASH_PAUSE_MS = 1000;

/** A window's place, as the browser says it. */
interface Frame {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: 'normal' | 'minimized' | 'fullscreen';
}

const toFrame = ({ x, y, width, height }: WindowBounds): Frame => ({ left: x, top: y, width, height });

export class ChromiumWindow implements ShellWindow {
  loading = true;
  closed = false;
  readonly frameId: string;
  /** Where the page is: the one address that it may load again. */
  address: string;
  readonly requests: Requests;
  /** The page's isolated world. */
  private world: number | undefined;
  private logs = 0;
  private windowWanted = '';
  private readonly loadedListeners = new Listeners();
  private readonly movedListeners = new Listeners<WindowBounds>();
  private readonly closedListeners = new Listeners();

  constructor(
    private readonly browser: Browser,
    private readonly target: Target,
    private readonly options: WindowOptions,
    private readonly house: House,
  ) {
    this.frameId = target.id;
    this.address = new URL(options.page, house.origin).href;
    this.requests = new Requests(target.session, house, this);
    target.gone.then(() => {
      this.closed = true;
      this.world = undefined;
      this.closedListeners.tell();
    });
  }

  /** To close a window at once is no failure of its start. */
  async begin(): Promise<void> {
    await Promise.race([this.showPage(), this.target.gone]);
  }

  /** Puts the page into the window's blank one. */
  private async showPage(): Promise<void> {
    const { session } = this.target;
    const { origin, scripts } = this.house;
    this.listen();
    const script = { source: scripts.main };
    const isolated = { source: scripts.isolated, worldName: WORLD };
    await Promise.all([
      ...PERMISSIONS.map(name =>
        this.browser.commands.tell('Browser.setPermission', {
          permission: { name },
          setting: 'granted',
          origin,
        }),
      ),
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: 'breloSend', executionContextName: WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', isolated),
      session.send('Page.addScriptToEvaluateOnNewDocument', script),
      this.browser.enterFrames(session, [
        { source: scripts.frame, worldName: `${WORLD}-frame` },
        { source: scripts.frameMain },
      ]),
      this.requests.apply(),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
    // Sent with the others it would save 30 ms, but under load it has left windows blank.
    await session.send('Page.navigate', { url: this.address });
  }

  private listen(): void {
    const { session } = this.target;
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { name, origin, auxData } = context;
      const ours = name === WORLD && origin === this.house.origin;
      if (ours && (auxData as { frameId?: string }).frameId === this.frameId) this.enter(context.id);
    });
    session.on('Runtime.executionContextsCleared', () => {
      this.world = undefined;
      this.loading = true;
    });
    session.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
      if (executionContextId === this.world) this.hear(payload);
    });
    session.on('Runtime.consoleAPICalled', () => {
      this.logs += 1;
      if (this.logs % LOGS_KEPT !== 0) return;
      session.tell('Runtime.discardConsoleEntries');
      session.tell('Runtime.releaseObjectGroup', { objectGroup: 'console' });
    });
    session.on('Page.loadEventFired', () => {
      if (this.world === undefined) return;
      this.loading = false;
      this.loadedListeners.tell();
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.frameId) this.address = url;
    });
    session.on('Page.windowOpen', ({ url }) => {
      this.windowWanted = url;
    });
    session.on('Inspector.targetCrashed', async () => {
      // A page that crashes at once again must not keep the machine busy.
      await sleep(CRASH_PAUSE_MS);
      session.tell('Page.reload');
    });
  }

  /** The page's own world is there, before any script of the page has run. */
  private enter(world: number): void {
    this.world = world;
    // Nothing leads back to the blank page.
    this.target.session.tell('Page.resetNavigationHistory');
    if (this.house.watchesUser) this.watchUser();
    this.inPage('listen').catch(() => {});
  }

  private hear(text: string): void {
    // The window may close before it has what it asked for.
    this.obey(JSON.parse(text)).catch(() => {});
  }

  private async obey(message: FromPage): Promise<void> {
    switch (message.kind) {
      case 'ask':
        return this.answer(message);
      case 'user':
        return this.house.userChanged(message);
      case 'file':
        return this.say({ kind: 'path', id: message.id, path: await this.pathOf('takeFile', message.id) });
      case 'resized':
        return this.keepMinimum();
      case 'full-screen-key':
        return this.toggleFullScreen();
    }
  }

  private async answer({ id, channel, args }: Question): Promise<void> {
    const { world } = this;
    // A page that has been loaded again numbers its own questions from the start.
    const reply = (message: ToPage) => {
      if (this.world === world) this.say(message);
    };
    try {
      const value = await this.house.answer(channel, this, args);
      // What the host has just allowed must hold when the page reads this.
      await this.requests.settled;
      if (value instanceof Uint8Array) reply({ kind: 'bytes', id, address: this.requests.offer(value) });
      else reply({ kind: 'answer', id, value });
    } catch (error) {
      reply({ kind: 'failure', id, message: error instanceof Error ? error.message : String(error) });
    }
  }

  private say(message: ToPage): void {
    this.inPage('receive', JSON.stringify(message)).catch(() => {});
  }

  send(channel: string, payload: unknown): void {
    this.say({ kind: 'notice', channel, payload });
  }

  /** Calls what the isolated world offers. */
  async inPage<K extends keyof IsolatedWorld>(
    name: K,
    ...args: Parameters<IsolatedWorld[K]>
  ): Promise<Awaited<ReturnType<IsolatedWorld[K]>>> {
    const { result } = await this.callWorld(name, args, true);
    return result.value;
  }

  private async callWorld(name: string, args: unknown[], returnByValue: boolean) {
    if (this.world === undefined) throw new Error('The window has no page');
    const called = await this.target.session.send('Runtime.callFunctionOn', {
      executionContextId: this.world,
      functionDeclaration: '(name, ...args) => breloWorld[name](...args)',
      arguments: [name, ...args].map(value => ({ value })),
      awaitPromise: true,
      returnByValue,
      // Choosing a file and reading the clipboard are the user's doing.
      userGesture: true,
    });
    if (called.exceptionDetails) throw new Error(called.exceptionDetails.exception?.description ?? name);
    return called;
  }

  /** The path of the file that an operation gives; "" when there is none. */
  private async pathOf(name: 'takeFile' | 'chooseFile', ...args: unknown[]): Promise<string> {
    const { objectId } = (await this.callWorld(name, args, false)).result;
    if (!objectId) return '';
    const { session } = this.target;
    const { path } = await session.send('DOM.getFileInfo', { objectId }).catch(() => ({ path: '' }));
    session.tell('Runtime.releaseObject', { objectId });
    return path;
  }

  async chooseFile(): Promise<string | null> {
    return (await this.pathOf('chooseFile')) || null;
  }

  /** The clipboard is only for a page that has the focus. */
  async withFocus<Result>(work: (window: this) => Promise<Result>): Promise<Result> {
    const { session } = this.target;
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    try {
      return await work(this);
    } finally {
      session.tell('Emulation.setFocusEmulationEnabled', { enabled: false });
    }
  }

  watchUser(): void {
    this.inPage('watchUser').catch(() => {});
  }

  /** The address of the window that the page has just asked for. */
  takeWantedWindow(): string {
    const wanted = this.windowWanted;
    this.windowWanted = '';
    return wanted;
  }

  async focus(): Promise<void> {
    const { windowId, bounds } = await this.frame();
    if (bounds.windowState === 'minimized') await this.setFrame(windowId, { windowState: 'normal' });
    await this.target.session.send('Page.bringToFront');
  }

  async hide(): Promise<void> {
    await this.setFrame((await this.frame()).windowId, { windowState: 'minimized' });
  }

  async close(): Promise<void> {
    if (this.closed) return;
    this.browser.commands.tell('Target.closeTarget', { targetId: this.target.id });
    await this.target.gone;
  }

  async bounds(): Promise<WindowBounds> {
    const { left = 0, top = 0, width = 0, height = 0 } = (await this.frame()).bounds;
    return { x: left, y: top, width, height };
  }

  /** Puts the window where its options want it. */
  async place(): Promise<void> {
    const { width, height, bounds } = this.options;
    const { windowId } = await this.frame();
    await this.setFrame(windowId, bounds ? toFrame(bounds) : { width, height });
  }

  private frame() {
    return this.browser.commands.send('Browser.getWindowForTarget', { targetId: this.target.id });
  }

  private setFrame(windowId: number, bounds: Frame) {
    return this.browser.commands.send('Browser.setWindowBounds', { windowId, bounds });
  }

  private async toggleFullScreen(): Promise<void> {
    const { windowId, bounds } = await this.frame();
    await this.setFrame(windowId, {
      windowState: bounds.windowState === 'fullscreen' ? 'normal' : 'fullscreen',
    });
  }

  private async keepMinimum(): Promise<void> {
    const { minWidth = 0, minHeight = 0 } = this.options;
    const { windowId, bounds } = await this.frame();
    const { width = minWidth, height = minHeight, windowState } = bounds;
    if (windowState !== 'normal' || (width >= minWidth && height >= minHeight)) return;
    await this.setFrame(windowId, { width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
  }

  async setTitleBarColors(color: string): Promise<void> {
    await this.inPage('setThemeColor', color);
  }

  onLoaded(callback: () => void): Stop {
    return this.loadedListeners.add(callback);
  }

  /** Nothing tells of a move, so the window is asked for as long as somebody wants to know. */
  onMoved(callback: (bounds: WindowBounds) => void): Stop {
    const stop = this.movedListeners.add(callback);
    if (this.movedListeners.size === 1) void this.watchMoves();
    return stop;
  }

  private async watchMoves(): Promise<void> {
    let last = '';
    while (!this.closed && this.movedListeners.size > 0) {
      const bounds = await this.bounds().catch(() => null);
      const now = JSON.stringify(bounds);
      if (bounds && last !== '' && now !== last) this.movedListeners.tell(bounds);
      if (bounds) last = now;
      await sleep(MOVE_POLL_MS, undefined, { ref: false });
    }
  }

  onClosed(callback: () => void): Stop {
    return this.closedListeners.add(callback);
  }
}
