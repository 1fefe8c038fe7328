/** The host's way to a server. Whatever the browser can reach, it reaches too. */
import { NoConnectionError, type Reply, type Request } from './request.ts';

type Way = (url: URL, request: Request) => Promise<Reply>;

let detour: Way | undefined;

/** The browser knows of proxies and authorities that the host can't ask for: it is the second way. */
export function setDetour(way: Way): void {
  detour = way;
}

/** Node's HTTP is loaded with the first request, so that the window doesn't wait for it. */
export const sendDirectly: Way = async (url, request) =>
  (await import('./send-once.ts')).sendOnce(url, request);

/** Resolves when the reply's head is here; its body is left to the caller. Rejects when no reply comes. */
export async function send(url: URL, request: Request = {}): Promise<Reply> {
  try {
    return await sendDirectly(url, request);
  } catch (error) {
    if (!(error instanceof NoConnectionError) || !detour) throw error;
    return detour(url, request).catch(() => Promise.reject(error));
  }
}
