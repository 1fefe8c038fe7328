/** What the host's requests and their replies look like, whichever way they take. */
import type { Readable } from 'node:stream';

export interface Request {
  method?: string;
  headers?: Record<string, string>;
  body?: Buffer;
  /** Gives up when the line stays silent for so long. Without it a request may take its time. */
  silenceMs?: number;
  /** Ends the request, and the reading of its reply too. */
  signal?: AbortSignal;
  /** Takes a connection of the last seconds: quicker, but it may be closing at the other end just now. */
  reuse?: boolean;
}

export interface Reply {
  status: number;
  headers: Record<string, string | string[] | undefined>;
  body: Readable;
}

/** Not a byte of the request has left this machine, so it may still take another way. */
export class NoConnectionError extends Error {}
