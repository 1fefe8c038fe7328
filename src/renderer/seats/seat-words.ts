/** What the page says of providers and seats, and how it reads the box's answers about them. */
import type { ProviderView } from '../../shared/box-services.ts';
import { isNonEmptyText, isObj, recordOf } from '../rules/values.ts';
import type { MaybeView, SeatPlace } from './places.ts';

const PROVIDER_LABELS = new Map([
  ['claude', 'Claude'],
  ['codex', 'OpenAI'],
  ['kimi', 'Kimi'],
]);

/**
 * An id outside the map gets its first letter raised, so 'example' reads 'Example'; an empty id
 * gives an empty label.
 */
export const providerLabel = (provider: string): string =>
  PROVIDER_LABELS.get(provider) ?? provider.charAt(0).toUpperCase() + provider.slice(1);

/** An account's only seat goes by the account's name. */
export const seatName = ({ seat, account }: SeatPlace): string =>
  account.seats.length > 1 ? `${account.label} · ${seat.label}` : account.label;

export const CLAUDE_LOGIN_COMMAND = 'claude auth login';

/**
 * The note comes in three parts so that the caller can set the command apart from the prose. A
 * null command means that `before` is the whole note and `after` is empty.
 */
export const liveSeatNoteParts = (
  provider: string,
): { before: string; command: string | null; after: string } =>
  provider === 'claude'
    ? {
        before: 'This is the login this box itself uses (the Claude CLI owns it). To sign in again, run ',
        command: CLAUDE_LOGIN_COMMAND,
        after: ' on the box and sign in with the same account.',
      }
    : {
        before: "This is the login this box itself uses; it can't be re-signed from here yet.",
        command: null,
        after: '',
      };

export const CROSS_ORG_CONFIRM_COPY = 'Conversations will re-send their history once to the new seat.';

/**
 * Null means that there is nothing to say: every status but these two is passed over in silence.
 */
export function seatStateText(status: string): string | null {
  if (status === 'expired') return 'sign-in expired';
  return status === 'signed-out' ? 'signed out' : null;
}

export const ACCOUNTS_ERROR_FALLBACK = "That didn't work. Try again.";
export const LAST_SEAT_REMOVE_REASON = 'This is the only login on this box — use Disconnect instead.';
export const SEAT_TOS_NOTE =
  "Rotating several personal subscriptions to get around one plan's limits may breach the provider's terms. Team and Enterprise seats are each licensed to a person.";

/**
 * A missing view counts as one without accounts, so the note stays away. One account and no
 * acknowledgement give true.
 */
export const needsSecondAccountNote = (view: MaybeView, acknowledged: boolean): boolean =>
  !acknowledged && Boolean(view?.accounts.length);

export function accountsFailureMessage(reply: unknown): string {
  const { message } = recordOf(reply);
  return isNonEmptyText(message) ? message : ACCOUNTS_ERROR_FALLBACK;
}

/** What an accounts action answered: the provider's new view, or what to tell the user. */
export function providerViewOrError(reply: unknown): { view: ProviderView } | { error: string } {
  // The error is looked for first, so a reply that carries both 'error' and 'provider' counts as a
  // failure.
  if (isObj(reply) && 'error' in reply) return { error: accountsFailureMessage(reply) };
  // The key 'provider' alone marks a reply as a view; its other fields aren't looked at here.
  // Anything else, null included, becomes the fallback error.
  return isObj(reply) && 'provider' in reply
    ? { view: reply as unknown as ProviderView }
    : { error: ACCOUNTS_ERROR_FALLBACK };
}
