/** Reads one kind of frame from the box's event stream, for as long as the host runs. */
import type { LocalConfig } from '../../shared/config.ts';
import type { BusEnvelope } from '../../shared/events.ts';
import { boxRootUrl, openBox } from '../box-http.ts';

const RECONNECT_MS = 3_000;
/** A stream without any bytes for longer than this is taken for dead. */
const STALE_MS = 45_000;
const WATCHDOG_INTERVAL_MS = 15_000;
/** Characters without the end of a frame. No frame comes near it, so something else talks to us. */
const FRAME_LIMIT = 32 * 1024 * 1024;

export interface BusOptions {
  config: () => LocalConfig;
  kind: string;
  onPayload: (payload: unknown) => unknown;
  /** Runs at every successful connection, to catch up on what was missed. */
  onConnected?: () => unknown;
}

/** Cuts a stream's text into frames, wherever its chunks begin and end. */
export class FrameCutter {
  private buffer = '';

  constructor(private readonly limit = FRAME_LIMIT) {}

  push(chunk: string): string[] {
    // What was there has been searched already, but for a line end that may be half a separator.
    let from = Math.max(0, this.buffer.length - 1);
    this.buffer += chunk;
    const frames: string[] = [];
    let start = 0;
    for (let end = this.buffer.indexOf('\n\n', from); end >= 0; end = this.buffer.indexOf('\n\n', from)) {
      frames.push(this.buffer.slice(start, end));
      start = end + 2;
      from = start;
    }
    this.buffer = this.buffer.slice(start);
    if (this.buffer.length > this.limit) throw new Error('a frame without an end');
    return frames;
  }
}

/** The frame's envelope when it is of this kind. Most frames are not, and are never parsed. */
export function readFrame(frame: string, kind: string): BusEnvelope | null {
  if (!frame.includes(`"${kind}"`)) return null;
  const line = frame.split('\n').find(one => one.startsWith('data:'));
  try {
    const envelope = JSON.parse(line?.slice('data:'.length) ?? '') as BusEnvelope | null;
    return envelope?.kind === kind ? envelope : null;
  } catch {
    return null;
  }
}

/** One listener's failure is no reason to end the stream. */
async function attempt(step: () => unknown): Promise<void> {
  try {
    await step();
  } catch (error) {
    console.error('[bus]', error);
  }
}

export function createBusConsumer({ config, kind, onPayload, onConnected }: BusOptions): { stop(): void } {
  let stopped = false;
  let connection = new AbortController();
  let reconnect: NodeJS.Timeout | undefined;
  let lastBytes = Date.now();

  async function readStream(signal: AbortSignal): Promise<void> {
    const { serverUrl, boxToken } = config();
    const url = boxRootUrl(serverUrl, '/events');
    if (!url) return;
    const reply = await openBox(url, { token: boxToken, accept: 'text/event-stream', signal });
    if (reply.status !== 200) {
      reply.body.destroy();
      return;
    }
    if (onConnected) attempt(onConnected);
    const frames = new FrameCutter();
    for await (const chunk of reply.body.setEncoding('utf8')) {
      // The desktop has been paired anew, or with no box any more.
      if (config().boxToken !== boxToken) return;
      lastBytes = Date.now();
      for (const frame of frames.push(chunk)) {
        const envelope = readFrame(frame, kind);
        if (envelope && !stopped) attempt(() => onPayload(envelope.payload));
      }
    }
  }

  async function connect(): Promise<void> {
    lastBytes = Date.now();
    connection = new AbortController();
    // Whatever ended it, the next attempt is the answer.
    await readStream(connection.signal).catch(() => {});
    if (!stopped) reconnect = setTimeout(connect, RECONNECT_MS).unref();
  }

  const watchdog = setInterval(() => {
    if (Date.now() - lastBytes <= STALE_MS) return;
    console.error('[bus] stale stream (no frames for 45s) — reconnecting');
    connection.abort();
  }, WATCHDOG_INTERVAL_MS).unref();

  connect();
  return {
    stop: () => {
      stopped = true;
      clearInterval(watchdog);
      clearTimeout(reconnect);
      connection.abort();
    },
  };
}
