/** Reads files on the box for showing them: never more bytes than the limit, and every failure with its reason. */
import { authHeaders, serverBase } from '../../box/rpc.ts';
import { fetchFromBox } from '../../foundation/bridge.ts';
import { clientToken } from '../../foundation/credentials.ts';
import { basename } from '../../rules/paths.ts';
import { recordOf } from '../../rules/values.ts';
import { isWithinPreviewSize, MAX_PREVIEW_BYTES, mediaKindOf, type ViewableKind } from './preview.ts';

/** A zero byte so early in a file says that it is no text. */
const BINARY_SNIFF_BYTES = 8192;

const BOX_REASONS = [
  'missing',
  'not-file',
  'permission',
  'changed',
  'too-large',
  'unavailable',
  'invalid_input',
] as const;

/** "network" is the page's own word: no reply came. */
export type PeekFailureReason = (typeof BOX_REASONS)[number] | 'network';

export type PeekResult =
  | { status: 'empty' }
  | { status: 'too-large'; size: number }
  | { status: 'media'; kind: ViewableKind; size: number }
  | { status: 'binary'; size: number }
  | { status: 'text'; text: string; size: number }
  | { status: 'failed'; reason: PeekFailureReason };

export interface PeekRequest {
  method: 'HEAD' | 'GET';
  headers: Record<string, string>;
  signal?: AbortSignal;
}

export type PeekFetch = (path: string, request: PeekRequest) => Promise<Response>;

const peekUrl = (path: string): string => `${serverBase()}/api/peek?path=${encodeURIComponent(path)}`;

const peekAtBox: PeekFetch = async (path, request) => fetchFromBox(peekUrl(path), request);
let peekFetch = peekAtBox;

/** Lets something else answer in the box's place; null brings the box back. */
export function setPeekFetch(fetcher: PeekFetch | null): void {
  peekFetch = fetcher ?? peekAtBox;
}

const ask = (method: PeekRequest['method'], path: string, signal?: AbortSignal, headers = {}) =>
  peekFetch(path, { method, headers: authHeaders(clientToken(), headers), signal });

/** A file as it comes, whatever its size. */
export const peekWhole = (path: string): Promise<Response> => ask('GET', path);

const discard = (body: { cancel(): Promise<void> } | null): void => void body?.cancel().catch(() => {});

/** For a request that got no reply. Whoever aborted it gets the abort instead. */
const unlessAborted =
  <T>(signal: AbortSignal | undefined, outcome: T) =>
  (error: unknown): T => {
    if (signal?.aborted) throw error;
    return outcome;
  };

const reasonFromStatus = (status: number): PeekFailureReason =>
  status === 404 ? 'missing' : status === 403 ? 'permission' : 'unavailable';

async function readFailure(reply: Response): Promise<PeekFailureReason> {
  const { reason } = recordOf(await reply.json().catch(() => null));
  return BOX_REASONS.find(known => known === reason) ?? reasonFromStatus(reply.status);
}

function declaredSize({ headers }: Response): number | null {
  const size = Number(headers.get('content-length') || Number.NaN);
  return Number.isFinite(size) && size >= 0 ? size : null;
}

type Refusal = { ok: false; reason: PeekFailureReason; size?: number };
type PeekHead = { ok: true; size: number | null; contentType: string | null } | Refusal;

const UNANSWERED: Refusal = { ok: false, reason: 'network' };

/** Rejects when no reply comes. */
async function peekHead(path: string, signal?: AbortSignal): Promise<PeekHead> {
  const head = await ask('HEAD', path, signal);
  if (head.ok) return { ok: true, size: declaredSize(head), contentType: head.headers.get('content-type') };
  // A reply to HEAD has no body that could name the reason.
  const probe = await ask('GET', path, signal, { range: 'bytes=0-0' }).catch(unlessAborted(signal, null));
  if (probe && !probe.ok) return { ok: false, reason: await readFailure(probe) };
  discard(probe?.body ?? null);
  return { ok: false, reason: reasonFromStatus(head.status) };
}

async function readBounded(
  reply: Response,
  maxBytes: number,
): Promise<Uint8Array<ArrayBuffer> | 'too-large'> {
  const reader = reply.body?.getReader();
  if (!reader) {
    const whole = new Uint8Array(await reply.arrayBuffer());
    return whole.length > maxBytes ? 'too-large' : whole;
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for (let read = await reader.read(); !read.done; read = await reader.read()) {
    size += read.value.length;
    if (size > maxBytes) {
      discard(reader);
      return 'too-large';
    }
    chunks.push(read.value);
  }
  const bytes = new Uint8Array(size);
  let at = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  return bytes;
}

/** Null for what is no UTF-8 text. */
function decodeText(bytes: Uint8Array): string | null {
  if (bytes.subarray(0, BINARY_SNIFF_BYTES).includes(0)) return null;
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}

async function examine(path: string, signal?: AbortSignal): Promise<PeekResult> {
  const head = await peekHead(path, signal);
  if (!head.ok) return { status: 'failed', reason: head.reason };
  const kind = mediaKindOf(head.contentType, basename(path));
  if (head.size === 0) return { status: 'empty' };
  if (head.size !== null && head.size > MAX_PREVIEW_BYTES) return { status: 'too-large', size: head.size };
  if (head.size !== null && kind) return { status: 'media', kind, size: head.size };

  const reply = await ask('GET', path, signal);
  if (!reply.ok) return { status: 'failed', reason: await readFailure(reply) };
  const bytes = await readBounded(reply, MAX_PREVIEW_BYTES);
  // Whatever size the box gave before, it was within the limit and isn't true any more.
  if (bytes === 'too-large') return { status: 'too-large', size: MAX_PREVIEW_BYTES + 1 };
  const size = bytes.length;
  if (size === 0) return { status: 'empty' };
  if (kind) return { status: 'media', kind, size };
  const text = decodeText(bytes);
  return text === null ? { status: 'binary', size } : { status: 'text', text, size };
}

/** What a file is, with its text if it is one. Rejects only when aborted. */
export const loadPeekedFile = (path: string, signal?: AbortSignal): Promise<PeekResult> =>
  examine(path, signal).catch(unlessAborted<PeekResult>(signal, { status: 'failed', reason: 'network' }));

type PeekBlob = { ok: true; blob: Blob } | Refusal;

async function download(path: string, maxBytes: number, signal?: AbortSignal): Promise<PeekBlob> {
  const reply = await ask('GET', path, signal);
  if (!reply.ok) return { ok: false, reason: await readFailure(reply) };
  const size = declaredSize(reply) ?? 0;
  if (size > maxBytes) {
    discard(reply.body);
    return { ok: false, reason: 'too-large', size };
  }
  const bytes = await readBounded(reply, maxBytes);
  if (bytes === 'too-large') return { ok: false, reason: 'too-large' };
  return { ok: true, blob: new Blob([bytes], { type: reply.headers.get('content-type') ?? '' }) };
}

/** The blob has the type that the box named: fine for pictures and films, never for a frame. Rejects only when aborted. */
export const fetchPeekBlob = (
  path: string,
  { maxBytes = MAX_PREVIEW_BYTES, signal }: { maxBytes?: number; signal?: AbortSignal } = {},
): Promise<PeekBlob> => download(path, maxBytes, signal).catch(unlessAborted(signal, UNANSWERED));

/** Asks for the size first, so that the box never begins to send what is too large. */
export async function fetchMeasuredBlob(
  path: string,
  { signal }: { signal?: AbortSignal },
): Promise<PeekBlob> {
  const head = await peekHead(path, signal).catch(unlessAborted(signal, UNANSWERED));
  if (!head.ok) return head;
  const size = head.size ?? 0;
  return isWithinPreviewSize(size)
    ? fetchPeekBlob(path, { signal })
    : { ok: false, reason: 'too-large', size };
}
