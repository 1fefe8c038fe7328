/** One HTTP request that is never sent again by itself, follows no redirect, and may wait as long as it takes. */
import { Agent, type ClientRequestArgs, request as httpRequest } from 'node:http';
import type { Duplex } from 'node:stream';
import { connectTo } from './connect.ts';
import { NoConnectionError, type Reply, type Request } from './request.ts';

/**
 * How long an unused connection is kept. A browser notices when the machine has slept or changed its
 * network; nobody does here, and on a dead connection a prompt would wait for minutes.
 */
const KEPT_MS = 4_000;

/** Hands out connections to one server, which are secure already where they have to be. */
class Line extends Agent {
  constructor(
    private readonly server: URL,
    keepAlive: boolean,
  ) {
    super({ keepAlive, timeout: keepAlive ? KEPT_MS : undefined });
  }

  override createConnection(_: ClientRequestArgs, done?: (error: Error | null, socket: Duplex) => void) {
    connectTo(this.server).then(
      socket => done?.(null, socket),
      (cause: Error) => done?.(new NoConnectionError(cause.message, { cause }), undefined as never),
    );
    return undefined as never;
  }
}

const kept = new Map<string, Line>();

function lineTo(url: URL, reuse: boolean): Line {
  if (!reuse) return new Line(url, false);
  const line = kept.get(url.origin) ?? new Line(url, true);
  kept.set(url.origin, line);
  return line;
}

export function sendOnce(url: URL, request: Request): Promise<Reply> {
  const { method = 'GET', headers, body, signal, silenceMs, reuse = false } = request;
  return new Promise((resolve, reject) => {
    if (!/^https?:$/.test(url.protocol)) throw new Error(`${url.protocol} is no web address`);
    const outgoing = httpRequest({
      agent: lineTo(url, reuse),
      method,
      path: url.pathname + url.search,
      // Without a word about it a server may pack its reply, which nobody here unpacks.
      headers: {
        'accept-encoding': 'identity',
        ...headers,
        host: url.host,
        ...(body && { 'content-length': body.length }),
      },
      signal,
    });
    // Where no limit is set, this still finds out that the other end is gone.
    outgoing.setSocketKeepAlive(true, 30_000);
    if (silenceMs)
      outgoing.setTimeout(silenceMs, () => outgoing.destroy(new Error(`no answer for ${silenceMs} ms`)));
    outgoing.on('response', reply =>
      resolve({ status: reply.statusCode ?? 0, headers: reply.headers, body: reply }),
    );
    outgoing.on('error', reject);
    outgoing.end(body);
  });
}
