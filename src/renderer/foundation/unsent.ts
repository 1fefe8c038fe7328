/**
 * What somebody has written to an agent and not sent outlasts the window: the texts in the fields of chats, and new
 * sessions. Secrets, keys and codes never pass here.
 */
import { recordsIn, textIn } from '../rules/values.ts';
import { ofBox } from './box-left.ts';
import { readJson, storedKeys, tryToWrite } from './page-storage.ts';
import type { ComposerAttachment } from './store/state.ts';

/** However long somebody types on: a system that shuts down tells the page nothing. */
const STORE_EVERY_MS = 500;

const FILE_LOST = 'The window was closed before this file was on your box. Attach it again.';

const PREFIX = 'brelo:unsent:';

interface Written {
  input: string;
  attachments: ComposerAttachment[];
}

export const isWritten = ({ input, attachments }: Written): boolean =>
  input.trim() !== '' || attachments.length > 0;

const due = new Set<() => void>();
let timer: ReturnType<typeof setTimeout> | undefined;

export function storeSoon(store: () => void): void {
  due.add(store);
  timer ??= setTimeout(storeNow, STORE_EVERY_MS);
}

/** What `storeSoon` has put off, for a window that closes. */
export function storeNow(): void {
  clearTimeout(timer);
  timer = undefined;
  for (const store of due) store();
  due.clear();
}

const sends = ofBox(new Set<Promise<unknown>>());

/** Whoever closes the window before the box has taken this is asked. */
export function holdWindow<T>(send: Promise<T>): Promise<T> {
  sends.add(send);
  return send.finally(() => sends.delete(send));
}

const holds: (() => boolean)[] = [];

/** The same for other words that only this page has, such as those of a send whose answer was lost. */
export const holdWindowWhile = (hasWords: () => boolean): void => void holds.push(hasWords);

/** Names whose texts storage has no room for. */
const unstored = ofBox(new Set<string>());

export const isWindowHeld = (): boolean =>
  sends.size > 0 || unstored.size > 0 || holds.some(hasWords => hasWords());

export function watchClosing(): void {
  window.addEventListener('beforeunload', event => {
    storeNow();
    if (isWindowHeld()) event.preventDefault();
  });
  window.addEventListener('pagehide', storeNow);
}

/** Files themselves can't be stored: one that isn't on the box has to be attached again. */
const withoutFiles = <T extends Written>(written: T): T => ({
  ...written,
  attachments: written.attachments.map(({ file: _, ...attachment }) =>
    attachment.remotePath
      ? { ...attachment, status: 'ready' }
      : { ...attachment, status: 'error', errorMsg: attachment.errorMsg ?? FILE_LOST },
  ),
});

/** Those that hold something. Without any, nothing is stored under the name. */
export function writeUnsent(name: string, texts: readonly Written[]): void {
  const written = texts.filter(isWritten);
  const text = written.length > 0 ? JSON.stringify(written.map(withoutFiles)) : null;
  if (tryToWrite(PREFIX + name, text)) unstored.delete(name);
  else unstored.add(name);
}

export const readUnsent = <T extends Written>(name: string): T[] =>
  recordsIn(readJson(PREFIX + name)).map(saved => {
    const { input, attachments } = saved;
    return { ...saved, input: textIn(input), attachments: recordsIn(attachments) } as unknown as T;
  });

export const unsentNames = (): string[] =>
  storedKeys().flatMap(key => (key.startsWith(PREFIX) ? key.slice(PREFIX.length) : []));
