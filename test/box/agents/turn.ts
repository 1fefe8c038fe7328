/** An agent at work on a session: one turn after the other, until nothing waits any more. */

import type { ChatSession, Prompt } from '../state.ts';
import type { Agents, FinishedJob } from './agents.ts';
import { Reply, type Turn } from './reply.ts';
import { changeInbox, deliver, isSteering, setRunning } from './session.ts';

/** Works on the session until nothing waits that the agent should see. */
export function* work(agents: Agents, session: ChatSession, first?: Prompt): Turn {
  const { core } = agents;
  let done = false;
  setRunning(core, session, true);
  try {
    let turn = first ? answer(agents, session, first) : nextTurn(agents, session);
    while (turn) {
      yield* turn;
      turn = nextTurn(agents, session);
      core.stream(session.id, 'turnComplete', turn ? { running: true } : { complete: true });
    }
    done = true;
  } finally {
    if (!done) core.stream(session.id, 'aborted');
    setRunning(core, session, false);
  }
}

function* answer(agents: Agents, session: ChatSession, prompt: Prompt): Turn {
  deliver(agents.core, session, prompt);
  yield* new Reply(agents, session, prompt.model).play(agents.scriptFor(prompt, session));
}

/** What the user sent to steer comes first, then results of jobs, then what was to wait for the turn's end. */
function nextTurn(agents: Agents, session: ChatSession): Turn | null {
  const { waiting } = session.inbox;
  const steering = waiting.find(isSteering);
  const job = steering ? undefined : agents.finishedJob(session);
  if (job) return takeResult(agents, session, job);
  const prompt = steering ?? waiting[0];
  if (!prompt) return null;
  changeInbox(
    agents.core,
    session,
    waiting.filter(each => each !== prompt),
  );
  return answer(agents, session, prompt);
}

function* takeResult(agents: Agents, session: ChatSession, job: FinishedJob): Turn {
  const { core } = agents;
  const own = { messageID: core.id('msg'), sessionID: session.id };
  const time = { created: core.now(), completed: core.now() };
  session.messages.push({
    info: { id: own.messageID, sessionID: session.id, role: 'assistant', time, background: true },
    parts: [{ ...own, id: core.id('prt'), type: 'background-result', ...job }],
  });
  core.stream(session.id, 'messageChanged', { messageID: own.messageID });
  yield* new Reply(agents, session).play([{ say: `The job "${job.name}" is done; its result is above.` }]);
}
