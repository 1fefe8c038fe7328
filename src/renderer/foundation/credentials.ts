/**
 * Where the box is and the token that opens it. The address lies in page storage; the token lives
 * in memory only, and boot hands it over anew from the desktop's sealed copy.
 */
import { type HttpClientSeed, withoutTrailingSlashes } from '../../shared/transport.ts';
import { pageStorage, readText, writeText } from './page-storage.ts';

const SERVER_KEY = 'brelo_server';
const TOKEN_KEY = 'brelo_token';

let token: string | null = null;

export const clientToken = (): string | null => token || null;

export function saveClientToken(next: string): void {
  token = next;
}

/** The stored address without trailing slashes, or "". */
export const savedServer = (): string => withoutTrailingSlashes(readText(SERVER_KEY) ?? '');

/** Throws when page storage refuses the address. */
export function saveCredentials(seed: HttpClientSeed): void {
  pageStorage().setItem(SERVER_KEY, seed.brelo_server);
  saveClientToken(seed.brelo_token);
}

/** Forgets the pairing on this page's side. */
export function forgetCredentials(): void {
  token = null;
  writeText(SERVER_KEY, null);
}

/** Earlier versions left the token in page storage. */
export const dropStoredToken = (): void => writeText(TOKEN_KEY, null);
