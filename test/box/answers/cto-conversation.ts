/** The overseeing agent's conversation: its binding and its admission queue. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { CtoSubmission, CtoSubmitInput } from '../../../src/shared/cto.ts';
import type { Agents } from '../agents/agents.ts';
import { work } from '../agents/turn.ts';
import type { BoxCore, Family } from '../core.ts';

/** Longer than a client waits for a send. */
const HANGS_MS = 25_000;
const RECONCILED_AFTER_MS = 15_000;
/** At an agent's pace. */
const DISPATCH_MS = 400;

/**
 * The timer is unreferenced, so a pause still pending doesn't keep the process alive.
 */
const pause = (ms: number) => sleep(ms, undefined, { ref: false });

/**
 * The first call creates the session and starts at generation 1; later calls return the same
 * binding until rebindCto replaces it.
 */
export function ctoBinding(core: BoxCore) {
  const desk = core.state.ctoDesk;
  desk.binding ??= { sessionId: core.createSession('/').id, generation: 1 };
  return desk.binding;
}

/** As another device does it. What runs is broken off; what waits goes to the new session. */
export function rebindCto(agents: Agents) {
  const { core } = agents;
  const desk = core.state.ctoDesk;
  const { sessionId, generation } = ctoBinding(core);
  // This comes before the stop, because advance turns whatever is still accepted into completed
  // once the session no longer runs.
  for (const each of desk.submissions) if (each.status === 'accepted') each.status = 'interrupted';
  // The higher generation makes admit refuse a new submission that still expects the old one.
  desk.binding = { sessionId: core.createSession('/').id, generation: generation + 1 };
  agents.stop(core.session(sessionId));
}

export function ctoConversation(agents: Agents): Family {
  const { core } = agents;
  const { ctoDesk: desk, ctoAdmission: admission } = core.state;
  // Looked up afresh on each call, since a rebind can swap the session at any time.
  const bound = () => core.session(ctoBinding(core).sessionId);
  const withStatus = (...statuses: string[]) =>
    desk.submissions.filter(({ status }) => statuses.includes(status));

  // Settles what has ended, then starts at most one queued submission. It does nothing while the
  // session runs, and starts nothing while another submission is being dispatched or interrupted,
  // so calling it too often does no harm.
  async function advance() {
    if (bound().running) return;
    for (const each of withStatus('accepted')) each.status = 'completed';
    // An interruption with an uncertain outcome is passed over here and goes on blocking the queue
    // until the timer in abort settles it.
    for (const each of withStatus('interrupt_pending')) if (!each.abortState) each.status = 'interrupted';
    if (withStatus('dispatching', 'interrupt_pending').length > 0) return;
    const waiting = withStatus('queued');
    // The oldest human submission goes first, even if background ones have waited longer.
    const next = waiting.find(({ origin }) => origin === 'human') ?? waiting[0];
    if (!next) return;
    next.status = 'dispatching';
    if (core.pace > 0) await pause(DISPATCH_MS * core.pace);
    // An interrupt during the pause may have cancelled the submission. Then nothing is run, and
    // the call at the end moves on to the next one.
    if (next.status === 'dispatching') {
      const session = bound();
      const messageID = core.id('msg');
      Object.assign(next, { status: 'accepted', messageID });
      const { text, model, attachments = [] } = next.input;
      const prompt = { sessionId: session.id, text, model, attachments, messageID };
      if (next.origin !== 'human') agents.next.unshift([{ say: 'Noted.\n' }]);
      await agents.run(session.id, work(agents, session, prompt));
    }
    void advance();
  }

  // Only queued submissions count towards the cap. With a cap of 3 and two human and one
  // background submission waiting, the background one is dropped and noted; with three human ones
  // the new submission is refused.
  function makeRoom() {
    const waiting = withStatus('queued');
    if (waiting.length < admission.cap) return;
    const delivery = waiting.find(({ origin }) => origin !== 'human');
    if (!delivery) throw new Error('the queue is at cap');
    desk.submissions.splice(desk.submissions.indexOf(delivery), 1);
    admission.dropped.push({ id: delivery.id, origin: delivery.origin, createdAt: core.now() });
  }

  function admit(input: CtoSubmitInput) {
    if (typeof input.text !== 'string') throw new Error('a submission needs a text');
    // Sending the same id and text again is accepted without queueing it twice. This comes before
    // the generation check, so a repeat still succeeds after a rebind.
    const known = desk.submissions.find(({ id }) => id === input.id);
    if (known && known.input.text !== input.text) throw new Error('that id came with a different payload');
    if (known) return;
    const { generation } = ctoBinding(core);
    // A submission that names no generation counts as meant for the current one.
    if ((input.expectedGeneration ?? generation) !== generation) throw new Error('stale generation');
    makeRoom();
    desk.submissions.push({ id: input.id, origin: 'human', status: 'queued', input });
    void advance();
  }

  function abort(running: CtoSubmission) {
    running.status = 'interrupt_pending';
    agents.stop(bound());
    // In the ordinary case the submission stays pending until advance finds the session stopped
    // and marks it interrupted.
    if (admission.uncertainAborts === 0) return;
    admission.uncertainAborts -= 1;
    Object.assign(running, { abortState: 'uncertain', abortOutcomeReason: 'abort_outcome_unknown' });
    void pause(RECONCILED_AFTER_MS).then(() => {
      running.status = 'interrupted';
      return advance();
    });
  }

  return {
    calls: {
      'cto:conversation-open': () => ctoBinding(core),
      'cto:conversation-state': () => {
        // A turn that the queue didn't start may have ended.
        void advance();
        // What is neither queued nor terminal counts as unresolved: of 6 submissions with 2 queued
        // and 3 terminal, 1 is left.
        const queued = withStatus('queued');
        const human = queued.filter(({ origin }) => origin === 'human').length;
        const terminal = withStatus('completed', 'interrupted', 'cancelled', 'failed').length;
        return {
          binding: ctoBinding(core),
          submissions: desk.submissions.map(({ input: _, ...submission }) => submission),
          counts: {
            queued: { human, background: queued.length - human },
            unresolved: desk.submissions.length - queued.length - terminal,
            terminal,
          },
          droppedByPolicy: admission.dropped,
        };
      },
      'cto:conversation-submit': async input => {
        // Each submit uses up one planned mishap. A rebind comes before admission, so an expected
        // generation is already stale; a late answer is admitted but held back; a lost one is
        // never admitted and ends in an error.
        const mishap = admission.mishaps.shift();
        if (mishap === 'rebind') rebindCto(agents);
        if (mishap !== 'lost') admit(input);
        if (mishap === 'lost' || mishap === 'late-answer') await pause(HANGS_MS);
        if (mishap === 'lost') throw new Error('gateway timeout');
        return {};
      },
      'cto:conversation-interrupt': ({ id }) => {
        const target = desk.submissions.find(each => each.id === id);
        if (!target) throw new Error('no such submission');
        // What hasn't reached the agent is cancelled at once, and an accepted turn has to be
        // aborted. Any other status is returned unchanged, so interrupting twice has no further
        // effect.
        if (target.status === 'queued' || target.status === 'dispatching') target.status = 'cancelled';
        if (target.status === 'accepted') abort(target);
        return { status: target.status };
      },
    },
  };
}
