import { getBreloPreload } from '../foundation/bridge.ts';

const LARGE_BYTES = 1_000_000;
/** From its load on, a frame's script answers within a few milliseconds. */
const READY_MS = 2000;
/**
 * The box takes nothing of the file any more, or has it all and doesn't answer. On a slow line it may take minutes until
 * there is room for more in what the system has ready to send.
 */
const SILENCE_MS = 10 * 60_000;

export const isLargeFile = (body: unknown): body is File => body instanceof File && body.size > LARGE_BYTES;

/**
 * A frame that shows an answer of the box, with the host's script in it. Null where there is no such script, and for a
 * box under the page's own name, whose frames the browser treats as the page.
 */
async function openSender(
  url: URL,
  givenUp: Promise<never>,
): Promise<{ port: MessagePort; close: () => void } | null> {
  if (!getBreloPreload() || url.hostname === location.hostname) return null;
  const frame = document.createElement('iframe');
  frame.hidden = true;
  frame.src = new URL('version', url).href;
  const { port1: port, port2 } = new MessageChannel();
  const ready = new Promise<boolean>(resolve => {
    port.onmessage = () => resolve(true);
    frame.onload = () => {
      frame.contentWindow?.postMessage('brelo-send-file', url.origin, [port2]);
      setTimeout(resolve, READY_MS, false);
    };
    document.body.append(frame);
  });
  let isReady = false;
  try {
    // A box that never answers never has its frame loaded.
    isReady = await Promise.race([ready, givenUp]);
  } finally {
    if (!isReady) frame.remove();
  }
  return isReady ? { port, close: () => frame.remove() } : null;
}

const failure = () => new TypeError('Failed to fetch');

/** No `Response` takes another one. */
const isUsual = (status: number): boolean => status >= 200 && status < 600;

/** A signal that gives up after a long silence. */
function createPatience(signal: AbortSignal | null | undefined) {
  const silence = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => clearTimeout(timer);
  const heard = () => {
    end();
    timer = setTimeout(() => silence.abort(), SILENCE_MS);
  };
  heard();
  return { signal: AbortSignal.any([silence.signal, ...(signal ? [signal] : [])]), heard, end };
}

type Patience = ReturnType<typeof createPatience>;

/**
 * `fetch` for a large file. The browser shows the host every reply that needs its headers, and with it the whole body
 * that the page has sent: seconds, and hundreds of megabytes. So a frame of the box's own sends it.
 */
export async function sendFile(url: string, init: RequestInit, file: File): Promise<Response> {
  const patience = createPatience(init.signal);
  try {
    return await sendWith(patience, url, init, file);
  } finally {
    patience.end();
  }
}

async function sendWith(patience: Patience, url: string, init: RequestInit, file: File): Promise<Response> {
  const { signal, heard } = patience;
  signal.throwIfAborted();
  const givenUp = new Promise<never>((_, reject) =>
    signal.addEventListener('abort', () => reject(signal.reason)),
  );
  // Without a frame nobody waits for it.
  givenUp.catch(() => {});
  const sender = await openSender(new URL(url), givenUp);
  if (!sender) return sendFromHere(patience, url, init, file);
  const { port, close } = sender;
  try {
    const answer = new Promise<Response>((resolve, reject) => {
      port.onmessage = ({ data }) => {
        if (data === 'sending') heard();
        else if (data && isUsual(data.status))
          resolve(new Response(data.text || null, { status: data.status }));
        else reject(failure());
      };
      // The frame's process has ended.
      port.addEventListener('close', () => reject(failure()));
      const { method = 'POST', headers } = init;
      port.postMessage({ url, method, headers: [...new Headers(headers)], file });
    });
    return await Promise.race([answer, givenUp]);
  } finally {
    // With the frame goes what it is still sending.
    close();
  }
}

/**
 * Sent this way, at least a file on disk stays there. The host refuses a redirect. It sees no reply of a box that lets
 * other origins in: there the browser follows it, and what comes back is not the box's answer.
 */
const sendFromHere = (
  { signal, heard }: Patience,
  url: string,
  { method = 'POST', headers }: RequestInit,
  file: File,
) =>
  new Promise<Response>((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open(method, url);
    for (const [name, value] of new Headers(headers)) request.setRequestHeader(name, value);
    request.upload.onprogress = heard;
    request.onloadend = () => {
      const { status, responseText, responseURL } = request;
      const isFromBox = responseURL === new URL(url).href;
      if (isFromBox && isUsual(status)) resolve(new Response(responseText || null, { status }));
      else reject(failure());
    };
    signal.addEventListener('abort', () => request.abort());
    request.send(file);
  });
