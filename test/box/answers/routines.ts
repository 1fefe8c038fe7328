/** Routines and the chats' schedules. The demo's store keeps the books; here are the things that only a box can do. */
import { amend, createRoutinesStore } from '../../../src/renderer/demo/routines/store.ts';
import { ownTimeZone } from '../../../src/renderer/routines/dates.ts';
import type { MoveToChatTarget, Routine, RoutineInput } from '../../../src/shared/routines.ts';
import type { Agents } from '../agents/agents.ts';
import { startWaiting, tellRoutines } from '../agents/routine-runs.ts';
import { type BoxCore, type Family, findWindow, nextIndex } from '../core.ts';

/** Gives the session a window in the project of its folder, unless it has one. */
export function showInSidebar(core: BoxCore, sessionId: string) {
  const { projects } = core.state;
  const { directory, title } = core.session(sessionId);
  if (!findWindow(core.state, sessionId)) {
    // The last part of the path that isn't empty names the project: `/home/dev/infra/` gives
    // `infra`, and a bare `/` gives `project`. Projects are matched by this name, so two folders
    // that end alike share one.
    const tmuxSession = directory.split('/').findLast(Boolean) ?? 'project';
    let project = projects.find(each => each.tmuxSession === tmuxSession);
    if (!project) {
      project = { tmuxSession, defaultCwd: directory, attached: true, windows: [] };
      projects.push(project);
    }
    const { windows } = project;
    // Only the first window of a project becomes active, so a chat that is added later doesn't
    // take the focus from another.
    windows.push({
      index: nextIndex(windows),
      name: title,
      active: windows.length === 0,
      paneCurrentPath: directory,
      opencodeSessionId: sessionId,
    });
    core.projectsChanged();
  }
  // Looked up again because the window may have been there before or may have been added just now;
  // either way it exists at this point.
  const { project, window } = findWindow(core.state, sessionId)!;
  return { tmuxSession: project.tmuxSession, windowIndex: window.index, sessionID: sessionId };
}

export function routines(agents: Agents): Family {
  const { core } = agents;
  const { state } = core;
  // The store and the handlers below work on this one world, which is why some handlers look into
  // its runs and follow-ups themselves.
  const world = state.routines;
  const store = createRoutinesStore(world);
  // Titles come from the box's own windows; a chat without a window has none, and gets null.
  world.chatTitle = sessionId => findWindow(state, sessionId)?.window.name ?? null;

  // Wraps a change so that its news goes out, and waiting runs are started, only once it has
  // succeeded. A change that throws, at once or later, reaches the caller as a rejected promise,
  // and nothing is announced.
  const announced =
    <Args extends unknown[], Reply>(change: (...args: Args) => Promise<Reply>) =>
    async (...args: Args) => {
      const reply = await change(...args);
      tellRoutines(core);
      startWaiting(agents);
      return reply;
    };

  function checked<Input extends Partial<RoutineInput>>(input: Input): Input {
    // A patch without a schedule passes unchecked. One that has no next time is refused before the
    // store sees it. The input is handed back unchanged, so the check fits inside a call.
    if (input.cron !== undefined && world.nextOf(input.cron) === null) {
      throw new Error(`"${input.cron}" is no schedule that ever fires`);
    }
    return input;
  }

  function chatFor({ name, directory, createdFrom }: Routine, target: MoveToChatTarget) {
    if (target.type === 'session') return core.session(target.sessionID);
    if (target.type === 'origin') return core.session(createdFrom?.sessionID ?? '');
    // What remains is a new chat, made in the routine's folder under the routine's name and put in
    // the sidebar straight away.
    const chat = core.createSession(directory, { title: name });
    showInSidebar(core, chat.id);
    return chat;
  }

  // Decided by the window alone: a session that still exists but is shown nowhere leaves its
  // routine orphaned.
  const isOrphan = ({ destination }: Routine) =>
    destination.type === 'session' && !findWindow(state, destination.sessionID);

  return {
    calls: {
      'routines:summary': async () => ({
        ...(await store.summary()),
        orphaned: world.routines.filter(isOrphan),
        tz: ownTimeZone(),
      }),
      async 'routines:get'(id, query) {
        const detail = await store.get(id, query);
        // Takes the last run of this page and asks the store for what lies before it. If that run
        // has number 4, a second query looks below 4, and an empty result means there are no more.
        // An empty page asks with 0.
        const beforeSeq = detail.runs.at(-1)?.seq ?? 0;
        return { ...detail, hasMore: (await store.get(id, { ...query, beforeSeq })).runs.length > 0 };
      },
      'routines:run-get': store.runGet,
      'routines:create': announced((input: RoutineInput) => store.create(checked(input))),
      'routines:update': announced((id: string, patch: Partial<RoutineInput>) =>
        store.update(id, checked(patch)),
      ),
      'routines:delete': announced((id: string) => {
        // Only a run that has a session and no end counts as under way; one still without a
        // session doesn't stop the deletion.
        const isAtWork = world.runs.some(
          run => run.routineId === id && run.sessionID && run.endedAt === null,
        );
        if (isAtWork) throw new Error('It has a run under way');
        return store.delete(id);
      }),
      'routines:run-now': announced((id: string) => store.runNow(id)),
      'routines:mark-read': announced(store.markRead),
      'routines:memory-set': announced(store.memorySet),
      'routines:keep-in-sidebar': announced(async (runId: string) => {
        // The session has to be there before the run is marked as kept, so a refused call changes
        // nothing.
        const { sessionID } = (await store.runGet(runId)).run;
        if (!sessionID) throw new Error('This run has no session');
        amend(world.runs, runId, { keptInSidebar: true });
        return showInSidebar(core, sessionID);
      }),
      async 'routines:convert-preview'(followupId) {
        // The wait follows the box's pace: 1.5 seconds at a pace of 1, and practically none at 0.
        await new Promise(resolve => setTimeout(resolve, 1500 * core.pace));
        return store.convertPreview(followupId);
      },
      'routines:convert-commit': announced((followupId: string, input: RoutineInput) => {
        // Fetched here for its session, which is written into the new routine as its origin.
        // `chatFor` goes back to that session when the routine is later moved to its origin.
        const followup = world.followups.find(({ id }) => id === followupId);
        if (!followup) throw new Error('No follow-up with that id');
        return store.convertCommit(followupId, {
          ...checked(input),
          createdFrom: { sessionID: followup.sessionID },
        });
      }),
      'routines:move-to-chat': announced(async (id: string, target: MoveToChatTarget) => {
        const { routine, memory } = await store.get(id);
        const chat = chatFor(routine, target);
        // The chat is told what the routine remembers before the routine itself moves; a memory of
        // nothing but white space is not worth a message.
        if (memory.trim())
          agents.ask(chat, `What "${routine.name}" remembers:\n\n${memory}`, [{ say: 'Noted.\n' }]);
        // Whatever kind of target was asked for, the store gets the id of one definite session.
        return store.moveToChat(id, { type: 'session', sessionID: chat.id });
      }),
      'routines:move-to-routines': announced(store.moveBack),
      'schedule:list': async sessionId => [
        ...(await store.scheduleList(sessionId)),
        ...state.schedules.filter(({ sessionID }) => !sessionId || sessionID === sessionId),
      ],
      'schedule:delete': announced(async (id: string) => {
        // Must be worked out before the two filters below, which remove the job and would make the
        // answer false. The id may belong to a follow-up or to one of the box's schedules, so both
        // lists are searched.
        const deleted = [...world.followups, ...state.schedules].some(job => job.id === id);
        world.followups = world.followups.filter(job => job.id !== id);
        state.schedules = state.schedules.filter(job => job.id !== id);
        return { deleted };
      }),
    },
  };
}
