/** A client without a screen: calls the box and keeps every frame that it hears. */
import { WebSocket } from 'ws';
import type { BoxArgs, BoxChannel, BoxReply } from '../../src/shared/box-calls.ts';
import type { BusEnvelope } from '../../src/shared/events.ts';

export interface StreamFrame extends BusEnvelope {
  payload?: Record<string, unknown>;
}

export class BoxClient {
  readonly frames: StreamFrame[] = [];
  private readonly url: string;
  private readonly token: string;
  private readonly watchers = new Set<() => void>();
  private socket: WebSocket | null = null;

  constructor({ serverUrl, boxToken }: { serverUrl: string; boxToken: string }) {
    this.url = serverUrl;
    this.token = boxToken;
  }

  async connect(): Promise<this> {
    const socket = new WebSocket(`${this.url.replace('http', 'ws')}/events?token=${this.token}`);
    this.socket = socket;
    socket.on('message', data => {
      // The frame is stored before the watchers run, because each of them searches `frames` and
      // not the message itself.
      this.frames.push(JSON.parse(String(data)));
      for (const watcher of this.watchers) watcher();
    });
    // The message listener is already in place here, so frames that come right after the opening
    // are kept. The error listener stays on: once the socket is open its reject has no effect, and
    // a later socket error doesn't throw as an unhandled event.
    await new Promise((resolve, reject) => {
      socket.on('open', resolve);
      socket.on('error', reject);
    });
    return this;
  }

  disconnect() {
    this.socket?.close();
  }

  request(path: string, init: RequestInit = {}): Promise<Response> {
    // Headers of the caller come last and can replace the token. Pass them as a plain object,
    // since spreading a Headers instance doesn't copy its entries.
    return fetch(this.url + path, {
      ...init,
      headers: { authorization: `Bearer ${this.token}`, ...(init.headers as Record<string, string>) },
    });
  }

  async call<C extends BoxChannel>(channel: C, ...args: BoxArgs<C>): Promise<BoxReply<C>> {
    const reply = await this.request(`/rpc/${encodeURIComponent(channel)}`, {
      method: 'POST',
      body: JSON.stringify({ args }),
    });
    const { result, error } = (await reply.json()) as { result?: unknown; error?: string };
    // An error in the body counts even with a 2xx status; the status is named only where the body
    // has no error.
    if (!reply.ok || error) throw new Error(error ?? `HTTP ${reply.status}`);
    return result as BoxReply<C>;
  }

  /** The first frame that fits, heard already or yet to come. */
  heard(fits: (frame: StreamFrame) => boolean): Promise<StreamFrame> {
    return new Promise(resolve => {
      const look = () => {
        // The search starts at the oldest frame, so one kept from an earlier turn wins over a
        // newer one.
        const found = this.frames.find(fits);
        if (!found) return;
        this.watchers.delete(look);
        resolve(found);
      };
      this.watchers.add(look);
      // Looks once at what was heard already. Without a match the watcher stays registered, and
      // the promise stays pending with no time limit, even after `disconnect`.
      look();
    });
  }

  /** Resolves when the session has stopped working. */
  idle(sessionId: string): Promise<StreamFrame> {
    return this.heard(
      ({ sub, sessionId: own, payload }) =>
        sub === 'running' && own === sessionId && payload?.running === false,
    );
  }
}
