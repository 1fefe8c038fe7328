/** The line to the box: HTTP requests, event sockets and event streams on one loopback port. */
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import type { BusEnvelope } from '../../src/shared/events.ts';

export interface LineRequest {
  method: string;
  url: URL;
  headers: IncomingMessage['headers'];
  token: string | null;
  body: Buffer;
}

export interface LineReply {
  status: number;
  headers: Record<string, string | number>;
  body: string | Uint8Array;
}

/**
 * An undefined body becomes null, since JSON.stringify would otherwise return undefined, which has
 * no length to send. Given headers come last and can replace the content type.
 */
export const reply = (status: number, body: unknown, headers: LineReply['headers'] = {}): LineReply => ({
  status,
  headers: { 'content-type': 'application/json', ...headers },
  body: JSON.stringify(body ?? null),
});

export interface LineOptions {
  port?: number;
  crossOrigin: boolean;
  heartbeatMs: number;
  /** Null cuts the connection without an answer. */
  answer(request: LineRequest): Promise<LineReply | null>;
  /** Whether this token may listen; a status refuses. */
  admit(token: string | null): 200 | number;
  /** What a new listener hears first. */
  greeting(): BusEnvelope;
  /** Takes the socket of a voice call. */
  call(socket: WebSocket): void;
}

/**
 * What a socket and a stream have in common. The token stays with it so that `drop` can pick out
 * one user's connections.
 */
interface Listener {
  token: string | null;
  silent: boolean;
  say(text: string): void;
  end(): void;
  /** How much it was told and hasn't taken yet, in bytes. */
  backlog(): number;
}

/**
 * Authorization is named because a wildcard in the allowed headers doesn't cover it.
 */
const CROSS_ORIGIN = {
  'access-control-allow-origin': '*',
  'access-control-allow-headers':
    'authorization, content-type, range, x-filename, x-mime, x-duration-ms, x-peaks',
  'access-control-allow-methods': 'GET, HEAD, POST, PUT, DELETE',
  'access-control-expose-headers': '*',
};

/** Below those that the system gives to whoever asks for any: else another takes it while the box is away. */
const anyPort = () => randomInt(20_000, 32_000);

/**
 * Port 0 means any. `once` rejects when the server emits an error, so a random port that is taken
 * leads to another throw of the dice, while a fixed port that is taken fails at once.
 */
async function listen(server: Server, port: number): Promise<number> {
  try {
    await once(server.listen(port || anyPort(), '127.0.0.1'), 'listening');
  } catch (error) {
    if (port || (error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    return listen(server, port);
  }
  return (server.address() as AddressInfo).port;
}

const bearer = (headers: IncomingMessage['headers']) =>
  /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1];

const readAll = async (request: IncomingMessage): Promise<Buffer> => {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks);
};

export class Line {
  port = 0;
  private readonly options: LineOptions;
  /**
   * Without a server of its own it only does the handshake, after `open` has checked path and
   * token.
   */
  private readonly sockets = new WebSocketServer({ noServer: true });
  private readonly listeners = new Set<Listener>();
  /**
   * Every open TCP connection, idle and upgraded ones too, because `close` has to break them all.
   */
  private readonly connections = new Set<Socket>();
  private server: Server | null = null;
  private heartbeat: NodeJS.Timeout | undefined;

  constructor(options: LineOptions) {
    this.options = options;
  }

  /** Opens the port: a free one at first, and afterwards always the same. */
  async open() {
    const server = createServer((request, response) => {
      this.respond(request, response).catch(error => {
        console.error('[box] request failed:', error);
        response.destroy();
      });
    });
    server.on('connection', connection => {
      this.connections.add(connection);
      connection.on('close', () => this.connections.delete(connection));
    });
    server.on('upgrade', (request, connection: Socket, head) => {
      const url = new URL(request.url ?? '/', 'http://box');
      const token = url.searchParams.get('token') ?? bearer(request.headers) ?? null;
      const status = ['/events', '/call'].includes(url.pathname) ? this.options.admit(token) : 404;
      if (status !== 200) {
        // An upgrade comes with a bare connection and no response object, so the refusal is
        // written out as raw HTTP.
        connection.end(`HTTP/1.1 ${status} Refused\r\ncontent-length: 0\r\nconnection: close\r\n\r\n`);
        return;
      }
      this.sockets.handleUpgrade(request, connection, head, socket =>
        url.pathname === '/call' ? this.options.call(socket) : this.addSocket(socket, token),
      );
    });
    // The port of an earlier `open` wins over the option. With neither, the first call may get
    // 24817, and each later one asks for 24817 again and fails if it is taken.
    this.port = await listen(server, this.port || this.options.port || 0);
    this.server = server;
    this.heartbeat = setInterval(() => this.send({ kind: 'heartbeat' }), this.options.heartbeatMs);
  }

  /** As if the machine were gone: no port, and every connection breaks. */
  async close() {
    const { server } = this;
    this.server = null;
    clearInterval(this.heartbeat);
    this.drop();
    if (!server) return;
    // The server stops accepting first, then the connections are destroyed: its callback waits
    // until the last one has ended, so an open event stream would hold it up for good.
    const closed = new Promise(resolve => server.close(resolve));
    for (const connection of this.connections) connection.destroy();
    await closed;
  }

  send(frame: BusEnvelope) {
    if (this.listeners.size === 0) return;
    const text = JSON.stringify(frame);
    for (const listener of this.listeners) if (!listener.silent) listener.say(text);
  }

  /** Breaks the event connections, of one token or of all. */
  drop(token?: string) {
    // Ending a listener doesn't take it out of the set here; its close event does.
    for (const listener of this.listeners)
      if (token === undefined || listener.token === token) listener.end();
  }

  /** The open event connections stay open and say nothing any more, not even a heartbeat. */
  silence() {
    for (const listener of this.listeners) listener.silent = true;
  }

  /** Of the slowest listener. */
  get backlog(): number {
    // The 0 keeps an empty set from giving -Infinity.
    return Math.max(0, ...[...this.listeners].map(listener => listener.backlog()));
  }

  get listening(): number {
    return this.listeners.size;
  }

  /**
   * The greeting goes to this listener alone. The returned function takes it out again and may be
   * called twice.
   */
  private add(listener: Listener): () => void {
    this.listeners.add(listener);
    listener.say(JSON.stringify(this.options.greeting()));
    return () => this.listeners.delete(listener);
  }

  private addSocket(socket: WebSocket, token: string | null) {
    const remove = this.add({
      token,
      silent: false,
      say: text => socket.send(text),
      end: () => socket.terminate(),
      backlog: () => socket.bufferedAmount,
    });
    socket.on('close', remove);
    socket.on('error', remove);
  }

  private addStream(response: ServerResponse, token: string | null) {
    response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' });
    const remove = this.add({
      token,
      silent: false,
      // The empty line ends an event. JSON escapes line breaks, so a frame fits on one data line.
      say: text => response.write(`data: ${text}\n\n`),
      end: () => response.destroy(),
      backlog: () => response.writableLength,
    });
    response.on('close', remove);
  }

  private async respond(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url ?? '/', 'http://box');
    const { method = 'GET', headers } = request;
    const token = bearer(headers) ?? null;
    const shared = this.options.crossOrigin ? CROSS_ORIGIN : {};
    // A preflight carries no token, so it is answered before anything asks for one.
    if (method === 'OPTIONS' && this.options.crossOrigin) {
      response.writeHead(204, shared).end();
      return;
    }
    if (url.pathname === '/events') {
      const status = this.options.admit(token ?? url.searchParams.get('token'));
      if (status === 200) this.addStream(response, token);
      else response.writeHead(status).end();
      return;
    }
    const answer = await this.options.answer({ method, url, headers, token, body: await readAll(request) });
    if (!answer) {
      response.destroy();
      return;
    }
    const { status, body } = answer;
    // Counts bytes, not characters: "é" is 2. The answer's own headers come last and win. A HEAD
    // request gets the length of the body that it doesn't receive.
    response.writeHead(status, { 'content-length': Buffer.byteLength(body), ...shared, ...answer.headers });
    response.end(method === 'HEAD' ? undefined : body);
  }
}
