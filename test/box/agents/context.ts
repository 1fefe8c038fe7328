/** How full a session's context is, and how long its prompt cache stays warm. */
import type { ContextPayload } from '../../../src/shared/chat.ts';
import type { ModelRef } from '../../../src/shared/config.ts';
import type { BoxCore } from '../core.ts';
import type { ChatSession } from '../state.ts';

export interface StepTokens {
  input: number;
  output: number;
  reasoning: number;
  cache: { read: number; write: number };
}

/**
 * Derives both records from the tokens of the message that just ended, keeps them on the session
 * and streams them. Output and reasoning don't count towards the fill.
 */
export function tellContext(core: BoxCore, session: ChatSession, tokens: StepTokens, model: ModelRef | null) {
  const known = core.state.models.find(
    ({ providerID, id }) => providerID === model?.providerID && id === model.modelID,
  );
  // Null when no model is chosen, the box doesn't list it or it has no limit. The percentages of
  // the segments are then 0, and the total's is null.
  const limit = known?.limit?.context ?? null;
  const totalInput = tokens.input + tokens.cache.read + tokens.cache.write;
  // One decimal: 14,000 of 200,000 tokens give 70 / 10 = 7, and 1,234 give 6 / 10 = 0.6.
  const share = (count: number) => (limit ? Math.round((count / limit) * 1000) / 10 : 0);
  session.context = {
    freshInput: tokens.input,
    cacheRead: tokens.cache.read,
    cacheWrite: tokens.cache.write,
    totalInput,
    pct: limit && Math.round((totalInput / limit) * 100),
    hasLimit: limit !== null,
    segments: [
      { kind: 'cacheRead', pct: share(tokens.cache.read), tokens: tokens.cache.read },
      { kind: 'cacheWrite', pct: share(tokens.cache.write), tokens: tokens.cache.write },
      { kind: 'fresh', pct: share(tokens.input), tokens: tokens.input },
    ],
    limit,
    model,
    basis: 'last-used',
  } satisfies ContextPayload;
  // Any setting but "1h" means five minutes, counted from now.
  const ttlMs = core.state.config.cacheTtl === '1h' ? 3_600_000 : 300_000;
  const lastCompleted = core.now();
  session.cache = { staleAt: lastCompleted + ttlMs, lastCompleted, staleTokens: totalInput, ttlMs };
  core.stream(session.id, 'context', session.context);
  core.stream(session.id, 'cache', session.cache);
}
