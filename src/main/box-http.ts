/** The host's own requests to the paired box. No redirect is followed, so the token goes nowhere else. */
import { text } from 'node:stream/consumers';
import type { Reply, Request } from '../desktop/net/request.ts';
import { send } from '../desktop/net/send.ts';
import { withoutTrailingSlashes } from '../shared/transport.ts';

export interface BoxRequest extends Pick<Request, 'silenceMs' | 'signal'> {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE';
  /** Sent as bearer; an empty one is left out. */
  token?: string;
  accept?: string;
  /** Sent as JSON. */
  body?: unknown;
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
export function openBox(url: URL, { token, accept, body, ...request }: BoxRequest = {}): Promise<Reply> {
  const headers: Record<string, string> = {};
  if (token) headers.authorization = `Bearer ${token}`;
  if (accept) headers.accept = accept;
  if (body === undefined) return send(url, { ...request, headers });
  headers['content-type'] = 'application/json';
  return send(url, { ...request, headers, body: Buffer.from(JSON.stringify(body)) });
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
  return { status: reply.status, data: parseReply(await text(reply.body)) };
}
