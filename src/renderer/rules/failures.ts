/** What a failure means, and the words for it: the box refuses us, is too old for a call, or didn't answer. */
import { isObj } from './values.ts';

/** What a failure says for itself, or "". */
export const messageOf = (error: unknown): string => {
  const message = error instanceof Error || isObj(error) ? error.message : error;
  return typeof message === 'string' ? message : '';
};

export function describeError(error: unknown, fallback: string): string {
  const message = messageOf(error);
  return message ? `${fallback}: ${message}` : fallback;
}

/** The box refuses the token: asking again won't help. */
export const isAuthError = (error: unknown): boolean =>
  isObj(error) && (error.name === 'AuthRequiredError' || error.status === 401);

/** The box is too old for the call. Takes the failure or its message. */
export const isUnknownChannelError = (error: unknown): boolean =>
  /unknown rpc channel/i.test(messageOf(error));

/** What was asked of a box that has been removed since: nobody needs to hear how it ended. */
export class BoxLeftError extends Error {
  override readonly name = 'BoxLeftError';

  constructor() {
    super('The server was removed meanwhile.');
  }
}

/** What a gateway says while the box behind it is away, and a browser when a line breaks or a request is given up. */
const NO_ANSWER = [
  'http (?:499|50[234]|52[0-7]|530|59[89])\\b|bad gateway|gateway timeout|origin is unreachable',
  'failed to fetch|fetch failed|load failed|network ?error(?: when attempting to fetch resource)?',
  'cancelled|aborted|fetch is aborted|signal is aborted without reason|the user aborted a request',
  '(?:the operation|this operation|BodyStreamBuffer) was aborted',
].join('|');
const SAYS_NO_ANSWER = new RegExp(`^(?:\\w*error: |(?:http )?\\d{3} |the )?(?:${NO_ANSWER})\\W*$`, 'i');

/** No answer came from the box itself: it may have got the call or not. A refusal may quote such words among its own. */
export const isUnanswered = (error: unknown): boolean =>
  (isObj(error) && error.name === 'AbortError') || SAYS_NO_ANSWER.test(messageOf(error));

/** Why something failed, or what failed and why. A browser's own words for a broken line tell a user little. */
export function failureText(error: unknown, what?: string): string {
  if (!isUnanswered(error)) return what ? describeError(error, what) : messageOf(error) || String(error);
  return what ? `${what}: no connection to your box` : 'No connection to your box';
}

/** For a change whose answer was lost: whoever repeats it may do it twice. */
export const doubtText = (what?: string): string =>
  `${what ? `${what}: no` : 'No'} answer from your box. It may have done it all the same.`;

/**
 * The call that starts a box's update often breaks because the box restarts: then the update is under way. The box's
 * own report that its update failed may quote a network error.
 */
export const isTransientUpdateNetworkError = (error: unknown): boolean =>
  !/self-update:/i.test(messageOf(error)) && new RegExp(NO_ANSWER, 'i').test(messageOf(error));

/** A reply with `ok` false as a failure; null for any other reply. */
export function refusalIn(reply: unknown): Error | null {
  if (!isObj(reply) || reply.ok !== false) return null;
  return new Error(
    [reply.message, reply.error, reply.reason].map(messageOf).find(Boolean) ?? 'Your box refused it',
  );
}

/** The same for a failure that may have no words of its own. */
export const wordsFor = (error: unknown, fallback: string): string =>
  messageOf(error) ? failureText(error) : fallback;

/**
 * A refusal may quote the secret that was refused, line by line or as JSON. The words go on without it; one of a few
 * letters is found in any sentence, and stays.
 */
export const withoutSecret = (words: string, secret = ''): string =>
  secret
    .split(/[\r\n]+/)
    .map(line => line.trim())
    .filter(line => line.length > 5)
    .flatMap(line => [line, JSON.stringify(line).slice(1, -1)])
    .reduce((left, quoted) => left.replaceAll(quoted, '••••'), words);

/** The work, whose failure doesn't quote the secret. */
export const hidingSecret = <Result>(secret: string, work: Promise<Result>): Promise<Result> =>
  work.catch(error => {
    throw error instanceof BoxLeftError ? error : new Error(withoutSecret(messageOf(error), secret));
  });
