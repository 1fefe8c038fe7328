/** Turns a pairing code into this desktop's pairing, and takes the pairing back. */
import type { ClaimInput, UnpairKind, UnpairOutcome } from '../shared/bridge.ts';
import { type ClaimOutcome, classifyClaimResult, networkFailure } from '../shared/claim.ts';
import type { LocalConfig } from '../shared/config.ts';
import { boxDirectUrl, isValidBoxToken, withoutTrailingSlashes } from '../shared/transport.ts';
import { boxUrl, callBox } from './box-http.ts';
import type { HostConfig } from './config.ts';

/** After this long the page has given up too, and an answer that still came must not be written. */
const CLAIM_TIMEOUT_MS = 15_000;
/** The user waits in the settings meanwhile. */
const REVOKE_TIMEOUT_MS = 15_000;

/** Trimmed text, or "" for whatever else a hand-edited file may hold. */
const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

export type PersistPairing = (
  pairing: Required<Pick<LocalConfig, 'serverUrl' | 'boxId' | 'boxToken'>>,
) => unknown;

/** A server calls itself what it likes, and a box's id is no secret: its address has to be the same, too. */
export const isSameBox = (one: Partial<LocalConfig>, other: Partial<LocalConfig>): boolean =>
  one.boxId === other.boxId && one.serverUrl === other.serverUrl;

/** Plugins may run programs here, and were allowed to one box: the next one has to be allowed anew. */
export function keepPairing(config: HostConfig): PersistPairing {
  return pairing => {
    const isOther = !isSameBox(config.current, pairing);
    const { pluginsEnabled } = config.current;
    config.commit({ ...pairing, ...(isOther && pluginsEnabled && { pluginsEnabled: false }) });
  };
}

let claims = new AbortController();

/** For a claim that begins now: aborted when the user has cancelled it, or another one was quicker. */
export const claimSignal = (): AbortSignal => claims.signal;

/** What a box still answers to the claims that are under way is not kept. */
export function cancelClaims(): void {
  claims.abort();
  claims = new AbortController();
}

export async function claimPairing(
  input: Partial<ClaimInput>,
  persist: PersistPairing,
  timeoutMs = CLAIM_TIMEOUT_MS,
): Promise<ClaimOutcome> {
  const boxId = textOf(input.boxId);
  const serverUrl = textOf(input.serverUrl) || (isValidBoxToken(boxId) ? boxDirectUrl(boxId) : '');
  if (serverUrl === '') return networkFailure();
  return claimPairingDirect(serverUrl, input.code ?? '', persist, timeoutMs);
}

async function claimPairingDirect(
  serverUrl: string,
  code: string,
  persist: PersistPairing,
  timeoutMs = CLAIM_TIMEOUT_MS,
): Promise<ClaimOutcome> {
  const address = withoutTrailingSlashes(serverUrl);
  const url = boxUrl(address, '/auth/claim');
  if (!url) return networkFailure();
  const cancelled = claimSignal();
  let outcome: ClaimOutcome;
  try {
    const reply = await callBox(url, {
      method: 'POST',
      body: { pairing_code: code },
      signal: AbortSignal.timeout(timeoutMs),
    });
    outcome = classifyClaimResult(reply.status, reply.data);
  } catch {
    return networkFailure();
  }
  if (cancelled.aborted) return networkFailure();
  if (outcome.ok) {
    cancelClaims();
    persist({ serverUrl: address, boxId: outcome.boxId, boxToken: outcome.boxToken });
  }
  return outcome;
}

const UNPAIR_MESSAGE: Record<UnpairKind, string> = {
  network: "Couldn't reach the box. The box's token will be cleared locally only — re-pair to use it again.",
  bad_request: 'The local token is malformed. Remove this box and re-pair from scratch.',
  auth_rejected: "The box rejected this device's token. Clear locally and re-pair.",
  method_not_allowed: "The box doesn't support removing boxes this way.",
  rate_limited: 'Too many attempts. Wait a moment and try again.',
  server_error: 'The box had a problem. Clear locally and try again later.',
  unexpected: 'Unexpected response from the box. Clear locally and try again.',
};

const UNPAIR_KINDS: Record<number, UnpairKind> = {
  400: 'bad_request',
  401: 'auth_rejected',
  405: 'method_not_allowed',
  429: 'rate_limited',
};

function classifyUnpairHttp(status: number | 'unreachable'): UnpairOutcome {
  if (status === 200) return { ok: true };
  const kind =
    status === 'unreachable'
      ? 'network'
      : (UNPAIR_KINDS[status] ?? (status >= 500 && status <= 599 ? 'server_error' : 'unexpected'));
  return { ok: false, kind, message: UNPAIR_MESSAGE[kind] };
}

/** Revokes this device's token at the box. */
async function unpairBox(pairing: Pick<LocalConfig, 'serverUrl' | 'boxToken'>): Promise<UnpairOutcome> {
  const serverUrl = textOf(pairing.serverUrl);
  const token = textOf(pairing.boxToken);
  // Without words: the page has its own for this case.
  if (serverUrl === '' || token === '') return { ok: false, kind: 'network', message: '' };
  const url = boxUrl(serverUrl, '/auth/revoke');
  if (!url) return classifyUnpairHttp('unreachable');
  try {
    const reply = await callBox(url, {
      method: 'DELETE',
      token,
      signal: AbortSignal.timeout(REVOKE_TIMEOUT_MS),
    });
    return classifyUnpairHttp(reply.status);
  } catch {
    return classifyUnpairHttp('unreachable');
  }
}

/** Whatever the box answers, the pairing ends here, unless another has taken its place meanwhile. */
export async function endPairing(config: HostConfig): Promise<UnpairOutcome> {
  const revoked = config.current;
  const outcome = await unpairBox(revoked);
  if (textOf(config.current.boxToken) === textOf(revoked.boxToken)) {
    config.commit({ serverUrl: '', boxId: '', boxToken: '', projects: [] });
  }
  return outcome;
}
