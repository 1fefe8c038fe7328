/** The chat engine: transcripts, prompts and what waits for them, questions and permissions. */
import { annotateView } from '../../../src/renderer/demo/view/annotate.ts';
import type { Message } from '../../../src/shared/transcript.ts';
import type { Agents } from '../agents/agents.ts';
import { changeInbox, inboxOf, isSteering, titleFrom } from '../agents/session.ts';
import { type Calls, type Family, findWindow, nextIndex } from '../core.ts';
import { unblock } from '../cto-desk.ts';
import type { ChatSession, Prompt } from '../state.ts';

/** How many messages around the wanted ones are looked at, so that runs are seen whole. */
const AROUND = 100;

export function chat(agents: Agents): Family {
  const { core } = agents;
  const { state } = core;

  // Annotates the messages from one index up to, but not including, another. The context reaches
  // past both ends: for messages 150 to 160 it spans 50 to 260, cut off where the transcript ends.
  // A slice of exactly one message is flagged as single.
  const viewed = (session: ChatSession, from: number, to: number): Message[] =>
    annotateView(session.messages.slice(from, to), {
      running: session.running,
      single: to - from === 1,
      runContext: session.messages.slice(Math.max(0, from - AROUND), to + AROUND),
      ledger: { epoch: core.epoch, gen: 1, runView: id => session.runs.get(id) },
    });

  // Typed prompts and foreground commands both come in here. An agent named in a prompt stays set
  // on the session, so later prompts that name none leave it as it is.
  const accept = (prompt: Prompt) => {
    const session = core.session(prompt.sessionId);
    if (prompt.agent) session.agent = prompt.agent;
    // A new prompt lifts an earlier stop. The flag and the session's usage-stopped rows are
    // cleared, and the change is announced, before the agent receives the prompt.
    if (session.stopped) {
      session.stopped = false;
      state.usageStopped = state.usageStopped.filter(({ conversation }) => conversation !== session.id);
      core.send({ kind: 'usage-stopped.updated', payload: {} });
    }
    agents.receive(session, prompt);
  };

  const calls: Calls = {
    'opencode:messages': (sessionId, { limit, view }) => {
      const session = core.session(sessionId);
      const all = session.messages.length;
      // With 120 messages and a limit of 50 the reply starts at index 70. A limit of zero or none
      // gives the whole transcript, and one above the length is held at index 0.
      const from = limit ? Math.max(0, all - limit) : 0;
      // Only a read for viewing marks the session as seen; a plain read leaves the flag alone. The
      // flag is cleared before the status is told, so that the status goes out with the new value.
      if (view && session.unseen) {
        session.unseen = false;
        core.tellStatus(session);
      }
      return view ? viewed(session, from, all) : session.messages.slice(from);
    },
    'opencode:message': (sessionId, messageId, query) => {
      const session = core.session(sessionId);
      // The search runs from the end, so recent messages are found soonest, and if an id occurred
      // twice the later message would win.
      const at = session.messages.findLastIndex(({ info }) => info.id === messageId);
      if (at < 0) return null;
      return (query?.view ? viewed(session, at, at + 1)[0] : session.messages[at]) ?? null;
    },
    'opencode:context': sessionId => core.session(sessionId).context,
    'opencode:cache': sessionId => core.session(sessionId).cache,
    'opencode:open-stream': () => undefined,
    'opencode:close-stream': () => undefined,

    'opencode:prompt': request => accept({ ...request, messageID: request.messageID ?? core.id('msg') }),
    'opencode:run-command': ({ command, arguments: args, background, sessionId, ...request }) => {
      // A background command doesn't go through accept: it starts a job on the session and returns
      // the job's id at once. In the foreground the same command becomes an ordinary prompt that
      // also carries its name and arguments.
      if (background) {
        const job = agents.startJob(core.session(sessionId), {
          job: `/${command} ${args}`.trim(),
          plan: [[`Run /${command}`, [{ wait: 4000 }]]],
          result: `/${command} found nothing that needs you.`,
        });
        return { jobId: job.id };
      }
      // The rest of the request is spread first, so the fields named after it win over fields of
      // the same name.
      accept({
        ...request,
        sessionId,
        text: `/${command} ${args}`.trim(),
        messageID: core.id('msg'),
        command: { name: command, arguments: args },
      });
    },
    'opencode:abort': sessionId => {
      const session = core.session(sessionId);
      agents.stop(session);
      // The check waits for a later turn of the event loop, after any promise callbacks the stop
      // has queued, and reads the inbox as it stands by then. Only a steering prompt wakes the
      // agent again; other waiting prompts don't undo the abort.
      setImmediate(() => {
        if (session.inbox.waiting.some(isSteering)) agents.wake(session);
      });
    },

    'opencode:inbox': sessionId => {
      // The session bound to the overseeing agent has its own queue of submissions, so asking for
      // its inbox is an error. While nothing is bound, the comparison is with undefined and no
      // session is turned away.
      if (sessionId === core.state.ctoDesk.binding?.sessionId)
        throw new Error('the CTO admits its own sends');
      return inboxOf(core, core.session(sessionId));
    },
    'opencode:inbox-cancel': ({ sessionId, id, restore }) => {
      const session = core.session(sessionId);
      const { waiting } = session.inbox;
      const prompt = waiting.find(({ messageID }) => messageID === id);
      if (!prompt) {
        // A prompt that no longer waits is looked up in the transcript: found there it counts as
        // delivered, otherwise the id is unknown.
        const delivered = session.messages.some(({ info }) => info.id === id);
        return {
          outcome: delivered ? 'delivered' : 'unknown',
          notice: 'The agent has already read this message.',
        };
      }
      // The prompt is taken out by identity and the shorter list goes through changeInbox as a new
      // array; the old array isn't altered in place.
      changeInbox(
        core,
        session,
        waiting.filter(each => each !== prompt),
      );
      // The text comes back only if the caller asked to restore it; otherwise the reply has no
      // such field.
      return { outcome: 'cancelled', ...(restore && { restoreText: prompt.text }) };
    },
    'opencode:inbox-set-delivery': ({ sessionId, id, delivery }) => {
      const session = core.session(sessionId);
      const { waiting } = session.inbox;
      if (!waiting.some(({ messageID }) => messageID === id)) return { outcome: 'unknown' };
      // The changed prompt is a copy in the same position, so changing the delivery doesn't alter
      // the order of the queue.
      changeInbox(
        core,
        session,
        waiting.map(prompt => (prompt.messageID === id ? { ...prompt, delivery } : prompt)),
      );
      // A prompt that has just become steering gets the agent woken for it; any other delivery
      // only changes the list.
      if (delivery === 'steer') agents.wake(session);
      return { outcome: 'changed' };
    },

    'opencode:permissions': sessionId => core.session(sessionId).permissions.map(ask => ask.request),
    'opencode:permission-reply': ({ requestId, reply, sessionId }) => {
      const ask = core.session(sessionId).permissions.find(({ request }) => request.id === requestId);
      if (!ask) throw new Error('This permission request is no longer open.');
      ask.answer(reply);
      unblock(core, { sessionId });
    },
    'opencode:questions': sessionId => core.session(sessionId).questions.map(ask => ask.request),
    'opencode:question-reply': ({ requestId, answers, sessionId }) =>
      answerQuestion(sessionId, requestId, answers),
    'opencode:question-reject': ({ requestId, sessionId }) => answerQuestion(sessionId, requestId, null),

    'opencode:list-sessions': directory =>
      [...state.sessions.values()]
        .filter(session => !directory || session.directory === directory)
        .map(({ id, title, updatedAt, cost }) => ({ id, title, time: { updated: updatedAt }, cost })),
    'opencode:session-agent': sessionId => core.session(sessionId).agent,
    'opencode:generate-title': ({ instruction }) => {
      // Takes the rest of the last line that starts with "User: ". With "User: a", "Agent: b" and
      // "User: c" on three lines it is "c"; without such a line the title is made from an empty
      // string.
      const lastPrompt = [...instruction.matchAll(/^User: (.*)/gm)].at(-1)?.[1];
      return `Title: **${titleFrom(lastPrompt ?? '')}**.`;
    },
    'opencode:fork-session': ({ sessionId, sessionName, windowName, cwd }) => {
      const project = state.projects.find(({ tmuxSession }) => tmuxSession === sessionName);
      // The project is checked before a session is created, so a wrong name leaves no stray
      // session behind.
      if (!project) throw new Error(`no such project: ${sessionName}`);
      const origin = core.session(sessionId);
      const copy = core.createSession(cwd || project.defaultCwd, { title: origin.title });
      // The deep copy keeps the two transcripts apart: a message changed later in one doesn't
      // change in the other.
      copy.messages = structuredClone(origin.messages);
      project.windows.push({
        index: nextIndex(project.windows),
        name: windowName,
        active: false,
        paneCurrentPath: copy.directory,
        opencodeSessionId: copy.id,
      });
      core.projectsChanged();
      return { newSessionId: copy.id, projects: core.projects() };
    },
    'opencode:clear-session': ({ sessionName, windowIndex, cwd }) => {
      const window = state.projects
        .find(({ tmuxSession }) => tmuxSession === sessionName)
        ?.windows.find(({ index }) => index === windowIndex);
      if (!window) throw new Error('no such window');
      // The window is pointed at a new session, in the given directory or else the window's own.
      // The old session isn't removed here, so it can still be listed and searched.
      const fresh = core.createSession(cwd || window.paneCurrentPath);
      window.opencodeSessionId = fresh.id;
      core.projectsChanged();
      return { newSessionId: fresh.id };
    },
    'opencode:compact-session': sessionId => {
      const session = core.session(sessionId);
      agents.run(sessionId, compact(session));
    },
    'opencode:search-messages': ({ query, primarySessionId }) => ({
      supported: true,
      groups: [...state.sessions.values()].flatMap(session => {
        // Sessions without a hit are left out. A session shown in a window goes by the window's
        // name, any other by its title.
        const hits = searchIn(session, query);
        const label = findWindow(state, session.id)?.window.name ?? session.title;
        return hits.length > 0
          ? [{ sessionId: session.id, label, isCurrent: session.id === primarySessionId, hits }]
          : [];
      }),
    }),
  };

  // Replying and rejecting share this path, with null answers standing for a rejection. Questions
  // are looked up by requestId, whereas permission requests go by id.
  function answerQuestion(sessionId: string, requestId: string, answers: string[][] | null) {
    const ask = core.session(sessionId).questions.find(({ request }) => request.requestId === requestId);
    if (!ask) throw new Error('This question is no longer open.');
    ask.answer(answers);
  }

  // A generator that agents.run drives: it gives up control before each piece of the summary, so
  // the pieces arrive one by one between the started and ended phases.
  function* compact(session: ChatSession) {
    const tell = (phase: string, more = {}) => core.stream(session.id, 'compaction', { phase, ...more });
    tell('started', { reason: 'manual' });
    for (const text of ['The billing route is guarded. ', 'Staging is migrated. ', 'Next: the docs.']) {
      yield 500;
      tell('delta', { text });
    }
    tell('ended', { firstLine: 'The billing route is guarded.' });
    // The context is replaced by a copy with the smaller numbers, and a session without one stays
    // without. This has to come before the last stream call, which sends the context as it is
    // then.
    if (session.context) session.context = { ...session.context, totalInput: 3000, cacheRead: 0, pct: 2 };
    core.stream(session.id, 'transcriptStale');
    core.stream(session.id, 'context', session.context);
  }

  return { calls };
}

/**
 * Gives at most one hit per message, at the first place the query occurs, ignoring case. For "Is
 * Billing ok" and the query " billing " the hit is at 3: "Is " before, "Billing" as written, " ok"
 * after. A blank query finds nothing, where indexOf alone would have matched every message at 0.
 */
function searchIn({ messages }: ChatSession, query: string) {
  const wanted = query.trim().toLowerCase();
  return messages.flatMap(({ info, parts }) => {
    const text = parts.flatMap(part => (part.type === 'text' ? [part.text] : [])).join('\n');
    const at = wanted === '' ? -1 : text.toLowerCase().indexOf(wanted);
    if (at < 0) return [];
    return [
      {
        messageId: info.id,
        role: info.role,
        pre: text.slice(Math.max(0, at - 40), at),
        match: text.slice(at, at + wanted.length),
        post: text.slice(at + wanted.length, at + wanted.length + 60),
        timeCreated: info.time?.created,
      },
    ];
  });
}
