/**
 * Sends the page's console output and some events of its own, in batches, to a log service. A build
 * without an ingest token, as this one, sends nothing and leaves the console alone.
 */
import { isObj } from '../rules/values.ts';
import { installedApi } from './api.ts';
import { readText, writeText } from './page-storage.ts';

type LogLevel = 'info' | 'warn' | 'error';
type Fields = Record<string, unknown>;

const BUILD = {
  axiomToken: import.meta.env.VITE_AXIOM_TOKEN ?? '',
  axiomDataset: 'brelo',
};
const SERVICE = import.meta.env.VITE_AXIOM_URL ?? 'https://logs.brelo.dev';

const MAX_MSG_LEN = 4000;
/** The browser refuses larger requests that are to outlive the page. */
const KEEPALIVE_MAX_BYTES = 60_000;

const DEVICE_KEY = 'brelo_log_device';
const SHARE_KEY = 'brelo_share_analytics';

interface LogTarget {
  endpoint: string;
  token: string;
}

interface LogSettings {
  axiomToken: string;
  axiomDataset: string;
  shareAnalytics?: boolean;
}

/** Nothing when the logs are to stay here. */
export function resolveAxiomConfig(
  env: Record<string, string | undefined>,
  settings: LogSettings,
): LogTarget | undefined {
  const token = env.BRELO_AXIOM_TOKEN || settings.axiomToken;
  if (settings.shareAnalytics === false || token === '') return undefined;
  const dataset = env.BRELO_AXIOM_DATASET || settings.axiomDataset;
  return { endpoint: `${SERVICE}/v1/datasets/${dataset}/ingest`, token };
}

export function getOrMintDevice(): string {
  const known = readText(DEVICE_KEY);
  if (known !== null && /^[0-9a-f]{8}$/.test(known)) return known;
  try {
    const bytes = [...crypto.getRandomValues(new Uint8Array(4))];
    const device = bytes.map(byte => byte.toString(16).padStart(2, '0')).join('');
    writeText(DEVICE_KEY, device);
    return device;
  } catch {
    return Date.now().toString(16).slice(-8);
  }
}

interface ShipperOptions extends LogTarget {
  source: string;
  device: string;
  flushMs?: number;
  maxBatch?: number;
  /** What is kept after a failed send; the oldest go first. */
  maxBuffer?: number;
}

interface LogShipper {
  log(level: LogLevel, message: string, fields?: Fields): void;
  flush(): Promise<void>;
  stop(): Promise<void>;
  pending(): number;
}

export function createLogShipper(options: ShipperOptions): LogShipper {
  const { endpoint, token, source, device, flushMs = 5000, maxBatch = 100, maxBuffer = 500 } = options;
  // Taken before the console is captured, so that its own warning isn't shipped.
  const warn = console.warn;
  /** Each event as its JSON text: one that can't be written never holds up the others. */
  let buffer: string[] = [];
  let sending = false;
  let dropped = 0;
  let warned = false;

  function log(level: LogLevel, message: string, fields?: Fields): void {
    try {
      const msg = String(message ?? '').slice(0, MAX_MSG_LEN);
      const event = { _time: new Date().toISOString(), source, device, level, msg, ...fields };
      buffer.push(JSON.stringify(event));
      if (buffer.length >= maxBatch) void flush();
    } catch {
      // Logging never gets in the page's way.
    }
  }

  async function send(body: string): Promise<boolean> {
    try {
      const response = await fetch(endpoint, {
        method: 'POST',
        headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
        body,
        keepalive: new Blob([body]).size <= KEEPALIVE_MAX_BYTES,
      });
      return response.ok;
    } catch {
      return false;
    }
  }

  async function flush(): Promise<void> {
    if (sending || buffer.length === 0) return;
    const batch = buffer;
    buffer = [];
    sending = true;
    const sent = await send(`[${batch.join(',')}]`);
    sending = false;

    if (sent) {
      const lost = dropped;
      dropped = 0;
      if (lost > 0) log('warn', 'logship dropped events', { dropped: lost });
      return;
    }
    const kept = [...batch, ...buffer];
    buffer = kept.slice(-maxBuffer);
    dropped += kept.length - buffer.length;
    if (!warned) warn('[logship] first flush failed (subsequent failures are silent)');
    warned = true;
  }

  const timer = setInterval(() => void flush(), flushMs);
  return {
    log,
    flush,
    stop: () => {
      clearInterval(timer);
      return flush();
    },
    pending: () => buffer.length,
  };
}

function textOf(value: unknown): string {
  if (value instanceof Error) return value.stack || String(value);
  if (typeof value !== 'object' || value === null) return String(value);
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

export const formatConsoleArgs = (args: unknown[]): string =>
  args.map(textOf).join(' ').slice(0, MAX_MSG_LEN);

type ConsoleMethod = ((...args: unknown[]) => void) & { __logshipWrapped?: true };

const CAPTURED = { log: 'info', warn: 'warn', error: 'error' } as const;

/** Returns a function that restores the console. */
function captureConsole(shipper: Pick<LogShipper, 'log'>): () => void {
  const target = console as unknown as Record<keyof typeof CAPTURED, ConsoleMethod>;
  if (target.log.__logshipWrapped) return () => {};

  const originals = { log: target.log, warn: target.warn, error: target.error };
  const wrap = (name: keyof typeof CAPTURED): ConsoleMethod => {
    const wrapped: ConsoleMethod = (...args) => {
      originals[name].apply(console, args);
      try {
        shipper.log(CAPTURED[name], formatConsoleArgs(args));
      } catch {
        // The line stands in the console all the same.
      }
    };
    wrapped.__logshipWrapped = true;
    return wrapped;
  };
  Object.assign(target, { log: wrap('log'), warn: wrap('warn'), error: wrap('error') });
  return () => void Object.assign(target, originals);
}

let shipper: LogShipper | undefined;

/** Logs one event from anywhere in the page. Never a secret, nor a body that may hold one. */
export function ship(level: LogLevel, message: string, fields?: Fields): void {
  shipper?.log(level, message, fields);
}

async function readShareAnalytics(): Promise<boolean> {
  try {
    const config: unknown = await installedApi().configGet!();
    const share = !isObj(config) || config.shareAnalytics !== false;
    writeText(SHARE_KEY, share ? '1' : '0');
    return share;
  } catch {
    return readText(SHARE_KEY) !== '0';
  }
}

/** Starts once a page, after the page's API has been chosen. */
export async function initRendererLogging(source: string): Promise<void> {
  if (shipper) return;
  const target = resolveAxiomConfig({}, { ...BUILD, shareAnalytics: await readShareAnalytics() });
  if (!target || shipper) return;
  const running = createLogShipper({ ...target, source, device: getOrMintDevice() });
  shipper = running;
  captureConsole(running);

  window.addEventListener('error', event => {
    const { message, filename, lineno } = event;
    ship('error', 'window error', { error: message ?? '', source_file: filename ?? '', line: lineno ?? 0 });
  });
  window.addEventListener('unhandledrejection', ({ reason }) => {
    const error = reason instanceof Error ? reason.stack || reason.message : String(reason ?? '');
    ship('error', 'unhandled rejection', { error });
  });
  window.addEventListener('online', () => ship('info', 'network online'));
  window.addEventListener('offline', () => ship('warn', 'network offline'));
  document.addEventListener('visibilitychange', () =>
    ship('info', 'visibility', { state: document.visibilityState }),
  );
  window.addEventListener('pagehide', () => void running.flush());
}
