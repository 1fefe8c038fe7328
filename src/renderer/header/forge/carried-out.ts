import { refusalIn } from '../../rules/failures.ts';

/**
 * The reply of a call that the box has carried out. Throws the reason of a refusal, and `whatFailed` for a reply that
 * says neither yes nor no.
 */
export function carriedOut<Reply extends { ok: boolean }>(
  reply: Reply,
  whatFailed = '',
): Extract<Reply, { ok: true }> {
  if (reply?.ok !== true) throw refusalIn(reply) ?? new Error(whatFailed);
  return reply as Extract<Reply, { ok: true }>;
}
