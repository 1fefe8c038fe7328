/** A desktop without a screen, for tests: windows are records, and the tests play the user and the page. */

import type {
  DesktopShell,
  PowerEvent,
  ShellWindow,
  Stop,
  UpdateEvent,
  Updater,
  WindowOptions,
} from '../../src/desktop/api.ts';
import { Listeners } from '../../src/desktop/listeners.ts';
import type { WindowBounds } from '../../src/shared/config.ts';

/**
 * The shell's side calls the methods of `ShellWindow`, which leave their traces in the public
 * fields. The test's side calls `finishLoading` and `move`, which pass the news to whoever
 * registered.
 */
export class MemoryWindow implements ShellWindow {
  loading = true;
  closed = false;
  /**
   * Counts the calls, so a test can tell a second focus from the first.
   */
  focused = 0;
  hidden = false;
  readonly sent: { channel: string; payload: unknown }[] = [];
  /**
   * Stays null until colours are first set.
   */
  titleBar: { color: string; symbolColor: string } | null = null;
  private readonly loadedListeners = new Listeners();
  private readonly movedListeners = new Listeners<WindowBounds>();
  private readonly closedListeners = new Listeners();

  constructor(readonly options: WindowOptions) {}

  send(channel: string, payload: unknown): void {
    this.sent.push({ channel, payload });
  }
  async focus(): Promise<void> {
    this.hidden = false;
    this.focused += 1;
  }
  async hide(): Promise<void> {
    this.hidden = true;
  }
  async close(): Promise<void> {
    // A second close does nothing, so the listeners hear of one closing once.
    if (this.closed) return;
    // Must be set before the listeners are told: the shell's own listener counts the windows still
    // open and would otherwise include this one.
    this.closed = true;
    this.closedListeners.tell();
  }
  async bounds(): Promise<WindowBounds> {
    // Answers from the options given at opening. Without bounds there, a window of 800 by 600 is
    // reported at 0, 0 with that size.
    return this.options.bounds ?? { x: 0, y: 0, width: this.options.width, height: this.options.height };
  }
  async setTitleBarColors(color: string, symbolColor: string): Promise<void> {
    this.titleBar = { color, symbolColor };
  }
  onLoaded(callback: () => void): Stop {
    return this.loadedListeners.add(callback);
  }
  onMoved(callback: (bounds: WindowBounds) => void): Stop {
    return this.movedListeners.add(callback);
  }
  onClosed(callback: () => void): Stop {
    return this.closedListeners.add(callback);
  }

  /** The page has finished loading. */
  finishLoading(): void {
    this.loading = false;
    this.loadedListeners.tell();
  }
  move(bounds: WindowBounds): void {
    // Tells the listeners and stores nothing, so `bounds` keeps its earlier answer after a move.
    this.movedListeners.tell(bounds);
  }
  /** What the page was told on one channel. */
  noticesOn(channel: string): unknown[] {
    return this.sent.filter(notice => notice.channel === channel).map(notice => notice.payload);
  }
}

/**
 * Calls that would reach the desktop are noted in public fields or answered from them. The methods
 * below `updater` play the other side, setting off what the program has registered for.
 */
export class MemoryShell implements DesktopShell {
  app = { userDataDir: '', appName: '', appId: '' };
  packaged = false;
  version = '0.0.0-test';
  platform = 'linux';
  paths: DesktopShell['paths'];
  /** Set to false to play a second instance. */
  first = true;
  schemes: string[] = [];
  server: string | null = null;
  opened: string[] = [];
  revealed: string[] = [];
  /**
   * The file dialog's answer; null stands for no file chosen.
   */
  chosenFile: string | null = null;
  quits = 0;
  idle = 0;
  /**
   * Closed windows stay in here, and `windows` filters them out on each call.
   */
  private readonly opens: MemoryWindow[] = [];
  /**
   * Holds one answer per channel, so handling a channel again replaces the earlier answer.
   */
  private readonly answers = new Map<string, (from: ShellWindow, ...args: unknown[]) => unknown>();
  private readonly argsListeners = new Listeners<string[]>();
  private readonly urlListeners = new Listeners<string>();
  private readonly activateListeners = new Listeners();
  private readonly allClosedListeners = new Listeners();
  private readonly powerListeners = new Listeners<PowerEvent>();
  private readonly updateListeners = new Listeners<UpdateEvent>();

  constructor(folder: string) {
    // The paths are just strings built from the folder; nothing is created on disk here.
    this.paths = { userData: folder, home: folder, downloads: `${folder}/Downloads` };
  }

  configure(app: { userDataDir: string; appName: string; appId: string }): void {
    this.app = app;
  }
  async singleInstance(onArgs: (argv: string[]) => void): Promise<boolean> {
    // Registered even when `first` is false, so `startAgain` reaches this callback in either case.
    this.argsListeners.add(onArgs);
    return this.first;
  }
  async registerUrlScheme(scheme: string): Promise<void> {
    this.schemes.push(scheme);
  }
  onOpenUrl(callback: (url: string) => void): Stop {
    return this.urlListeners.add(callback);
  }
  async start(): Promise<void> {}
  async quit(): Promise<void> {
    // Just counted: the windows stay open and no listener is told.
    this.quits += 1;
  }
  onActivate(callback: () => void): Stop {
    return this.activateListeners.add(callback);
  }
  onAllClosed(callback: () => void): Stop {
    return this.allClosedListeners.add(callback);
  }
  async openWindow(options: WindowOptions): Promise<MemoryWindow> {
    const window = new MemoryWindow(options);
    this.opens.push(window);
    // With two windows open, closing the first leaves one and tells nobody; closing the second
    // leaves none and tells the listeners.
    window.onClosed(() => {
      if (this.windows().length === 0) this.allClosedListeners.tell();
    });
    return window;
  }
  windows(): MemoryWindow[] {
    return this.opens.filter(window => !window.closed);
  }
  handle(channel: string, answer: (from: ShellWindow, ...args: unknown[]) => unknown): void {
    this.answers.set(channel, answer);
  }
  allowServer(url: string | null): void {
    this.server = url;
  }
  async openExternal(url: string): Promise<void> {
    this.opened.push(url);
  }
  async revealInFolder(path: string): Promise<void> {
    this.revealed.push(path);
  }
  async openFileDialog(_startFolder: string): Promise<string | null> {
    return this.chosenFile;
  }

  clipboardText = '';
  clipboardImage: Uint8Array | null = null;
  clipboardMark = '';
  readonly clipboard = {
    writeText: async (text: string) => {
      // Changes the text alone. The image and the mark stay as the test set them, so a test that
      // wants a new fingerprint after a write must set it itself.
      this.clipboardText = text;
    },
    readText: async () => this.clipboardText,
    readImage: async () => this.clipboardImage,
    fingerprint: async () => this.clipboardMark,
  };
  readonly power = {
    idleSeconds: async () => this.idle,
    on: (callback: (event: PowerEvent) => void) => this.powerListeners.add(callback),
  };
  readonly secrets = {
    // `as const` keeps the type at the literal 'none' instead of widening it to string.
    ready: async () => 'none' as const,
    seal: (text: string) => `sealed:${Buffer.from(text).toString('base64')}`,
    open: (sealed: string) => Buffer.from(sealed.replace(/^sealed:/, ''), 'base64').toString(),
  };
  /**
   * Not readonly, so a test can put in its own. `tellUpdate` reaches callbacks registered through
   * this `on`; a replacement needs to keep it for that to work.
   */
  updater: Updater = {
    check: async () => null,
    download: async () => {},
    quitAndInstall: () => {},
    on: callback => this.updateListeners.add(callback),
  };

  /** The page asks on a channel. */
  async ask(channel: string, ...args: unknown[]): Promise<unknown> {
    const answer = this.answers.get(channel);
    // As the method is async, an unhandled channel shows up as a rejected promise.
    if (!answer) throw new Error(`No answer for ${channel}`);
    // The sender is the window opened earliest among those still open. With none open, a blank one
    // is made up for the call; it isn't added to `opens`, so `windows` stays empty.
    const from =
      this.windows()[0] ?? new MemoryWindow({ page: '', title: '', background: '', width: 0, height: 0 });
    return answer(from, ...args);
  }
  /** A second instance was started with these arguments. */
  startAgain(argv: string[]): void {
    this.argsListeners.tell(argv);
  }
  openUrl(url: string): void {
    this.urlListeners.tell(url);
  }
  activate(): void {
    this.activateListeners.tell();
  }
  tellPower(event: PowerEvent): void {
    this.powerListeners.tell(event);
  }
  tellUpdate(event: UpdateEvent): void {
    this.updateListeners.tell(event);
  }
}
