/** Signing in to model providers with a code that is typed in elsewhere. */
import { formatElapsedClock } from '../../rules/format.ts';

/** The code inside a provider's instructions: "Enter code: ABCD-1234". */
export const parseDeviceCode = (instructions: string | null | undefined): string | null =>
  /\bcode[:\s]+([a-z0-9]+-[a-z0-9]+)/i.exec(instructions ?? '')?.[1] ?? null;

/** Sends the user to the provider's own words when no code could be read from them. */
export const deviceCodeFallback = (instructions: string | null | undefined): string | null =>
  instructions?.trim() && !parseDeviceCode(instructions)
    ? 'The code is in the message below — copy it from there.'
    : null;

export function deviceAuthErrorMessage(code: string | null | undefined): string {
  if (code === 'expired') return 'The sign-in code expired. Try again.';
  if (code === 'not_started') return "Sign-in didn't start. Try again.";
  return 'Sign-in failed. Try again.';
}

/** A poll whose start isn't known never expires. */
export const isPollExpired = (startedAt: unknown, now: unknown, limitMs: unknown): boolean =>
  [startedAt, now, limitMs].every(Number.isFinite) &&
  (now as number) - (startedAt as number) >= (limitMs as number);

/** A custom provider's id, made from its name; "" when nothing of it can serve. */
export const slugifyProviderId = (name: unknown): string =>
  typeof name === 'string'
    ? name
        .toLowerCase()
        .replace(/[^a-z0-9]+/g, '-')
        .replace(/^-|-$/g, '')
    : '';

export const isKeyOnlyAuthProvider = (providerId: string): boolean => providerId === 'kimi-for-coding';

export const UNREACHABLE_TEXT = "Couldn't reach the server. Try again.";

export function formatRemaining(startedAt: number, now: number, limitMs: number): string {
  const rest = limitMs - (now - startedAt);
  return `${formatElapsedClock(Number.isFinite(rest) ? Math.ceil(rest / 1000) : 0)} remaining`;
}
