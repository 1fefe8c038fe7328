/** The bridge's wire: through a port into the isolated world, and from there to the host. */
import type { BridgeWire } from '../../../bridge/bridge.ts';
import type { FromPage, ToPage } from './wire.ts';

/**
 * The two ends of a promise that invoke has handed out, kept until the host's message with the
 * same id arrives.
 */
interface Answer {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/**
 * The isolated world has to listen for "brelo-port" before this runs, and it takes only the first
 * port. Calls travel as JSON text; files are posted as objects, since JSON can't carry them.
 */
export function connectHost(): BridgeWire {
  const { port1: port, port2 } = new MessageChannel();
  const waiting = new Map<number, Answer>();
  // Each callback is wrapped in an object of its own, so one registered twice is called twice, and
  // removing one registration leaves the other.
  const listeners = new Map<string, Set<{ callback: (payload: never) => void }>>();
  // Weak, so that a remembered path doesn't keep its file in memory.
  const paths = new WeakMap<object, string>();
  const files = new Map<number, File>();
  // Taken at the start, so a later replacement of window.fetch doesn't affect how bytes are
  // loaded.
  const { fetch } = window;
  let lastId = 0;

  const settle = (id: number, how: (answer: Answer) => void) => {
    const answer = waiting.get(id);
    waiting.delete(id);
    if (answer) how(answer);
  };

  const tell = (channel: string, payload: unknown) => {
    // Goes over a copy, since a callback may add or remove listeners while it runs.
    for (const { callback } of [...(listeners.get(channel) ?? [])]) {
      try {
        callback(payload as never);
      } catch (error) {
        console.error(`[bridge] A listener on ${channel} threw`, error);
      }
    }
  };

  port.onmessage = async ({ data }: MessageEvent<string>) => {
    const message = JSON.parse(data) as ToPage;
    switch (message.kind) {
      case 'answer':
        return settle(message.id, ({ resolve }) => resolve(message.value));
      case 'failure':
        return settle(message.id, ({ reject }) => reject(new Error(message.message)));
      case 'bytes': {
        // The promise itself is handed to resolve, so the caller waits for the download and gets
        // its failure too.
        const bytes = fetch.call(window, message.address).then(reply => reply.arrayBuffer());
        return settle(message.id, ({ resolve }) => resolve(bytes.then(buffer => new Uint8Array(buffer))));
      }
      case 'notice':
        return tell(message.channel, message.payload);
      case 'path': {
        const file = files.get(message.id);
        files.delete(message.id);
        if (file) paths.set(file, message.path);
      }
    }
  };

  /** A file's path has to be there when somebody asks, so it is fetched as soon as the file appears. */
  const lookUp = (list: FileList | null | undefined) => {
    for (const file of list ?? []) {
      lastId += 1;
      files.set(lastId, file);
      port.postMessage({ id: lastId, file });
    }
  };
  // Capturing on the window comes before the handlers of the elements below, so the lookup is
  // under way when they run.
  window.addEventListener('drop', event => lookUp(event.dataTransfer?.files), true);
  window.addEventListener('change', event => lookUp((event.target as HTMLInputElement).files), true);

  document.dispatchEvent(new MessageEvent('brelo-port', { ports: [port2] }));

  return {
    invoke: (channel, ...args) =>
      new Promise((resolve, reject) => {
        lastId += 1;
        waiting.set(lastId, { resolve, reject });
        port.postMessage(JSON.stringify({ kind: 'ask', id: lastId, channel, args } satisfies FromPage));
      }),
    on(channel, callback) {
      const listener = { callback };
      const set = listeners.get(channel) ?? new Set();
      listeners.set(channel, set.add(listener));
      return () => set.delete(listener);
    },
    // Empty until the host's answer has come, and for a file that arrived neither by a drop nor
    // through an input.
    pathForFile: file => paths.get(file as object) ?? '',
  };
}
