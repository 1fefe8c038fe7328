/** The host's own requests to the paired box. No redirect is followed, so the token goes nowhere else. */
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { text } from 'node:stream/consumers';
import { withoutTrailingSlashes } from '../shared/transport.ts';

export interface BoxRequest {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE';
  /** Sent as bearer; an empty one is left out. */
  token?: string;
  accept?: string;
  /** Sent as JSON. */
  body?: unknown;
  /** Gives up when the line stays silent for so long. Without it a request may take its time. */
  silenceMs?: number;
  /** Ends the request, and the reading of its reply too. */
  signal?: AbortSignal;
}

export interface BoxReply {
  status: number;
  /** The JSON that came, or the text when it is none; null for an empty reply. */
  data: unknown;
}

/** A path below the configured address, or null when that address is none. */
export function boxUrl(serverUrl: unknown, path: string): URL | null {
  const address = `${withoutTrailingSlashes(String(serverUrl ?? ''))}${path}`;
  return URL.canParse(address) ? new URL(address) : null;
}

/** The same path at the root of the box's host: a path in the configured address is not kept. */
export const boxRootUrl = (serverUrl: unknown, path: string): URL | null =>
  boxUrl(boxUrl(serverUrl, '')?.origin, path);

/** Resolves when the reply's head is here; its body is left to the caller. Rejects when no reply comes. */
export function openBox(url: URL, request: BoxRequest = {}): Promise<IncomingMessage> {
  const { method = 'GET', token, accept, body, silenceMs, signal } = request;
  const json = body === undefined ? undefined : JSON.stringify(body);
  const headers: http.OutgoingHttpHeaders = {};
  if (token) headers.authorization = `Bearer ${token}`;
  if (accept) headers.accept = accept;
  if (json !== undefined) {
    headers['content-type'] = 'application/json';
    headers['content-length'] = Buffer.byteLength(json);
  }
  return new Promise((resolve, reject) => {
    const outgoing = (url.protocol === 'https:' ? https : http).request(url, {
      method,
      headers,
      signal,
      timeout: silenceMs,
      // A connection kept from earlier may be closing at the other end just now.
      agent: false,
    });
    // Where no limit is set, this still finds out that the other end is gone.
    outgoing.setSocketKeepAlive(true, 30_000);
    outgoing.on('timeout', () => outgoing.destroy(new Error(`no answer for ${silenceMs} ms`)));
    outgoing.on('response', resolve);
    outgoing.on('error', reject);
    outgoing.end(json);
  });
}

function parseReply(body: string): unknown {
  if (body === '') return null;
  try {
    return JSON.parse(body);
  } catch {
    return body;
  }
}

/** Asks and reads the whole answer, whatever its status. Rejects when the box can't be reached. */
export async function callBox(url: URL, request?: BoxRequest): Promise<BoxReply> {
  const reply = await openBox(url, request);
  return { status: reply.statusCode ?? 0, data: parseReply(await text(reply)) };
}
