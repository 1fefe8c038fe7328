/** Pairing: a code turns into a token, once. */
import { randomBytes } from 'node:crypto';
import { isValidBoxToken } from '../../../src/shared/transport.ts';
import type { Family } from '../core.ts';

const WRONG_CODES_BEFORE_REFUSAL = 5;
/**
 * Sixteen random bytes make 32 hex digits, for the box's id and for each token.
 */
const hex32 = () => randomBytes(16).toString('hex');

export class Pairing {
  readonly boxId = hex32();
  /** The code that the next device may claim. */
  code = '';
  readonly tokens = new Set<string>();
  private readonly reusable: boolean;
  private wrongCodes = 0;

  constructor(reusable: boolean) {
    // Has to be set before the first code is made, because `newCode` reads it.
    this.reusable = reusable;
    this.newCode();
  }

  /**
   * The remainder lies between 0 and 899999, so the code runs from 100000 to 999999 and has six
   * digits without padding.
   */
  newCode(): string {
    // One that may be used again has been printed, and stays.
    if (!this.reusable || !this.code) this.code = String(100_000 + (randomBytes(4).readUInt32BE() % 900_000));
    // Asking for a code also lifts the refusal, even when a reusable code stays the same.
    this.wrongCodes = 0;
    return this.code;
  }

  newToken(): string {
    const token = hex32();
    this.tokens.add(token);
    return token;
  }

  family(): Family {
    return {
      calls: {
        'auth:pair': () => ({
          ok: true,
          pairingCode: this.newCode(),
          boxId: this.boxId,
          expiresAt: new Date(Date.now() + 600_000).toISOString(),
        }),
      },
      paths: {
        'POST /auth/claim': ({ json }) => {
          // Looked at before the code itself: after five wrong tries even the right one gets a
          // 429, until `newCode` resets the count.
          if (this.wrongCodes >= WRONG_CODES_BEFORE_REFUSAL)
            return { status: 429, json: { error: 'too many attempts' } };
          // The second test refuses claims while no code is open, as after a one-time code has
          // been used.
          if (json.pairing_code !== this.code || this.code === '') {
            this.wrongCodes += 1;
            return { status: 400, json: { error: 'wrong code' } };
          }
          if (!this.reusable) this.code = '';
          return { json: { box_token: this.newToken(), box_id: this.boxId } };
        },
        'DELETE /auth/revoke': ({ token }) => {
          if (!isValidBoxToken(token)) return { status: 400, json: { error: 'malformed token' } };
          // Deleting tells whether the token was there, so revoking it twice gives a 401 the
          // second time.
          return this.tokens.delete(token)
            ? { json: { ok: true } }
            : { status: 401, json: { error: 'unknown token' } };
        },
      },
    };
  }
}
