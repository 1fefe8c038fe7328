/** What page and host say to each other, as JSON text. */

/**
 * The page's address unless a development server has it. Nothing listens there: its files are handed in. The name
 * must be localhost itself, which a browser trusts with a microphone and which may still call a box over plain HTTP.
 */
export const BUILT_ORIGIN = 'http://localhost:1';

export type FromPage =
  | { kind: 'ask'; id: number; channel: string; args: unknown[] }
  /** The user dropped or picked a file; its path is wanted. */
  | { kind: 'file'; id: number }
  | { kind: 'resized' }
  | { kind: 'full-screen-key' }
  | { kind: 'user'; idle: boolean; locked: boolean };

export type ToPage =
  | { kind: 'answer'; id: number; value?: unknown }
  /** Bytes wait at an address of the page's own origin, to be fetched once. */
  | { kind: 'bytes'; id: number; address: string }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'notice'; channel: string; payload: unknown }
  | { kind: 'path'; id: number; path: string };

/** The channel on which the page's notifications go to the desktop. It is answered when one is over. */
export const NOTIFY = 'desktop:show-notification';

export interface PageNotification {
  title: string;
  body: string;
  /** Unless it is "", it replaces the last one with the same. */
  tag: string;
}

export type NotificationEnd = 'clicked' | 'closed' | 'unavailable';

/** What the host calls in the isolated world. The page cannot see it. */
export interface IsolatedWorld {
  /** Lets the page speak, and first say again what it has said so far. */
  listen(): void;
  receive(text: string): void;
  /** Gives the page's `File`. */
  takeFile(id: number): unknown;
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  /** PNG bytes in base64. */
  readImage(): Promise<string | null>;
  /** Gives a `File`, or null. */
  chooseFile(): Promise<unknown>;
  /** Makes a request for the host, and gives the reply's head. */
  beginFetch(
    id: number,
    url: string,
    request: { method: string; headers: Record<string, string>; body?: string },
  ): Promise<{ status: number; headers: Record<string, string> }>;
  /** The next bytes of that reply in base64; null at its end. */
  readFetch(id: number): Promise<string | null>;
  endFetch(id: number): void;
  watchUser(): Promise<void>;
  setThemeColor(color: string): void;
}
