/** What the line to the box tells: whether it has gone silent, whether the box refuses us or is too old for a call. */
import { isObj } from './values.ts';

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
