/**
 * What several screens do with sessions that are there. Each change fails with the reason, and when the box's answer is
 * lost, it is looked for in the box's list: whoever does it again would do it twice.
 */
import type { CloseReply, CloseRequest, DirtyWorktreeQuestion } from '../../shared/box-calls.ts';
import type { Project } from '../../shared/workspace.ts';
import { type Place, resolveSessionOwner, windowAt } from '../rules/place.ts';
import { isNonEmptyText, listOf } from '../rules/values.ts';
import { boxApi } from './api.ts';
import { carryOutStep } from './carry-out.ts';
import { takeProjects } from './created-session.ts';
import { useStore } from './store/store.ts';

/** The box may list so long what it has closed. */
const LIST_LAG_MS = 10_000;

async function readProjects(): Promise<Project[]> {
  await useStore.getState().refresh();
  return useStore.getState().projects;
}

const isProject = (name: string) => (project: Project) => project.tmuxSession === name;

export interface Fork {
  sessionId: string;
  /** Null while the box doesn't list it. */
  place: Place | null;
}

/** A copy of the conversation gets a window beside its own. */
export async function forkSession(sessionId: string, { project, window }: Place, cwd: string): Promise<Fork> {
  const windowName = `fork-${window}-${Date.now().toString(36).slice(-4)}`;
  let forkId = '';
  const fork = async () => {
    const reply = await boxApi().opencodeForkSession({ sessionId, sessionName: project, windowName, cwd });
    forkId = reply.newSessionId;
    takeProjects(reply.projects, forkId);
  };
  await carryOutStep(fork, {
    reload: readProjects,
    isDone: projects => {
      const windows = projects.find(isProject(project))?.windows;
      forkId = windows?.find(({ name }) => name === windowName)?.opencodeSessionId ?? '';
      return forkId !== '';
    },
  });
  return { sessionId: forkId, place: resolveSessionOwner(useStore.getState().projects, forkId) };
}

/** Finds out whether it was closed. A window without a conversation has nothing by which it could be told from others. */
function closedIn({ project, windowIndex, expect }: CloseRequest) {
  if (windowIndex === undefined) return (projects: Project[]) => !projects.some(isProject(project));
  const sessionId = expect?.opencodeSessionId;
  return sessionId ? (projects: Project[]) => !resolveSessionOwner(projects, sessionId) : undefined;
}

/** Those whose terminals end with it, as its question says. */
function sessionsIn({ project, windowIndex, expect }: CloseRequest): string[] {
  if (windowIndex !== undefined) return expect?.opencodeSessionId ? [expect.opencodeSessionId] : [];
  const listed = useStore.getState().projects.find(isProject(project));
  return listed?.windows.flatMap(({ opencodeSessionId }) => opencodeSessionId ?? []) ?? [];
}

/** Whoever has closed what is in front goes on with the next. By then its number may be another chat's. */
function leaveFront({ project, windowIndex: window, expect }: CloseRequest): void {
  const { missingFront, leaveClosed } = useStore.getState();
  if (!expect || missingFront?.window.opencodeSessionId === expect.opencodeSessionId)
    leaveClosed({ project, window });
}

/** Closes a window or a whole project. Returns what the box has to know first, or null when it is done. */
export async function closeSession(request: CloseRequest): Promise<DirtyWorktreeQuestion | null> {
  let question: DirtyWorktreeQuestion | undefined;
  let reply: CloseReply | undefined;
  const closing = sessionsIn(request);
  const close = async () => {
    reply = await boxApi().sessionsClose(request);
    question = reply?.ok === false ? reply.needsConfirm : undefined;
    return question ? null : reply;
  };
  await carryOutStep(close, { reload: readProjects, isDone: closedIn(request) });
  if (question) return question;
  let isTold = false;
  const follow = () => {
    leaveFront(request);
    const { projects } = useStore.getState();
    if (isTold || closing.some(session => resolveSessionOwner(projects, session))) return;
    isTold = true;
    useStore.setState({ closedSessions: closing });
  };
  follow();
  setTimeout(useStore.subscribe(follow), LIST_LAG_MS);
  const { pushAppToast } = useStore.getState();
  const { notice, warnings } = { notice: undefined, warnings: [], ...reply };
  if (notice) pushAppToast({ tone: 'info', message: notice });
  for (const message of listOf(warnings).filter(isNonEmptyText)) pushAppToast({ tone: 'error', message });
  return null;
}

export const renameWindow = (place: Place, newName: string): Promise<void> =>
  carryOutStep(
    () => boxApi().tmuxRenameWindow({ sessionName: place.project, windowIndex: place.window, newName }),
    { reload: readProjects, isDone: projects => windowAt(projects, place)?.window.name === newName },
  );

/** The box may make another name of it. */
export const renameProject = (oldName: string, newName: string): Promise<void> =>
  carryOutStep(() => boxApi().tmuxRenameSession({ oldName, newName, returnName: true }), {
    reload: readProjects,
    isDone: projects => !projects.some(isProject(oldName)),
  });
