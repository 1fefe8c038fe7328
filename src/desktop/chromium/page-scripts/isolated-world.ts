/**
 * Runs beside the page in a world of its own, where alone the host can be reached. It passes on what
 * the bridge says and does for the host what only a page can do.
 */
import { LED_ON } from '../../../shared/transport.ts';
import { takeFocusBack } from './meant-keys.ts';
import { isOurPage } from './own-page.ts';
import { restCaret } from './rest-caret.ts';
import type { FromPage, IsolatedWorld } from './wire.ts';

const world = globalThis as { breloSend?: (text: string) => void; breloWorld?: IsolatedWorld };

/** Reports the user as idle from here on; the browser's own shortest time. */
const IDLE_MS = 60_000;

interface IdleDetector extends EventTarget {
  userState: 'active' | 'idle' | null;
  screenState: 'locked' | 'unlocked' | null;
  start(options: { threshold: number }): Promise<void>;
}
declare const IdleDetector: new () => IdleDetector;

async function base64(bytes: Blob): Promise<string> {
  const reader = new FileReader();
  return new Promise(resolve => {
    reader.onload = () => resolve(String(reader.result).replace(/^.*?,/, ''));
    reader.readAsDataURL(bytes);
  });
}

function connect(sendToHost: (text: string) => void): IsolatedWorld {
  /** Until the host listens. The browser may lose what is said before it has told the host of this world. */
  let unheard: string[] | null = [];
  const sendText = (text: string) => void (unheard ? unheard.push(text) : sendToHost(text));
  const send = (message: FromPage) => sendText(JSON.stringify(message));
  const files = new Map<number, File>();
  const fetches = new Map<number, { abort: AbortController; reader?: ReadableStreamDefaultReader }>();
  let port: MessagePort | undefined;
  document.addEventListener(
    'brelo-port',
    event => {
      port = (event as MessageEvent).ports[0];
      if (!port) return;
      port.onmessage = ({ data }: MessageEvent<string | { id: number; file: File }>) => {
        if (typeof data === 'string') return sendText(data);
        files.set(data.id, data.file);
        send({ kind: 'file', id: data.id });
      };
    },
    { once: true },
  );
  window.addEventListener('resize', () => send({ kind: 'resized' }));
  // A browser whose menus are cut down has lost this key too.
  window.addEventListener('keydown', event => {
    if (event.key !== 'F11' || event.defaultPrevented || event.repeat) return;
    event.preventDefault();
    send({ kind: 'full-screen-key' });
  });

  return {
    listen() {
      // The same way as all that follows, which can't overtake it then.
      for (const text of unheard ?? []) sendToHost(text);
      unheard = null;
    },
    receive: text => port?.postMessage(text),
    takeFile: id => {
      const file = files.get(id);
      files.delete(id);
      return file;
    },
    readText: () => navigator.clipboard.readText(),
    writeText: text => navigator.clipboard.writeText(text),
    async readImage() {
      const items = await navigator.clipboard.read();
      const item = items.find(({ types }) => types.includes('image/png'));
      return item ? base64(await item.getType('image/png')) : null;
    },
    chooseFile: () =>
      new Promise(resolve => {
        const input = document.createElement('input');
        input.type = 'file';
        input.onchange = () => resolve(input.files?.[0] ?? null);
        input.oncancel = () => resolve(null);
        input.click();
      }),
    async beginFetch(id, url, request) {
      const abort = new AbortController();
      fetches.set(id, { abort });
      const reply = await fetch(LED_ON + url, {
        ...request,
        redirect: 'error',
        cache: 'no-store',
        signal: abort.signal,
      });
      fetches.set(id, { abort, reader: reply.body?.getReader() });
      return { status: reply.status, headers: Object.fromEntries(reply.headers) };
    },
    async readFetch(id) {
      const running = fetches.get(id);
      // The page has been loaded anew: what has come so far is not the whole reply.
      if (!running) throw new Error('The request has ended');
      const part = await running.reader?.read();
      return part?.value ? base64(new Blob([part.value])) : null;
    },
    endFetch(id) {
      fetches.get(id)?.abort.abort();
      fetches.delete(id);
    },
    async watchUser() {
      const detector = new IdleDetector();
      detector.addEventListener('change', () =>
        send({
          kind: 'user',
          idle: detector.userState === 'idle',
          locked: detector.screenState === 'locked',
        }),
      );
      await detector.start({ threshold: IDLE_MS });
    },
    setThemeColor(color) {
      let meta = document.querySelector<HTMLMetaElement>('meta[name=theme-color]');
      if (!meta) {
        meta = document.createElement('meta');
        meta.name = 'theme-color';
        document.head.append(meta);
      }
      meta.content = color;
    },
  };
}

if (isOurPage() && world.breloSend) {
  world.breloWorld = connect(world.breloSend);
  delete world.breloSend;
  restCaret();
  takeFocusBack();
}
