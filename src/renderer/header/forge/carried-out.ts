import { refusalIn } from '../../rules/failures.ts';

/**
 * The reply of a call that the box has carried out. Throws the reason of a refusal, and an error without a message for
 * a reply that says neither yes nor no.
 */
export function carriedOut<Reply extends { ok: boolean }>(reply: Reply): Extract<Reply, { ok: true }> {
  if (reply?.ok !== true) throw refusalIn(reply) ?? new Error();
  return reply as Extract<Reply, { ok: true }>;
}
