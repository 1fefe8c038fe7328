/** Speaks DevTools with one browser over two pipes, so that no port has to listen. */
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { CDPSession } from 'playwright-core';

/** The commands and events of one window, or of the browser itself, typed as the test library types them. */
export type Session = Pick<CDPSession, 'send' | 'on'> & {
  /** Sends a command and ignores its failure, for commands that may reach a window after it has gone. */
  tell: CDPSession['send'];
};

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

interface Answer {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

export class DevTools {
  readonly browser: Session;
  private readonly sessions = new Map<string | undefined, EventEmitter>();
  private readonly waiting = new Map<number, Answer>();
  private lastId = 0;
  private ended = false;

  constructor(
    private readonly commands: Writable,
    replies: Readable,
  ) {
    this.browser = this.session();
    // Writing to a browser that has just ended fails; its end is told by the other pipe.
    commands.on('error', () => {});
    replies.on('close', () => this.end());
    let parts: Buffer[] = [];
    replies.on('data', (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
        parts.push(chunk.subarray(start, end));
        this.take(JSON.parse(withoutUpload(Buffer.concat(parts)).toString()));
        parts = [];
        start = end + 1;
      }
      if (start < chunk.length) parts.push(chunk.subarray(start));
    });
  }

  session(sessionId?: string): Session {
    const events = new EventEmitter();
    this.sessions.set(sessionId, events);
    const send = (method: string, params: unknown = {}) =>
      new Promise<unknown>((resolve, reject) => {
        if (this.ended) throw new Error(`${method}: the browser has ended`);
        this.lastId += 1;
        this.waiting.set(this.lastId, { resolve, reject });
        this.commands.write(`${JSON.stringify({ id: this.lastId, method, params, sessionId })}\0`);
      });
    const tell = (method: string, params?: unknown) => send(method, params).catch(() => {});
    return { send, tell, on: events.on.bind(events) } as unknown as Session;
  }

  forget(sessionId: string): void {
    this.sessions.delete(sessionId);
  }

  private take(message: Message): void {
    if (message.id === undefined) {
      this.sessions.get(message.sessionId)?.emit(message.method ?? '', message.params);
      return;
    }
    const answer = this.waiting.get(message.id);
    this.waiting.delete(message.id);
    if (message.error) answer?.reject(new Error(message.error.message));
    else answer?.resolve(message.result);
  }

  private end(): void {
    this.ended = true;
    for (const { reject } of this.waiting.values()) reject(new Error('The browser has ended'));
    this.waiting.clear();
  }
}

const LARGE = 1 << 20;

/**
 * A paused request brings its whole body along, twice, and once more with its reply. Then nobody here reads
 * it any more, and that of a large upload would outgrow what a string can hold.
 */
function withoutUpload(message: Buffer): Buffer {
  if (message.length < LARGE || !message.subarray(0, 100).includes('"Fetch.requestPaused"')) return message;
  // Quotes within a text are escaped, so these can only be keys.
  const from = message.indexOf(',"postData');
  const to = message.indexOf(',"initialPriority":', from);
  if (from === -1 || !message.includes(',"responseStatusCode":', to)) return message;
  return Buffer.concat([message.subarray(0, from), message.subarray(to)]);
}
