/** A request of the host's that the browser makes for it, in a window's isolated world. */
import { Readable } from 'node:stream';
import type { Reply, Request } from '../net/request.ts';
import type { ChromiumWindow } from './window.ts';

/**
 * Counted over all windows, so no two requests share an id, and a late endFetch can't end another
 * one's fetch.
 */
let lastId = 0;

export async function sendThroughWindow(window: ChromiumWindow, url: URL, request: Request): Promise<Reply> {
  const { method = 'GET', headers = {}, body, signal, silenceMs } = request;
  signal?.throwIfAborted();
  lastId += 1;
  const id = lastId;
  // Serves as the abort listener, the silence timer and the cleanup, so it may run more than once:
  // for an id already gone endFetch does nothing.
  const end = () => {
    signal?.removeEventListener('abort', end);
    window.inPage('endFetch', id).catch(() => {});
  };
  // Each step gets a fresh timer: with silenceMs at 5000, a reply may take a minute if no single
  // part takes over five seconds.
  const unlessSilent = <Result>(step: Promise<Result>): Promise<Result> => {
    const timer = silenceMs ? setTimeout(end, silenceMs) : undefined;
    return step.finally(() => clearTimeout(timer));
  };
  const begin = () => {
    signal?.throwIfAborted();
    return window.inPage('beginFetch', id, url.href, { method, headers, body: body?.toString() });
  };
  signal?.addEventListener('abort', end);
  try {
    const head = await unlessSilent(window.requests.admitting(url.origin, begin));
    const stream = new Readable({
      read() {
        unlessSilent(window.inPage('readFetch', id)).then(
          part => this.push(part === null ? null : Buffer.from(part, 'base64')),
          error => this.destroy(error),
        );
      },
    });
    // Destroying the stream early also closes it, which aborts the fetch in the page.
    return { ...head, body: stream.on('close', end) };
  } catch (error) {
    end();
    throw error;
  }
}
