/** Claims the pairing code that an install has left on the box. */
import { type ClaimOutcome, networkFailure } from '../../shared/claim.ts';
import { isValidBoxToken } from '../../shared/transport.ts';
import { claimPairing, claimSignal, type PersistPairing } from '../pairing.ts';
import { execRemote, inLoginShell, MARK, markedAnswers, type Remote } from './ssh.ts';

/**
 * Reads the pairing file over ssh, checks its code and box id, then leaves the claim to
 * `claimPairing`. Failures it finds itself come back as outcomes, not exceptions.
 */
export async function mintAndClaim(
  remote: Remote,
  persist: PersistPairing,
  claimUrlOverride?: string,
): Promise<ClaimOutcome> {
  // Taken before the remote read, so that a cancel during the read is seen below, before anything
  // is claimed.
  const cancelled = claimSignal();
  const read = await execRemote(remote, inLoginShell(`echo ${MARK}; cat ~/.brelo/pairing.json`));
  if (read.code !== 0) {
    return { ok: false, kind: 'network', message: `reading pairing file failed (exit ${read.code})` };
  }
  let file: Record<string, unknown>;
  try {
    // `Object` turns a bare `null` into `{}`, so the destructuring can't throw and the field
    // checks reject it. A missing answer becomes an empty string, which fails to parse.
    file = Object(JSON.parse(markedAnswers(read.stdout)[0] ?? ''));
  } catch {
    return networkFailure();
  }
  const { pairing_code: code, box_id: boxId, serverUrl } = file;
  if (typeof code !== 'string' || !/^\d{6}$/.test(code) || !isValidBoxToken(boxId)) {
    return {
      ok: false,
      kind: 'invalid_response',
      message: 'box did not return a valid pairing code / box_id',
    };
  }
  if (cancelled.aborted) return networkFailure();
  // An empty override also falls through to the address in the file.
  const address = claimUrlOverride || (typeof serverUrl === 'string' ? serverUrl : '');
  return claimPairing({ serverUrl: address, boxId, code }, persist);
}
