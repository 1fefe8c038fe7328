/** A conversation with the overseeing agent in which everything goes wrong once. */
import type { Agents } from './agents/agents.ts';
import { ctoBinding } from './answers/cto-conversation.ts';
import { workday } from './fixtures.ts';

const WHAT_COMES = `This box is having a bad day:

1. Your first send takes the place of a background delivery.
2. The second arrives, and its answer doesn't.
3. The third never arrives. Retry it after 20 s.
4. The next one meets a conversation that another device has just rebound.
5. The first time that you stop my answer, the abort's outcome stays unknown for 15 s.
`;

/** The agent is busy with a delivery of its own until `cto` is released. */
export function hardConversation(agents: Agents) {
  workday(agents);
  const { core } = agents;
  const session = core.session(ctoBinding(core).sessionId);
  core.past = Date.now() - 60_000;
  agents.ask(session, 'What will go wrong today?', [{ say: WHAT_COMES }, { hold: 'cto' }]);
  core.past = null;
  for (const text of ['The backfill is through.', 'Checks of #482 passed.', 'The nightly export failed.']) {
    const id = `dlv_${crypto.randomUUID()}`;
    core.state.ctoDesk.submissions.push({ id, origin: 'background', status: 'queued', input: { id, text } });
  }
  Object.assign(core.state.ctoAdmission, {
    mishaps: [null, 'late-answer', 'lost', null, 'rebind'],
    uncertainAborts: 1,
    cap: 3,
  });
}
