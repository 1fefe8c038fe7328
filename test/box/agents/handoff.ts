/** The box writes the prompt from which a fresh session goes on. */
import type { HandoffRecord } from '../../../src/shared/handoff.ts';
import type { BoxCore } from '../core.ts';
import type { ChatSession } from '../state.ts';

export const WRITING_MS = 2000;

/** After so long at an agent's pace. */
export const later = (core: BoxCore, ms: number, act: () => unknown) =>
  void setTimeout(act, ms * core.pace).unref();

/** Makes the change without telling of it. */
export const amend = (core: BoxCore, record: HandoffRecord, change: Partial<HandoffRecord>) =>
  Object.assign(record, change, { updatedAt: Math.max(core.now(), (record.updatedAt ?? 0) + 1) });

/**
 * Changes the record in place, then tells the clients. The frame carries neither the text nor the
 * reason, just the state and the ids.
 */
export function changeHandoff(core: BoxCore, record: HandoffRecord, change: Partial<HandoffRecord> = {}) {
  const { id, fromSessionId, successorId, state, how, disposition } = amend(core, record, change);
  core.send({ kind: 'handoff', payload: { id, fromSessionId, successorId, state, how, disposition } });
  return record;
}

/**
 * Built from the transcript alone: the user's last three texts and the agent's last one. Reasoning
 * and tool parts are left out.
 */
function promptFor({ title, messages }: ChatSession, goal: string | undefined): string {
  const said = (role: string) =>
    messages
      .filter(({ info }) => info.role === role)
      .flatMap(({ parts }) => parts.flatMap(part => (part.type === 'text' ? [part.text.trim()] : [])));
  // Joining no texts gives an empty string, not undefined, so that line falls back with `||` where
  // the others use `??`.
  return [
    `**Goal.** ${goal ?? `Go on with "${title}".`}`,
    `**Asked so far.** ${said('user').slice(-3).join(' ') || 'Nothing yet.'}`,
    `**Where it stands.** ${said('assistant').at(-1) ?? 'Nothing is done yet.'}`,
    '**Next.** Look at `git status` first, then take up what is open.',
  ].join('\n\n');
}

/** The summary model writes it, unless the conversation itself is asked to. A goal with "fail" fails once. */
export function writeHandoff(
  core: BoxCore,
  record: HandoffRecord,
  by: 'condensed' | 'in-place',
  goal?: string,
) {
  // Taken at the request, so what is said while the writing lasts doesn't get into the text.
  const text = promptFor(core.session(record.fromSessionId), goal);
  const modelID = core.state.defaultModel?.modelID;
  // Matches the whole word in any case: "Fail first" fails, "failure" doesn't. A failed outcome
  // brings no text, so the empty one set below stays.
  const outcome = /\bfail\b/i.test(goal ?? '')
    ? { state: 'failed', reason: "The model didn't answer in time." }
    : { state: 'ready', text, writer: { path: by } };
  const rewrite = { canRewrite: by === 'condensed', rewriteEstimate: { modelID, estCostUsd: 0.42 } };
  // The timer can fire only after this function has returned, so "generating" is told before the
  // outcome even at a pace of 0.
  later(core, WRITING_MS, () => changeHandoff(core, record, { ...outcome, ...rewrite }));
  return changeHandoff(core, record, { state: 'generating', text: '', reason: undefined });
}

/**
 * The state "requested" isn't sent: writing begins in the same call, so the first frame already
 * says "generating". The caller gets the very record that the box keeps and that the timer changes
 * later.
 */
export function requestHandoff(core: BoxCore, session: ChatSession, trigger: string, goal?: string) {
  const record: HandoffRecord = {
    id: core.id('hof'),
    fromSessionId: session.id,
    fromTitle: session.title,
    successorId: null,
    state: 'requested',
    trigger,
    ...(trigger === 'context' && { kind: 'auto' }),
    how: null,
    disposition: null,
    text: '',
    createdAt: core.now(),
  };
  core.state.handoffs.push(record);
  // A request by the agent is written in place and can't be rewritten; any other trigger gets the
  // condensed way.
  return writeHandoff(core, record, trigger === 'agent' ? 'in-place' : 'condensed', goal);
}
