/** Configuration, projects and windows, and how clients keep up with them. */

import { countOf } from '../../../src/renderer/rules/format.ts';
import type { CreatedSession } from '../../../src/shared/box-calls.ts';
import type { Project, ProjectWindow } from '../../../src/shared/workspace.ts';
import type { Agents } from '../agents/agents.ts';
import { type Calls, type Family, findWindow, nextIndex, worktreeOf } from '../core.ts';
import { absolute } from '../state.ts';

/**
 * Trailing slashes go first, or "/projects/infra/" would come out empty instead of as "infra". The
 * root "/" does give an empty name, for which `freeName` has a fallback.
 */
const baseName = (path: string) => path.replace(/\/+$/, '').replace(/^.*\//, '');

/** "cto.enabled" reaches into the nested record. */
function setKey(record: Record<string, unknown>, path: string, value: unknown): Record<string, unknown> {
  // Takes one key off the path and recurses with the rest, copying each record on the way instead
  // of changing it. For "cto.enabled" and false, `key` is "cto" and the inner call returns a copy
  // of that record with `enabled` replaced. Where the path meets nothing, or a value that isn't an
  // object, a new record takes its place.
  const [key = '', ...rest] = path.split('.');
  if (rest.length === 0) return { ...record, [key]: value };
  const inner = typeof record[key] === 'object' && record[key] !== null ? record[key] : {};
  return { ...record, [key]: setKey(inner as Record<string, unknown>, rest.join('.'), value) };
}

/**
 * The handlers change the shared state first and then call `configChanged` or `projectsChanged`,
 * so that what clients are told already holds the change. Adding a worktree or a scratch folder
 * announces nothing. Errors thrown here reach the caller as a 500 with their message.
 */
export function workspace(agents: Agents): Family {
  const { core } = agents;
  const { state } = core;

  const projectCalled = (name: string): Project => {
    const project = state.projects.find(({ tmuxSession }) => tmuxSession === name);
    if (!project) throw new Error(`no such project: ${name}`);
    return project;
  };
  const windowAt = (name: string, at: number): ProjectWindow => {
    const window = projectCalled(name).windows.find(({ index }) => index === at);
    if (!window) throw new Error(`no such window: ${name}:${at}`);
    return window;
  };
  // Dots, colons and spaces become dashes, a run of them a single one, and a number from 2 up is
  // added until the name is free: "my app" gives "my-app", then "my-app-2". Unless a list is
  // passed, the names of the present projects count as taken.
  const freeName = (wanted: string, taken = state.projects.map(({ tmuxSession }) => tmuxSession)) => {
    const clean = wanted.replace(/[.:\s]+/g, '-') || 'project';
    let name = clean;
    for (let n = 2; taken.includes(name); n += 1) name = `${clean}-${n}`;
    return name;
  };

  /** The hint tells why the folder goes by another name than the typed one. */
  const scratchFolder = (root: string, typed: string) => {
    // "Billing: v2!" becomes "billing-v2": each run of other characters turns into one dash, and
    // then a dash at either end falls away. Input without a letter a to z or a digit leaves
    // nothing, hence "scratch".
    const wanted =
      typed
        .toLowerCase()
        .replace(/[^a-z0-9]+/g, '-')
        .replace(/^-|-$/g, '') || 'scratch';
    const taken = [...state.folders].filter(path => path.startsWith(`${absolute(root)}/`)).map(baseName);
    const name = freeName(wanted, taken);
    return { name, hint: name === wanted ? '' : `There is a ${wanted} already.` };
  };

  // Gives the project a window with a fresh session and makes it the active one. The project must
  // already be in the state, since the answer is read from there. An old box answers with the bare
  // list of projects, a newer one with the names and ids of what was made.
  const addWindow = (project: Project, name: string, cwd: string, worktreePath?: string) => {
    const session = core.createSession(cwd);
    const window: ProjectWindow = {
      index: nextIndex(project.windows),
      name,
      active: true,
      paneCurrentPath: cwd,
      opencodeSessionId: session.id,
      ...(worktreePath && { worktreePath }),
    };
    // Before the push, because the new window is already marked active and this loop would clear
    // it as well.
    for (const other of project.windows) other.active = false;
    project.windows.push(window);
    core.projectsChanged();
    const projects = core.projects();
    if (core.old) return projects;
    const created = { name: project.tmuxSession, sessionId: session.id, windowIndex: window.index, projects };
    return created satisfies CreatedSession;
  };

  // Stops each window's agent before its conversation may be deleted; windows without a known
  // session are only taken off the list. A project that loses its last window goes too, so no
  // project stays behind empty.
  const closeWindows = (project: Project, closing: ProjectWindow[], deleteConversation: boolean) => {
    for (const { opencodeSessionId } of closing) {
      const session = state.sessions.get(opencodeSessionId ?? '');
      if (!session) continue;
      agents.stop(session);
      if (deleteConversation) state.sessions.delete(session.id);
    }
    project.windows = project.windows.filter(window => !closing.includes(window));
    if (project.windows.length === 0) state.projects.splice(state.projects.indexOf(project), 1);
    core.projectsChanged();
  };

  const calls: Calls = {
    'config:get': () => state.config,
    'config:update': ({ backgroundWork: budget, ...patch }) => {
      // The budget is merged field by field, so a patch with one of its fields keeps the others.
      // The remaining keys are paths for `setKey`, which would replace the whole record.
      if (budget)
        state.config = { ...state.config, backgroundWork: { ...state.config.backgroundWork, ...budget } };
      for (const [path, value] of Object.entries(patch)) state.config = setKey(state.config, path, value);
      core.configChanged();
      return state.config;
    },
    'sync:snapshot': cursor => core.snapshot(cursor),

    'tmux:new-session': ({ nameHint, cwd, windowName, createDir }) => {
      const folder = absolute(cwd);
      if (createDir) state.folders.add(folder);
      const project: Project = {
        tmuxSession: freeName(baseName(absolute(nameHint || cwd))),
        defaultCwd: folder,
        attached: true,
        windows: [],
      };
      // The name was chosen before this push, so the project can't collide with itself.
      // `addWindow` needs it in the list, because it announces and returns the projects.
      state.projects.push(project);
      return addWindow(project, windowName, folder);
    },
    'tmux:new-window': ({ sessionName, windowName, cwd, worktreePath }) =>
      addWindow(projectCalled(sessionName), windowName, absolute(cwd), worktreePath),
    'tmux:rename-session': ({ oldName, newName }) => {
      const project = projectCalled(oldName);
      if (newName !== oldName && state.projects.some(({ tmuxSession }) => tmuxSession === newName.trim()))
        throw new Error(`There is already a project called ${newName}.`);
      project.tmuxSession = freeName(newName);
      // Pins begin with the project's name and a slash, so they have to follow the rename:
      // "infra/0" becomes "platform/0". The slash in the test keeps "infra-2/0" untouched.
      const renamed = (pin: string) =>
        pin.startsWith(`${oldName}/`) ? project.tmuxSession + pin.slice(oldName.length) : pin;
      if (state.config.pinnedWindows)
        state.config = { ...state.config, pinnedWindows: state.config.pinnedWindows.map(renamed) };
      core.projectsChanged();
      return core.old ? core.projects() : { name: project.tmuxSession };
    },
    'tmux:rename-window': ({ sessionName, windowIndex, newName }) => {
      windowAt(sessionName, windowIndex).name = newName;
      core.projectsChanged();
    },
    'tmux:select-window': ({ sessionName, windowIndex }) => {
      const chosen = windowAt(sessionName, windowIndex);
      // Read before the loop sets the flags, after which it would always be false. Choosing the
      // active window again announces nothing.
      const changed = !chosen.active;
      for (const window of projectCalled(sessionName).windows) window.active = window === chosen;
      if (changed) core.projectsChanged();
    },

    'sessions:propose-name': ({ hint, root }) => scratchFolder(root, hint),
    'project:create-scratch': ({ root, name: typed }) => {
      // Works the name out again instead of taking over the proposed one, since the folder may
      // have been taken in the meantime.
      const { name } = scratchFolder(root, typed);
      const path = `${absolute(root)}/${name}`;
      state.folders.add(path);
      // The folder is entered as its own repository, which lets the git calls below list it and
      // add worktrees to it.
      state.worktrees.push({ path, branch: 'main', repository: path });
      return { path, name };
    },
    'sessions:close-preview': ({ project, windowIndex }) => {
      const closing =
        windowIndex === undefined ? projectCalled(project).windows : [windowAt(project, windowIndex)];
      const running = closing.filter(
        ({ opencodeSessionId }) => state.sessions.get(opencodeSessionId ?? '')?.running,
      ).length;
      // Begins with a space because it follows a finished sentence: nothing for 0, " An agent is
      // still working." for 1, " 2 agents are still working." for 2.
      const stops =
        running === 0 ? '' : ` ${running === 1 ? 'An agent is' : `${running} agents are`} still working.`;
      // Compared with undefined and not by truth, since 0 is a valid window index.
      return windowIndex === undefined
        ? {
            title: `Close "${project}"?`,
            body: `This closes its ${countOf(closing.length, 'session')}. The conversations stay on your box.${stops}`,
            confirmLabel: 'Close project',
          }
        : {
            title: `Close "${closing[0]!.name}"?`,
            body: `The conversation stays on your box.${stops}`,
            confirmLabel: 'Close session',
          };
    },
    'sessions:close': ({ project: name, windowIndex, dirtyWorktree, expect, deleteConversation = false }) => {
      const project = projectCalled(name);
      const closing = windowIndex === undefined ? [...project.windows] : [windowAt(name, windowIndex)];
      const [only] = closing;
      // The caller may say which session it believes it is closing. If the window has changed
      // since, the call ends here, before anything is touched.
      if (expect && only && expect.opencodeSessionId !== only.opencodeSessionId)
        return { ok: false, error: 'This window shows another session now. Nothing was closed.' };
      // Windows without a dirty worktree yield an empty list, which `flatMap` drops. The inner
      // `dirty` is the worktree's own flag, not this list.
      const dirty = closing.flatMap(
        ({ worktreePath }) => state.worktrees.find(({ path, dirty }) => dirty && path === worktreePath) ?? [],
      );
      // The first attempt only asks and closes nothing; the caller repeats it with `dirtyWorktree`
      // set. The question names the first dirty worktree, yet "remove" applies to all that were
      // found, and any other answer keeps them.
      if (dirty[0] && !dirtyWorktree) {
        return {
          ok: false,
          needsConfirm: {
            title: 'This worktree has uncommitted changes',
            body: `${dirty[0].path} holds work on ${dirty[0].branch} that was never committed.`,
            path: dirty[0].path,
            keepLabel: 'Keep the worktree',
            removeLabel: 'Remove it',
          },
        };
      }
      if (dirtyWorktree === 'remove') state.worktrees = state.worktrees.filter(each => !dirty.includes(each));
      closeWindows(project, closing, deleteConversation);
      return { ok: true, warnings: [] };
    },
    'sessions:materialize': ({ sessionId }) => {
      // A conversation that already has a window gets that one back, so asking twice doesn't open
      // a second.
      const shown = findWindow(state, sessionId);
      if (shown) return { project: shown.project.tmuxSession, windowIndex: shown.window.index };
      const session = state.sessions.get(sessionId);
      const project = state.projects.find(
        ({ tmuxSession, defaultCwd }) =>
          tmuxSession === session?.listedIn?.project || defaultCwd === session?.directory,
      );
      if (!session || !project) return { ok: false, message: 'This conversation no longer exists.' };
      const index = nextIndex(project.windows);
      // Not active, so the window that is selected now stays selected.
      project.windows.push({
        index,
        name: session.title || 'session',
        active: false,
        paneCurrentPath: session.directory,
        opencodeSessionId: sessionId,
      });
      delete session.listedIn;
      core.projectsChanged();
      return { project: project.tmuxSession, windowIndex: index };
    },
    'sessions:window-status': () =>
      Object.fromEntries([...state.sessions].map(([id, session]) => [id, core.rollup(session)])),

    'opencode:vcs-branch': directory => worktreeOf(state, directory)?.branch ?? null,
    'git:list-worktrees': cwd => {
      // Outside a known worktree `repository` is undefined and the list comes out empty, while
      // `git:add-worktree` throws in the same case.
      const { repository } = worktreeOf(state, cwd) ?? {};
      return state.worktrees
        .filter(worktree => repository !== undefined && worktree.repository === repository)
        .map(({ path, branch }) => ({ path, branch }));
    },
    'git:add-worktree': ({ cwd, name }) => {
      const { repository } = worktreeOf(state, cwd) ?? {};
      if (!repository) throw new Error(`${cwd} is not a git repository.`);
      // The worktree lies beside its repository: "fix/login" in "/home/dev/projects/infra" gives
      // "/home/dev/projects/infra-fix-login". Only the path is rewritten; the branch keeps the
      // name as typed.
      const path = `${repository}-${name.replace(/[^\w-]+/g, '-')}`;
      state.folders.add(path);
      state.worktrees.push({ path, branch: name, repository });
      return { path };
    },
  };
  return { calls };
}
