/** The desktop that the host works with: windows of an installed Chromium, and the system's services. */
import { spawn } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { externalUrlOrNull } from '../shared/outgoing-links.ts';
import { channelConfig, type Release } from '../shared/release-channels.ts';
import type { DesktopShell, ShellWindow, Stop, Updater, WindowOptions } from './api.ts';
import { Browser, type Target } from './chromium/browser.ts';
import { sendThroughWindow } from './chromium/detour.ts';
import { findBrowser, NO_BROWSER, snapOf } from './chromium/find-browser.mjs';
import { BUILT_ORIGIN, NOTIFY, type PageNotification } from './chromium/page-scripts/wire.ts';
import { BLANKS } from './chromium/preferences.ts';
import { ChromiumWindow, type House } from './chromium/window.ts';
import { Listeners } from './listeners.ts';
import { setDetour } from './net/send.ts';
import { clipboardChanges } from './os/clipboard-changes.ts';
import { type Command, hand, type Run, runner } from './os/command.ts';
import { chooseFile } from './os/dialog.ts';
import { type Folders, systemFolders } from './os/folders.ts';
import { type Instance, takeInstance } from './os/instance.ts';
import { Notifications } from './os/notifications.ts';
import { openCommand, revealCommands } from './os/open.ts';
import { Power, type UserState } from './os/power.ts';
import { registerUrlScheme } from './os/scheme.ts';
import { keyOfSystem, Secrets } from './os/secrets.ts';
import { Installation, LAUNCHER, startOf } from './release/installation.ts';
import { FeedUpdater, noUpdater } from './release/updater.ts';

export interface DesktopOptions {
  /** The built page. */
  pageFolder: string;
  /** Holds the scripts that go into every page, and the icon. In a release it lies beside the launcher. */
  scriptFolder: string;
  /**
   * Null when the program doesn't run from a release: then there is no installation and no update,
   * and desktop entries start the running script itself.
   */
  release: Release | null;
  version: string;
  env: NodeJS.ProcessEnv;
}

export const createDesktopShell = (options: DesktopOptions): DesktopShell => new ChromiumDesktop(options);

/**
 * What a channel does with a page's question. The arguments come from the page as they are, so
 * their types are unproven. A throw or a rejection reaches the page as a failure with the error's
 * message.
 */
type Answer = (from: ShellWindow, ...args: unknown[]) => unknown;

/**
 * Fills a new window until the page is there. The browser keeps a window's place by what stands before the "?", so each
 * page has its own, and shows it as the title until it has read the one in the markup:
 * the blanks push it out of sight.
 */
function blankPage({ page, title, background }: WindowOptions): string {
  // The leading word characters: "index.html" gives "index". The pattern also matches nothing at
  // all, so a page that starts with another character gives "", not undefined.
  const name = /^\w*/.exec(page)?.[0];
  const markup = `<title>${title}</title><body bgcolor="${background}" text="${background}">`;
  // For "index" the part before the "?" ends in "text/html", for a page "about.html" in
  // "text/html;about". The "?" belongs to the document's text as well, and stays invisible because
  // text and background have the same colour. Without the encoding, a "#" in the colour would cut
  // the markup off.
  return `data:${BLANKS}text/html${name === 'index' ? '' : `;${name}`},?${encodeURIComponent(markup)}`;
}

/**
 * Each window gets this object as its house and sends its page's questions back through answer().
 * The calls have an order: configure() settles the folder names that singleInstance() and start()
 * use, and start() makes the browser without which openWindow() throws.
 */
class ChromiumDesktop implements DesktopShell, House {
  readonly packaged: boolean;
  readonly version: string;
  readonly platform = process.platform;
  readonly origin: string;
  readonly folder: string | null;
  readonly scripts: House['scripts'];
  readonly updater: Updater;
  server: string | null = null;
  /**
   * Set once the callback given to Power has run, and not taken back. A window reads it whenever
   * its page's world appears, so pages that load later watch the user too.
   */
  watchesUser = false;

  private readonly env: NodeJS.ProcessEnv;
  private readonly folders: Folders;
  private readonly run: Run;
  private readonly scriptFolder: string;
  private readonly installation: Installation | null;
  /**
   * Stands in until configure() is called; paths read before that point to the folder of this
   * default name.
   */
  private app = { userDataDir: 'brelo', appName: 'Brelo', appId: 'brelo' };
  private instance: Instance | null = null;
  private browser: Browser | undefined;
  private keeper: Secrets | undefined;
  /**
   * In the order of opening. The first one serves the clipboard, the file chooser and the detour.
   * Closing a window replaces the array instead of changing it, so a loop that is running over the
   * old one is not disturbed.
   */
  private open: ChromiumWindow[] = [];
  /** The window that was ordered with the start. */
  private early: Promise<Target> | undefined;
  private readonly answers = new Map<string, Answer>();
  private readonly activateListeners = new Listeners();
  private readonly allClosedListeners = new Listeners();
  private readonly user: Power;
  private readonly clipboardCount: () => string;

  constructor({ pageFolder, scriptFolder, release, version, env }: DesktopOptions) {
    this.packaged = release !== null;
    this.scriptFolder = scriptFolder;
    this.version = version;
    this.env = env;
    this.folders = systemFolders(this.platform, env.HOME ?? homedir(), env);
    this.run = runner(env);
    // A page server given by the environment replaces the built page, and then there is no folder
    // to serve from. Only its origin counts, a path is dropped; a value that is no URL makes the
    // constructor throw.
    this.origin = env.BRELO_PAGE_SERVER ? new URL(env.BRELO_PAGE_SERVER).origin : BUILT_ORIGIN;
    this.folder = env.BRELO_PAGE_SERVER ? null : pageFolder;
    // Needs the origin, so it has to come after the line above. The files are read at once, and a
    // missing one fails the construction.
    const script = (name: string) =>
      readFileSync(join(scriptFolder, name), 'utf8').replaceAll('__BRELO_ORIGIN__', this.origin);
    this.scripts = {
      main: script('main-world.js'),
      isolated: script('isolated-world.js'),
      frame: script('frame-world.js'),
      frameMain: script('frame-main-world.js'),
    };
    this.installation = release && Installation.around(dirname(scriptFolder), this.run);
    // Reads the installation, the runner and the environment from their fields, so those must be
    // set before.
    this.updater = this.updaterOf(release);
    this.clipboardCount = clipboardChanges(this.platform);
    this.user = new Power(this.platform, () => {
      this.watchesUser = true;
      for (const window of this.open) window.watchUser();
    });
  }

  /** Only an installed release that was built with a feed's public key updates itself. */
  private updaterOf(release: Release | null): Updater {
    const { installation, run, env } = this;
    const feed = release && channelConfig(release.channel).updateFeed;
    if (!installation || !feed || !release.publicKey) return noUpdater;
    // Registers the new start first and quits afterwards. The new process is started from the exit
    // handler, where only synchronous work still happens, which spawn's start is. Being detached,
    // without shared streams and unreferenced, it outlives this one.
    const restart = () => {
      // By then the new one finds no other instance in its way.
      process.once('exit', () => {
        spawn(join(installation.current, LAUNCHER), { env, detached: true, stdio: 'ignore' }).unref();
      });
      void this.quit();
    };
    // For example "linux-x64".
    const target = `${this.platform}-${process.arch}`;
    return new FeedUpdater({
      ...release,
      publicKey: release.publicKey,
      feed,
      target,
      installation,
      run,
      restart,
    });
  }

  configure(app: { userDataDir: string; appName: string; appId: string }): void {
    this.app = app;
    const { userData } = this.paths;
    // The mode counts only for folders that are made here. One that exists keeps its own, which is
    // why it is set again below.
    mkdirSync(userData, { recursive: true, mode: 0o700 });
    // The browser keeps what the user reads in it.
    chmodSync(userData, 0o700);
    this.keeper = new Secrets(userData, mayMakeKey => keyOfSystem(app.appId, mayMakeKey));
    const bus = this.platform === 'linux' ? this.env.DBUS_SESSION_BUS_ADDRESS : undefined;
    const sender = { appName: app.appName, entry: app.userDataDir, icon: this.launcher().icon };
    const notifications = new Notifications(bus, sender);
    // The page's question stays open until the notification has ended, and its answer is how it
    // ended. The window may be gone by the time of the click, so a failure to focus it doesn't
    // spoil the answer.
    this.handle(NOTIFY, async (from, notification) => {
      const end = await notifications.show(notification as PageNotification);
      if (end === 'clicked') await from.focus().catch(() => {});
      return end;
    });
  }

  /**
   * The command and the icon that desktop entries use for this app: those of the installed release, where there is one.
   */
  private launcher(): { command: Command; icon: string } {
    const { scriptFolder, folders, app } = this;
    if (!this.packaged) {
      return { command: [process.execPath, process.argv[1] ?? ''], icon: join(scriptFolder, 'icon.svg') };
    }
    // A release that runs outside an installation looks for one in the user's data folder. If its
    // current release exists, desktop entries point there; otherwise they point to the folder that
    // this release runs from.
    const { current } = this.installation ?? new Installation(join(folders.data, app.userDataDir), this.run);
    return startOf(existsSync(current) ? current : dirname(scriptFolder));
  }

  /**
   * Worked out at each reading, so it follows the name that configure() sets.
   */
  get paths(): DesktopShell['paths'] {
    const { home, downloads, appData } = this.folders;
    return { home, downloads, userData: join(appData, this.app.userDataDir) };
  }

  /**
   * Tied to the user data folder, so configure() comes first. False means that no instance was
   * obtained; otherwise it is kept for quit(), which gives it up in two steps.
   */
  async singleInstance(onArgs: (argv: string[]) => void): Promise<boolean> {
    this.instance = await takeInstance(this.paths.userData, process.argv, onArgs, this.env);
    return this.instance !== null;
  }

  registerUrlScheme(scheme: string): Promise<void> {
    const { appName, userDataDir: name } = this.app;
    const { data, appData: choices } = this.folders;
    const system = { platform: this.platform, entries: join(data, 'applications'), choices, run: this.run };
    return registerUrlScheme({ scheme, appName, name, ...this.launcher() }, system);
  }

  /** Links arrive as arguments. Only an application's bundle on macOS would be told of them otherwise. */
  onOpenUrl(): Stop {
    return () => {};
  }

  async start(first?: WindowOptions): Promise<void> {
    const program = findBrowser({ env: this.env, platform: this.platform });
    if (!program) throw new Error(NO_BROWSER);
    const snap = this.platform === 'linux' && snapOf(program);
    // A snap is kept from hidden folders in the user's home, but may write to its own "common"
    // folder. With the snap "chromium" and the name "brelo" the profile is
    // snap/chromium/common/brelo/browser in the home folder.
    const profile = snap
      ? join(this.folders.home, 'snap', snap, 'common', this.app.userDataDir, 'browser')
      : join(this.paths.userData, 'browser');
    const options = { program, profile, windowClass: this.app.userDataDir, env: this.env };
    this.browser = new Browser(options, opener => this.uninvited(opener));
    // The window is looked up for each request, so the detour survives the closing of a window as
    // long as another is open. With none open the request is rejected.
    setDetour(async (url, request) => sendThroughWindow(this.page(), url, request));
    if (!first) return;
    // Orders the window before anybody calls openWindow(). The next call there takes it whatever
    // its own options are, so both should be given the same ones.
    this.early = this.browser.open(blankPage(first), first);
    // Whoever opens the window awaits this too and gets the failure. Here it only mustn't count as unhandled.
    this.early.catch(() => {});
  }

  /**
   * The order matters: the instance is left before the browser closes, and ended only after the
   * closing has been awaited. Parts that were never started are skipped.
   */
  async quit(): Promise<void> {
    this.instance?.leave();
    await this.browser?.close();
    this.instance?.end();
  }

  onActivate(callback: () => void): Stop {
    return this.activateListeners.add(callback);
  }

  onAllClosed(callback: () => void): Stop {
    return this.allClosedListeners.add(callback);
  }

  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    if (!this.browser) throw new Error('The desktop has not been started');
    // Decided before the first await, while the list still shows what was open at the time of the
    // call.
    const first = this.open.length === 0;
    const opening = this.early ?? this.browser.open(blankPage(options), options);
    // Cleared before the wait, so that a second call meanwhile can't take the same window, and a
    // call after a failure orders a new one.
    this.early = undefined;
    const target = await opening;
    const window = new ChromiumWindow(this.browser, target, options, this);
    // A first window without bounds stays where the browser put it. A later one without bounds
    // gets only its width and height set.
    if (options.bounds || !first) await window.place();
    // Listed before the page starts, because what the page asks while loading may already need an
    // open window.
    this.open.push(window);
    window.onClosed(() => {
      this.open = this.open.filter(other => other !== window);
      if (this.open.length === 0) this.allClosedListeners.tell();
    });
    // Waits for a page that has really loaded. A reload tells of it again, so this can run more
    // than once.
    window.onLoaded(() => void this.installation?.tidy(this.version));
    // Also returns when the window is closed during its start, so the caller may get one that is
    // closed already.
    await window.begin();
    return window;
  }

  windows(): ShellWindow[] {
    return [...this.open];
  }

  /** A page asked for a window of its own: what it wanted to show belongs into the user's browser. */
  private uninvited(openerId: string | undefined): void {
    // The opener has kept the address from the browser's event, and taking it clears it. Without a
    // known opener or an acceptable address this is null, and no link is opened.
    const url = externalUrlOrNull(this.open.find(({ frameId }) => frameId === openerId)?.takeWantedWindow());
    if (url !== null) this.openExternal(url).catch(error => console.warn('[desktop]', error));
    // A click on the browser's icon in the dock opens a page, too.
    else if (openerId === undefined && this.platform === 'darwin') this.activateListeners.tell();
  }

  handle(channel: string, answer: Answer): void {
    this.answers.set(channel, answer);
  }

  /**
   * Throwing is fine here: the window calls this inside its try and sends the message to the page
   * as a failure.
   */
  answer(channel: string, from: ShellWindow, args: unknown[]): unknown {
    const answer = this.answers.get(channel);
    if (!answer) throw new Error(`Nothing answers "${channel}"`);
    return answer(from, ...args);
  }

  /**
   * Keeps only the origin; null, or an address that isn't accepted, withdraws the permission. The
   * new value must be set before the windows apply it. Nothing is awaited here: a window holds
   * back its answer to the page until its requests have settled.
   */
  allowServer(url: string | null): void {
    const server = externalUrlOrNull(url);
    this.server = server === null ? null : new URL(server).origin;
    for (const window of this.open) window.requests.apply();
  }

  async openExternal(url: string): Promise<void> {
    await hand(openCommand(this.platform, url), this.env);
  }

  /**
   * Tries the commands one after another and stops at the first that succeeds, so that the file
   * isn't shown twice. If all fail, it ends without an error.
   */
  async revealInFolder(path: string): Promise<void> {
    for (const command of revealCommands(this.platform, path)) {
      const shown = await hand(command, this.env).then(
        () => true,
        () => false,
      );
      if (shown) return;
    }
  }

  async openFileDialog(startFolder: string): Promise<string | null> {
    // When the folder is missing, its parent is taken, without a look whether that exists.
    const folder = existsSync(startFolder) ? startFolder : dirname(startFolder);
    try {
      // The await is needed: without it a rejection would pass by the catch, and the page's own
      // chooser would never be tried. A null result is no failure and is returned as it is.
      return await chooseFile(this.platform, folder, this.run);
    } catch {
      return this.page().chooseFile();
    }
  }

  private page(): ChromiumWindow {
    const [page] = this.open;
    if (!page) throw new Error('No window is open');
    return page;
  }

  /**
   * These functions are made before the constructor's body runs, so they look up the window and
   * the counter only when called.
   */
  readonly clipboard: DesktopShell['clipboard'] = {
    writeText: text => this.page().withFocus(page => page.inPage('writeText', text)),
    readText: () => this.page().withFocus(page => page.inPage('readText')),
    readImage: async () => {
      // The result comes out of the page by value, as JSON, which has no bytes; hence base64. Null
      // stays null.
      const image = await this.page().withFocus(page => page.inPage('readImage'));
      return image === null ? null : Buffer.from(image, 'base64');
    },
    fingerprint: async () => this.clipboardCount(),
  };

  readonly power: DesktopShell['power'] = {
    idleSeconds: async () => this.user.idleSeconds(),
    on: callback => this.user.on(callback),
  };

  /**
   * The way back from the pages: what a page notices of the user arrives through its window and
   * goes on to Power, which had asked for the watching.
   */
  userChanged(user: UserState): void {
    this.user.userChanged(user);
  }

  /**
   * Each call looks up the keeper anew, so this object may be handed out before configure(), but
   * not used.
   */
  readonly secrets: DesktopShell['secrets'] = {
    ready: sealed => this.keys().ready(sealed),
    seal: text => this.keys().seal(text),
    open: sealed => this.keys().open(sealed),
  };

  private keys(): Secrets {
    if (!this.keeper) throw new Error('The desktop has not been configured');
    return this.keeper;
  }
}
