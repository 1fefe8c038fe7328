/** Requests on the box's own paths: where bytes travel, and what must work while calls are refused. */
import type { BlobLike, WindowApi } from '../../shared/api.ts';
import type { ActionReply, VoiceNote } from '../../shared/box-services.ts';
import { BOX_CHANNELS } from '../../shared/channels.ts';
import { type ClaimOutcome, classifyClaimResult, networkFailure } from '../../shared/claim.ts';
import { withoutTrailingSlashes } from '../../shared/transport.ts';
import { getBreloPreload } from '../foundation/bridge.ts';
import { saveClientToken } from '../foundation/credentials.ts';
import { mustBeReadable } from '../foundation/readable-file.ts';
import { arrayBufferToBase64, base64ToBytes } from '../rules/base64.ts';
import { isObj, numOrNull, recordsIn, textIn } from '../rules/values.ts';
import { uploadLimitOf } from './limits.ts';
import { boxFetch, fetchWithTimeout, httpError, orAnswer, readRecord, replyError, rpc } from './rpc.ts';
import { normalizeUpgradeStatus } from './upgrade-status.ts';

const STATUS_TIMEOUT_MS = 5000;
const ACTION_TIMEOUT_MS = 15_000;
/** Deleting a long history takes the box minutes. */
const RECLAIM_TIMEOUT_MS = 600_000;
/**
 * Stands in both for an upload without a type and for a listed note without one.
 */
const DEFAULT_AUDIO = 'audio/webm';

/**
 * Escapes slashes too, so an id or a path stays one piece of the address: `a/b` becomes `a%2Fb`.
 */
const segment = encodeURIComponent;
/**
 * `??` falls back on a missing number but keeps a real 0.
 */
const numberOr = (value: unknown, fallback: number): number => numOrNull(value) ?? fallback;

/** The platform takes the page's blobs and files as they are, without reading them into memory first. */
const asBody = (bytes: BlobLike): BodyInit => bytes as BodyInit;

/**
 * Blobs and files have `size`; plain byte buffers have `byteLength` instead.
 */
const sizeOf = (bytes: BlobLike): number => ('size' in bytes ? bytes.size : bytes.byteLength);

/**
 * Hands back the same response with its body unread, so it can be wrapped around a request.
 */
function mustBeOk(response: Response): Response {
  if (!response.ok) throw new Error(httpError(response.status));
  return response;
}

function saveThroughBrowser(bytes: Blob, filename: string): void {
  const address = URL.createObjectURL(bytes);
  const link = document.createElement('a');
  link.href = address;
  link.download = filename;
  link.rel = 'noreferrer';
  document.body.append(link);
  link.click();
  link.remove();
  // Without this the blob would stay in memory as long as the page lives. It waits for the next
  // task so that the click can begin the download first.
  setTimeout(() => URL.revokeObjectURL(address), 0);
}

/** Turns a pairing code into the box's token. Expected failures are answers. */
async function claimAgainst(serverUrl: string, code: string): Promise<ClaimOutcome> {
  let response: Response;
  try {
    // The address comes from the caller, because the page may have no box saved yet. With
    // `redirect: 'error'` a redirect makes the fetch reject, so the code isn't carried on to
    // another address and the user gets the network answer.
    response = await fetchWithTimeout(`${withoutTrailingSlashes(serverUrl)}/auth/claim`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ pairing_code: code }),
      redirect: 'error',
    });
  } catch {
    return networkFailure();
  }
  // A body that isn't JSON becomes null, which leaves the status to classify by.
  const outcome = classifyClaimResult(response.status, await response.json().catch(() => null));
  if (outcome.ok) saveClientToken(outcome.boxToken);
  return outcome;
}

async function upgradeAction(action: 'retry' | 'rollback'): Promise<ActionReply> {
  const response = await boxFetch(`/api/upgrade/${action}`, { method: 'POST', timeoutMs: ACTION_TIMEOUT_MS });
  const reply = await readRecord(response);
  // A reply without `ok` counts as success here; only an explicit false turns a good status into a
  // failure.
  if (response.ok && reply.ok !== false) return { ok: true };
  return { ok: false, error: replyError(response.status, reply) };
}

async function reclaim(): ReturnType<WindowApi['upgradeReclaim']> {
  const response = await boxFetch('/api/upgrade/reclaim', { method: 'POST', timeoutMs: RECLAIM_TIMEOUT_MS });
  const reply = await readRecord(response);
  // Stricter than `upgradeAction`: a good status with an empty reply is a failure. A missing
  // `freedBytes` is reported as 0.
  if (response.ok && reply.ok === true) return { ok: true, freedBytes: numberOr(reply.freedBytes, 0) };
  return { ok: false, error: replyError(response.status, reply) };
}

type VoiceUpload = Parameters<WindowApi['voiceUploadNote']>[0];

async function uploadNote(input: VoiceUpload): ReturnType<WindowApi['voiceUploadNote']> {
  const { sessionId, buffer, durationMs, peaks } = input;
  const mime = input.mime || DEFAULT_AUDIO;
  // The body is the bare audio, so everything about it travels in headers, and the peaks go as
  // base64 because a header holds text. The time allowed grows with the clip: 60,000 bytes get
  // 180,000 + 60,000 = 240,000 ms.
  const response = await boxFetch(`/api/voice?session=${segment(sessionId)}`, {
    method: 'POST',
    headers: {
      'content-type': 'application/octet-stream',
      'x-mime': mime,
      'x-duration-ms': String(durationMs ?? 0),
      'x-peaks': arrayBufferToBase64(peaks),
    },
    body: asBody(buffer),
    timeoutMs: uploadLimitOf(sizeOf(buffer)),
  });
  const { status } = response;
  const reply = await readRecord(response);
  // The box has kept the clip and could not read it: with the id it can be tried again.
  if (status === 409) {
    // This has to come before the general check below, which would also catch a 409 but drop the
    // id that `retryNote` needs.
    return { ok: false, status, id: textIn(reply.id), error: textIn(reply.error) || 'Transcription failed' };
  }
  if (!response.ok) return { ok: false, status, error: replyError(status, reply) };
  // Put together from what was sent and what the box adds: the id, the transcript and the expiry.
  // `createdAt` is the page's clock, while listed notes carry the box's value.
  const note: VoiceNote = {
    id: textIn(reply.id),
    sessionId,
    transcript: textIn(reply.transcript),
    mime,
    durationMs,
    peaks,
    createdAt: Date.now(),
    expiresAt: numOrNull(reply.expiresAt),
    audioAvailable: true,
  };
  return { ok: true, note };
}

/**
 * Sends no bytes, so the limit is the plain 180,000 ms. A reply without an id keeps the one that
 * was asked for.
 */
async function retryNote(id: string): ReturnType<WindowApi['voiceRetryNote']> {
  const response = await boxFetch(`/api/voice/${segment(id)}/retry`, {
    method: 'POST',
    timeoutMs: uploadLimitOf(0),
  });
  const { status } = response;
  const reply = await readRecord(response);
  if (!response.ok) return { ok: false, status, error: replyError(status, reply) };
  return { ok: true, id: textIn(reply.id, id), transcript: textIn(reply.transcript) };
}

/**
 * Rows come unchecked, so each field has a fallback and one bad value doesn't lose the note. Audio
 * counts as available unless the box says false. The peaks are base64 here, as in the upload's
 * header.
 */
const noteOf = (row: Record<string, unknown>): VoiceNote => ({
  id: textIn(row.id),
  sessionId: textIn(row.sessionId),
  transcript: textIn(row.transcript),
  mime: textIn(row.mime, DEFAULT_AUDIO),
  durationMs: numberOr(row.durationMs, 0),
  peaks: base64ToBytes(textIn(row.peaks)),
  createdAt: numberOr(row.createdAt, 0),
  expiresAt: numOrNull(row.expiresAt),
  audioAvailable: row.audioAvailable !== false,
});

/**
 * Answers for requests that threw. Status 0 says that no HTTP status came; `as const` keeps `ok` a
 * literal, so callers can narrow on it.
 */
const unsent = (error: string) => ({ ok: false as const, status: 0, error });
const failed = (error: string) => ({ ok: false as const, error });

/**
 * `satisfies` checks the members against the API but keeps their exact types. Some answer with
 * `ok: false` and others throw, so a caller has to know which kind it uses.
 */
export const pathMembers = {
  // With an empty address the path is relative, and the claim goes to the origin that served the
  // page.
  authClaim: ({ serverUrl = '', code }) => claimAgainst(serverUrl, code),

  uploadBuffer: async ({ projectName, filename, buffer, signal }) => {
    // The name is percent-encoded because header values can't hold characters beyond Latin-1.
    // `signal` is passed on only when the caller gave one.
    const response = await boxFetch(`/api/upload?session=${segment(projectName)}`, {
      method: 'POST',
      headers: { 'x-filename': segment(filename), 'content-type': 'application/octet-stream' },
      body: asBody(buffer),
      timeoutMs: uploadLimitOf(sizeOf(buffer)),
      ...(signal && { signal: signal as AbortSignal }),
    }).catch(async error => {
      // If this check throws, its error replaces the request's; otherwise the request's own goes
      // on.
      await mustBeReadable(buffer);
      throw error;
    });
    const reply = await readRecord(response);
    // An `error` in the reply is a failure even under a good status.
    if (!response.ok || reply.error) throw new Error(replyError(response.status, reply));
    return textIn(reply.path);
  },

  agentPullFile: async remotePath => {
    // `/a/b.txt` gives `b.txt`; a path that ends in a slash gives an empty name and so `file`.
    const filename = remotePath.split('/').at(-1) || 'file';
    const bridge = getBreloPreload();
    if (bridge?.downloadFileToDownloads) {
      const saved = await bridge.downloadFileToDownloads(remotePath, filename);
      if (!saved) throw new Error('download failed');
      return saved;
    }
    const response = mustBeOk(await boxFetch(`/api/download?path=${segment(remotePath)}`));
    saveThroughBrowser(await response.blob(), filename);
    // The page isn't told where the browser puts the file, so there is no path to return.
    return '';
  },

  apiVersion: async () => {
    const response = mustBeOk(await boxFetch('/api/version', { timeoutMs: STATUS_TIMEOUT_MS }));
    const body: unknown = await response.json();
    // Anything but an object leaves all five undefined, and the texts become empty. The flat
    // `opencodeVersion` wins over the nested one. `capabilities` is left out unless it is a list,
    // so a caller can tell "not told" from "none".
    const { version, minClient, opencodeVersion, opencode, capabilities } = isObj(body) ? body : {};
    return {
      version: textIn(version),
      minClient: textIn(minClient),
      opencodeVersion: textIn(opencodeVersion, textIn(isObj(opencode) ? opencode.version : '')),
      ...(Array.isArray(capabilities) && {
        capabilities: capabilities.filter(id => typeof id === 'string'),
      }),
    };
  },

  upgradeStatus: async () => {
    const response = await boxFetch('/api/upgrade', { timeoutMs: STATUS_TIMEOUT_MS });
    // Here 404 is an answer, so it is caught before `mustBeOk` would throw.
    if (response.status === 404) return null;
    const status = normalizeUpgradeStatus(await mustBeOk(response).json());
    if (status === null) throw new Error('unrecognised upgrade status');
    return status;
  },
  upgradeRetry: () => orAnswer(upgradeAction('retry'), failed),
  upgradeRollback: () => orAnswer(upgradeAction('rollback'), failed),

  upgradeReclaimStatus: async () => {
    const response = await boxFetch('/api/upgrade/reclaim', { timeoutMs: ACTION_TIMEOUT_MS });
    if (response.status === 404) return null;
    const body: unknown = await mustBeOk(response).json();
    // `available` is the one field that can't be guessed; unknown values of the others become null
    // or 'none' below.
    if (!isObj(body) || typeof body.available !== 'boolean') throw new Error('unrecognised reclaim status');
    const { available, reason, mode, bytes, state } = body;
    return {
      available,
      reason: typeof reason === 'string' ? reason : null,
      mode: mode === 'copy' || mode === 'in-place' ? mode : null,
      bytes: numOrNull(bytes),
      state: state === 'running' || state === 'failed' || state === 'done' ? state : 'none',
    };
  },
  upgradeReclaim: () => orAnswer(reclaim(), failed),

  voiceUploadNote: input => orAnswer(uploadNote(input), unsent),
  voiceRetryNote: id => orAnswer(retryNote(id), unsent),
  // Rejects on failure, unlike the two above, since a blob leaves no room for an error.
  voiceFetchNote: async id => mustBeOk(await boxFetch(`/api/voice/${segment(id)}`)).blob(),
  voiceListNotes: async sessionId => {
    // Goes as an ordinary call on a channel, not to a path under `/api/voice`.
    const rows: unknown = await rpc(BOX_CHANNELS.voiceListNotes, { sessionId });
    return recordsIn(rows).map(noteOf);
  },
} satisfies Partial<WindowApi>;
