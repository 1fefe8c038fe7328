/** A bare server in the box's place, for the host's tests: they say what it answers and see what it was asked. */
import { createServer, type IncomingHttpHeaders, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

export interface SeenRequest {
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  body: unknown;
}

/** What the box answers: a status alone, JSON with status 200, or whatever a function of its own writes. */
export type Answer = (
  request: SeenRequest,
) => number | object | ((reply: ServerResponse) => void) | undefined;

export class LoopbackBox {
  readonly requests: SeenRequest[] = [];
  /** The open event streams. */
  readonly streams = new Set<ServerResponse>();
  answer: Answer = () => undefined;
  private readonly server: Server;

  constructor() {
    this.server = createServer(async (incoming, reply) => {
      const sent = await text(incoming);
      const { method = '', url: path = '', headers } = incoming;
      const request = { method, path, headers, body: sent === '' ? undefined : JSON.parse(sent) };
      this.requests.push(request);
      const answer = this.answer(request) ?? {};
      if (typeof answer === 'number') reply.writeHead(answer).end();
      else if (typeof answer === 'function') answer(reply);
      else if (path === '/events') {
        reply.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders();
        this.streams.add(reply);
        reply.on('close', () => this.streams.delete(reply));
      } else reply.writeHead(200).end(JSON.stringify(answer));
    });
  }

  async start(): Promise<this> {
    await new Promise<void>(resolve => this.server.listen(0, '127.0.0.1', resolve));
    return this;
  }

  get url(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  /** Writes to every open event stream. */
  write(chunk: string): void {
    for (const stream of this.streams) stream.write(chunk);
  }

  tell(kind: string, payload: unknown): void {
    this.write(`data: ${JSON.stringify({ kind, payload })}\n\n`);
  }

  /** What it was asked on one path, in order. */
  on(path: string): SeenRequest[] {
    return this.requests.filter(request => request.path === path);
  }

  async close(): Promise<void> {
    this.server.closeAllConnections();
    await new Promise(resolve => this.server.close(resolve));
  }
}

const PATIENCE_MS = 15_000;
const realTimeout = globalThis.setTimeout;

/** Waits in real time, whatever clock the test has set. */
export async function until(condition: () => unknown): Promise<void> {
  for (const end = performance.now() + PATIENCE_MS; !condition(); ) {
    if (performance.now() > end) throw new Error(`waited in vain: ${condition}`);
    await new Promise(resolve => realTimeout(resolve, 2));
  }
}
