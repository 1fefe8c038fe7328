/** What the line to the box tells: whether it has gone silent, whether the box refuses us or is too old for a call. */
import { describeError, isObj, messageOf } from './values.ts';

/** An open socket that stays silent for longer than the threshold is taken for dead. */
export const shouldForceReconnect = (
  state: string,
  lastFrameAt: number,
  now: number,
  thresholdMs: number,
): boolean => state === 'connected' && now - lastFrameAt > thresholdMs;

/** The box refuses the token: asking again won't help. */
export const isAuthError = (error: unknown): boolean =>
  isObj(error) && (error.name === 'AuthRequiredError' || error.status === 401);

export const isUnknownChannelError = (message: unknown): boolean =>
  typeof message === 'string' && message.includes('unknown rpc channel');

/** What a gateway says while the box behind it is away. */
const GATEWAY_ERROR = /http (?:502|503|504|521|522|524)\b|bad gateway|gateway timeout|origin is unreachable/i;
const BROKEN_LINE = /failed to fetch|fetch failed|load failed|network ?error|cancelled|aborted/i;

/** No answer came from the box itself: it may have got the call or not. */
export function isUnanswered(error: unknown): boolean {
  const message = messageOf(error);
  return GATEWAY_ERROR.test(message) || BROKEN_LINE.test(message);
}

/** Why something failed, or what failed and why. A browser's own words for a broken line tell a user little. */
export function failureText(error: unknown, what?: string): string {
  if (!isUnanswered(error)) return what ? describeError(error, what) : messageOf(error) || String(error);
  return what ? `${what}: no connection to your box` : 'No connection to your box';
}

/**
 * The call that starts a box's update often breaks because the box restarts: then the update is under way. The box's
 * own report that its update failed may quote a network error.
 */
export const isTransientUpdateNetworkError = (error: unknown): boolean =>
  !/self-update:/i.test(messageOf(error)) && isUnanswered(error);
