/** Remote calls to the paired box, and what its other HTTP requests share with them. */
import type { BoxArgs, BoxChannel, BoxReply, Loose } from '../../shared/box-calls.ts';
import { withoutTrailingSlashes } from '../../shared/transport.ts';
import { onBoxLeft } from '../foundation/box-left.ts';
import { fetchFromBox } from '../foundation/bridge.ts';
import { clientToken, savedServer } from '../foundation/credentials.ts';
import { ship } from '../foundation/log.ts';
import { BoxLeftError, messageOf } from '../rules/failures.ts';
import { isNonEmptyText, isObj } from '../rules/values.ts';
import { limitOf } from './limits.ts';
import { isLargeFile, sendFile } from './send-file.ts';

/** The first screen waits for these two: better to fail and try again than to hang on a waking box. */
export const RPC_METADATA_TIMEOUT_MS = 15_000;
export const RPC_APPROVAL_TIMEOUT_MS = 15_000;
export const CTO_ADMISSION_TIMEOUT_MS = 20_000;
const DEFAULT_TIMEOUT_MS = 15_000;
const SLOW_MS = 1000;

/** The box doesn't accept the token. Other folders know it by its name or its status. */
export class AuthRequiredError extends Error {
  override readonly name = 'AuthRequiredError';
  readonly status = 401;

  constructor(message = 'authentication required') {
    super(message);
  }
}

export class ServerNotConfiguredError extends Error {
  override readonly name = 'ServerNotConfiguredError';
  readonly status = 0;

  constructor(message = 'server not configured') {
    super(message);
  }
}

/** Hosts that serve the page without being a box. */
const LOCAL_HOSTS = new Set(['localhost', '127.0.0.1', '::1', '[::1]', '']);

/** The box's address: the paired one, or where the page came from when a box served it. */
export function serverBase(): string {
  const saved = savedServer();
  if (saved !== '') return saved;
  const page = globalThis.location;
  if (page !== undefined && /^https?:$/.test(page.protocol) && !LOCAL_HOSTS.has(page.hostname)) {
    return withoutTrailingSlashes(page.origin);
  }
  throw new ServerNotConfiguredError('No server configured.');
}

export const authHeaders = (
  token: string | null,
  base: Record<string, string> = {},
): Record<string, string> => (token ? { ...base, authorization: `Bearer ${token}` } : { ...base });

/** For the event socket, which can't carry headers. */
export const withTokenParam = (url: string, token: string | null): string =>
  token ? `${url}${url.includes('?') ? '&' : '?'}token=${encodeURIComponent(token)}` : url;

/** Gives up when no answer has begun in time. Reading the body afterwards may take as long as it likes. */
export async function fetchWithTimeout(
  url: string,
  { signal, ...request }: RequestInit,
  timeoutMs = DEFAULT_TIMEOUT_MS,
): Promise<Response> {
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), timeoutMs);
  try {
    return await fetchFromBox(url, {
      ...request,
      signal: signal ? AbortSignal.any([signal, abort.signal]) : abort.signal,
    });
  } finally {
    clearTimeout(timer);
  }
}

export interface BoxRequest {
  method?: 'GET' | 'POST';
  headers?: Record<string, string>;
  body?: BodyInit;
  /** Milliseconds; missing: as long as it takes. */
  timeoutMs?: number;
  /** Of whoever may no longer want it. */
  signal?: AbortSignal;
}

/** Hear the status of every answer, and 0 when a request got none. */
export const answerListeners = new Set<(status: number) => void>();

function send(url: string, init: RequestInit, timeoutMs: number | undefined): Promise<Response> {
  const { body } = init;
  if (timeoutMs === undefined) return fetchFromBox(url, init);
  return isLargeFile(body) ? sendFile(url, init, body) : fetchWithTimeout(url, init, timeoutMs);
}

/** Aborted when the box is left. What still waited for it, maybe in vain, would hold up the same read of the next one. */
let pairing = new AbortController();
onBoxLeft(() => {
  pairing.abort();
  pairing = new AbortController();
});

/**
 * One request with the pairing's address and token as they are now. Rejects when the token is refused, and when the box
 * was left meanwhile: its answer would be taken for the next one's.
 */
export async function boxFetch(path: string, request: BoxRequest = {}): Promise<Response> {
  const { timeoutMs, headers, ...rest } = request;
  const url = serverBase() + path;
  const { signal: left } = pairing;
  const init: RequestInit = {
    ...rest,
    signal: rest.signal ? AbortSignal.any([rest.signal, left]) : left,
    // It would carry the body, and the keys in it, to another server.
    redirect: 'error',
    headers: authHeaders(clientToken(), headers),
  };
  let status = 0;
  try {
    const response = await send(url, init, timeoutMs);
    status = response.status;
    if (status === 401) throw new AuthRequiredError();
    if (!left.aborted) return response;
  } catch (error) {
    if (!left.aborted) throw error;
  } finally {
    // A request that nobody wanted any more says nothing about the line.
    if (!left.aborted && (status !== 0 || !rest.signal?.aborted))
      for (const listener of answerListeners) listener(status);
  }
  throw new BoxLeftError();
}

function recordIn(text: string): Loose | null {
  try {
    const body: unknown = JSON.parse(text);
    return isObj(body) ? body : null;
  } catch {
    return null;
  }
}

/** The body's record, or null when the body is anything else. Rejects when the line breaks in it. */
export const parseRecord = async (response: Response): Promise<Loose | null> =>
  recordIn(await response.text());

/**
 * The box may answer without a body. A success with one that is no record didn't come from it: a hotel's sign-in page
 * answers everything so.
 */
export async function readRecord(response: Response): Promise<Loose> {
  const record = recordIn((await response.text()) || '{}');
  if (record === null && response.ok) throw new TypeError('network error');
  return record ?? {};
}

export const httpError = (status: number): string => `HTTP ${status}`;

/** The box's own words for a failure, else the status. */
export const replyError = (status: number, reply: Loose): string =>
  isNonEmptyText(reply.error) ? reply.error : httpError(status);

/** Turns a request that never got an answer into one. A refused token still rejects. */
export async function orAnswer<T>(request: Promise<T>, unanswered: (message: string) => T): Promise<T> {
  try {
    return await request;
  } catch (error) {
    if (error instanceof AuthRequiredError) throw error;
    return unanswered(messageOf(error));
  }
}

/** Calls that bring keys and secrets to the box, whose complaint about one may quote it. */
const CARRIES_SECRETS = /^(config|secrets):|^opencode:(provider-auth|set-providers|discover-models)$/;

export const boxUpgradingListeners = new Set<() => void>();

function noteBoxUpgrading(): void {
  for (const listener of [...boxUpgradingListeners]) {
    try {
      listener();
    } catch (error) {
      console.error('[upgrade] onBoxUpgrading listener threw', error);
    }
  }
}

async function call(channel: BoxChannel, args: unknown[], timeoutMs = limitOf(channel)): Promise<unknown> {
  const started = performance.now();
  const { signal: left } = pairing;
  let ms = 0;
  let status = 0;
  let reply: Loose;
  try {
    const response = await boxFetch(`/rpc/${encodeURIComponent(channel)}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ args }),
      timeoutMs,
    });
    ms = Math.round(performance.now() - started);
    status = response.status;
    reply = await readRecord(response);
  } catch (error) {
    if (left.aborted) throw new BoxLeftError();
    if (!(error instanceof AuthRequiredError || error instanceof ServerNotConfiguredError)) {
      ship('error', 'rpc failed', {
        channel,
        ms: Math.round(performance.now() - started),
        error: messageOf(error),
      });
    }
    throw error;
  }

  if (status === 503 && reply.upgrade === true) noteBoxUpgrading();
  if (status < 200 || status > 299 || reply.error) {
    const error = replyError(status, reply);
    const logged = CARRIES_SECRETS.test(channel) ? httpError(status) : error;
    ship('error', 'rpc failed', { channel, ms, error: logged });
    throw new Error(error);
  }
  if (ms > SLOW_MS) ship('warn', 'rpc slow', { channel, ms });
  return reply.result;
}

export const rpc = <C extends BoxChannel>(channel: C, ...args: BoxArgs<C>): Promise<BoxReply<C>> =>
  call(channel, args) as Promise<BoxReply<C>>;

export const rpcWithTimeout = <C extends BoxChannel>(
  channel: C,
  timeoutMs: number,
  ...args: BoxArgs<C>
): Promise<BoxReply<C>> => call(channel, args, timeoutMs) as Promise<BoxReply<C>>;

/** For calls that older boxes don't know: they answer the fallback. */
export async function rpcOptional<C extends BoxChannel, F>(
  channel: C,
  fallback: F,
  ...args: BoxArgs<C>
): Promise<BoxReply<C> | F> {
  try {
    return await rpc(channel, ...args);
  } catch (error) {
    // In these very letters, while `isUnknownChannelError` only chooses words and takes capitals, too.
    if (!(error instanceof AuthRequiredError) && messageOf(error).includes('unknown rpc channel'))
      return fallback;
    throw error;
  }
}
