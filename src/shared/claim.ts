/** How a pairing code turns into a box token, and what to say when it doesn't. */
import { recordOf } from './records.ts';
import { isValidBoxToken } from './transport.ts';

/**
 * The keys double as the failure kinds: an entry added here widens ClaimFailureKind, and fail
 * looks its message up by the same key.
 */
const FAILURE_MESSAGE = {
  wrong_code: "That code didn't work. Check it and try again.",
  rate_limited: 'Too many attempts. Wait a moment and try again.',
  invalid_response: 'Unexpected response from the server. Try again.',
  network: "Couldn't reach the server. Check the URL and try again.",
  server_error: 'The server had a problem. Try again.',
} as const;

type ClaimFailureKind = keyof typeof FAILURE_MESSAGE;

export type ClaimOutcome =
  { ok: true; boxToken: string; boxId: string } | { ok: false; kind: ClaimFailureKind; message: string };

export const fail = (kind: ClaimFailureKind): ClaimOutcome & { ok: false } => ({
  ok: false,
  kind,
  message: FAILURE_MESSAGE[kind],
});

/**
 * classifyClaimResult never returns this kind, because it starts from an HTTP status; a caller
 * that got none uses this instead.
 */
export const networkFailure = (): ClaimOutcome & { ok: false } => fail('network');

function parseClaimResponse(
  body: unknown,
): { ok: true; boxToken: string; boxId: string } | { ok: false; error: 'invalid_response' } {
  const { box_token: boxToken, box_id: boxId } = recordOf(body);
  // Both values must pass the same check: a good token beside a bad id still gives
  // invalid_response, and neither is handed on.
  return isValidBoxToken(boxToken) && isValidBoxToken(boxId)
    ? { ok: true, boxToken, boxId }
    : { ok: false, error: 'invalid_response' };
}

export function classifyClaimResult(status: number, body: unknown): ClaimOutcome {
  // The body counts only with a 200. A 201 falls through to server_error, even if it carries a
  // valid token.
  if (status === 200) {
    const claim = parseClaimResponse(body);
    return claim.ok ? claim : fail(claim.error);
  }
  if (status === 429) return fail('rate_limited');
  if (status === 400 || status === 403) return fail('wrong_code');
  return fail('server_error');
}

const PAIRING_CODE_RE = /^[0-9]{6}$/;

/** What is left of a typed or pasted code: its first six digits. */
export const normalizeCode = (raw: unknown): string =>
  String(raw ?? '')
    .replace(/[^0-9]/g, '')
    .slice(0, 6);

/**
 * Strips nothing itself: "123 456" fails here until normalizeCode has made it "123456".
 */
export const isSubmittableCode = (code: string): boolean => PAIRING_CODE_RE.test(code);
