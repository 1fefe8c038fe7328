/** What page and host say to each other, as JSON text. */

export type FromPage =
  /** The page's own world is there, before any script of the page has run. */
  | { kind: 'hello' }
  | { kind: 'ask'; id: number; channel: string; args: unknown[] }
  /** The user dropped or picked a file; its path is wanted. */
  | { kind: 'file'; id: number }
  | { kind: 'resized' }
  | { kind: 'user'; idle: boolean; locked: boolean };

export type ToPage =
  | { kind: 'answer'; id: number; value?: unknown }
  /** Bytes wait at an address of the page's own origin, to be fetched once. */
  | { kind: 'bytes'; id: number; address: string }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'notice'; channel: string; payload: unknown }
  | { kind: 'path'; id: number; path: string };

/** What the host calls in the isolated world. The page cannot see it. */
export interface IsolatedWorld {
  receive(text: string): void;
  /** Gives the page's `File`. */
  takeFile(id: number): unknown;
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  /** PNG bytes in base64. */
  readImage(): Promise<string | null>;
  /** Gives a `File`, or null. */
  chooseFile(): Promise<unknown>;
  watchUser(): Promise<void>;
  setThemeColor(color: string): void;
}
