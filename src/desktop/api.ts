/**
 * All that the host process sees of the desktop: windows that hold our page, the bridge's wire and
 * the operating system's services. What lies behind it is nobody else's business.
 */
import type { WindowBounds } from '../shared/config.ts';

export type Stop = () => void;

export interface WindowOptions {
  /** A path below the page's folder, such as "index.html", with its query if it has one. */
  page: string;
  title: string;
  /** "#RRGGBB", shown until the page paints. */
  background: string;
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  bounds?: WindowBounds;
}

export interface ShellWindow {
  /** True until the page has finished loading, and again while it reloads. */
  readonly loading: boolean;
  readonly closed: boolean;
  send(channel: string, payload: unknown): void;
  focus(): Promise<void>;
  hide(): Promise<void>;
  close(): Promise<void>;
  bounds(): Promise<WindowBounds>;
  setTitleBarColors(color: string, symbolColor: string): Promise<void>;
  onLoaded(callback: () => void): Stop;
  onMoved(callback: (bounds: WindowBounds) => void): Stop;
  onClosed(callback: () => void): Stop;
}

export type PowerEvent = 'lock' | 'unlock' | 'suspend' | 'resume';

export type UpdateEvent =
  | { type: 'checking' }
  | { type: 'available'; info: { version: string } }
  | { type: 'none'; info: { version: string } | null }
  | { type: 'downloaded'; info: { version: string; releaseName?: string } }
  | { type: 'progress'; percent: number }
  | { type: 'error'; message: string };

export interface Updater {
  /** Null where this run cannot update itself. */
  check(): Promise<{ version: string; newer: boolean } | null>;
  download(): Promise<void>;
  quitAndInstall(): void;
  on(callback: (event: UpdateEvent) => void): Stop;
}

export interface DesktopShell {
  /** Called before anything else. The values depend on the release channel. */
  configure(app: { userDataDir: string; appName: string; appId: string }): void;
  readonly packaged: boolean;
  readonly version: string;
  readonly platform: string;
  readonly paths: { userData: string; home: string; downloads: string };

  /** False when another instance runs: it has been given our arguments, and this one should quit. */
  singleInstance(onArgs: (argv: string[]) => void): Promise<boolean>;
  registerUrlScheme(scheme: string): Promise<void>;
  onOpenUrl(callback: (url: string) => void): Stop;

  /** With the first window's options its browser starts at once, while the host gets ready. */
  start(first?: WindowOptions): Promise<void>;
  quit(): Promise<void>;
  onActivate(callback: () => void): Stop;
  onAllClosed(callback: () => void): Stop;

  openWindow(options: WindowOptions): Promise<ShellWindow>;
  windows(): ShellWindow[];
  /** Answers the page's question on a channel. A `Uint8Array` arrives in the page as one. */
  handle(channel: string, answer: (from: ShellWindow, ...args: unknown[]) => unknown): void;
  /**
   * The one address outside the page that its scripts may call whatever headers it answers with:
   * the paired box's. Null: none.
   */
  allowServer(url: string | null): void;

  openExternal(url: string): Promise<void>;
  revealInFolder(path: string): Promise<void>;
  openFileDialog(startFolder: string): Promise<string | null>;

  readonly clipboard: {
    writeText(text: string): Promise<void>;
    readText(): Promise<string>;
    /** PNG bytes, or null when no image is there. */
    readImage(): Promise<Uint8Array | null>;
    /** Changes whenever the clipboard does; "" where nothing can tell. */
    fingerprint(): Promise<string>;
  };
  readonly power: {
    idleSeconds(): Promise<number>;
    on(callback: (event: PowerEvent) => void): Stop;
  };
  readonly secrets: {
    /**
     * Fetches the key once, so that sealing needs no waiting afterwards. The system may ask its user first. `sealed` is
     * what will have to be opened.
     */
    ready(sealed?: string): Promise<'os' | 'none'>;
    seal(text: string): string;
    open(sealed: string): string;
  };
  readonly updater: Updater;
}
