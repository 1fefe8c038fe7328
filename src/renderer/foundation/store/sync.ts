import type { AppConfig } from '../../../shared/config.ts';
import type { Project } from '../../../shared/workspace.ts';
import { keepSame, keepSameByKey } from '../../rules/keep-same.ts';
import { isFiniteNum, isObj } from '../../rules/values.ts';
import { boxApi, installedApi } from '../api.ts';
import { clientToken, forgetCredentials, savedServer } from '../credentials.ts';
import { readSavedActiveSession } from '../preferences.ts';
import { mirrorOf } from './config-mirror.ts';
import { followWindows } from './follow-windows.ts';
import { withoutBox } from './initial.ts';
import { readProjects } from './read-projects.ts';
import { defaultWindow } from './selectors.ts';
import type { Slice } from './slice.ts';
import {
  forgetSnapshot,
  noteReceived,
  removeSavedSnapshot,
  restoredConfig,
  schedulePersist,
} from './snapshot.ts';
import type { SessionDraft, StoreFields } from './state.ts';
import { followSessions, withLiveRuns } from './status-rules.ts';

/** This page's own pairing wins over the copy that the box keeps. */
const mergeLocalPairing = (config: AppConfig): AppConfig => ({
  ...config,
  serverUrl: savedServer() || config.serverUrl,
  boxToken: clientToken() ?? config.boxToken,
});

/** Words, files or a send under way: nothing that may vanish because a list arrived. */
const holdsWork = ({ submitting, input, attachments }: SessionDraft): boolean =>
  submitting === true || input.trim() !== '' || attachments.length > 0;

const hasWindow = (project: Project | undefined, index: number | undefined): index is number =>
  project?.windows.some(window => window.index === index) ?? false;

/** The new list with the project and the windows that are shown in it, and what is known of its sessions. */
function placeProjects(held: StoreFields, next: Project[]): Partial<StoreFields> {
  const projects = keepSameByKey(held.projects, next, project => project.tmuxSession);
  const followed = followWindows(held, projects);
  const state = { ...held, ...followed };
  const byName = new Map(projects.map(project => [project.tmuxSession, project]));

  let active = state.activeProjectName;
  let restored: number | undefined;
  if (active === null || !byName.has(active)) {
    const saved = readSavedActiveSession();
    const canRestore = saved !== null && hasWindow(byName.get(saved.project), saved.window);
    active = canRestore ? saved.project : (projects[0]?.tmuxSession ?? null);
    restored = canRestore ? saved.window : undefined;
  }

  const windows = projects.map(project => {
    const name = project.tmuxSession;
    const remembered = (name === active ? restored : undefined) ?? state.activeWindowByProject[name];
    return [name, hasWindow(project, remembered) ? remembered : (defaultWindow(project) ?? 0)];
  });

  return {
    ...followed,
    projects,
    activeProjectName: active,
    activeWindowByProject: keepSame(state.activeWindowByProject, Object.fromEntries(windows)),
    status: followSessions(state, projects),
  };
}

/** The draft that the shell opens while there are no projects goes once there are some. */
function draftsAfterFirstProject({ drafts, activeDraftId }: StoreFields): Partial<StoreFields> {
  const kept = drafts.filter(holdsWork);
  return { drafts: kept, activeDraftId: kept.some(({ id }) => id === activeDraftId) ? activeDraftId : null };
}

export const createSync: Slice<
  'refresh' | 'forgetSync' | 'applySyncPayload' | 'applyPairing' | 'clearPairing' | 'applyProjects'
> = (set, get) => {
  /** Goes up when the box changes: what the one before still answers no longer counts. */
  let pairing = 0;
  /** The configuration in use is the snapshot's, which has no credentials. */
  let lacksCredentials = false;

  /** The box sends its configuration only when that has changed since the snapshot. */
  async function readCredentials(): Promise<void> {
    const asked = pairing;
    const { groqApiKey, openaiApiKey } = mirrorOf(await boxApi().configGet());
    if (asked !== pairing || !lacksCredentials) return;
    lacksCredentials = false;
    set({ groqApiKey, openaiApiKey });
  }

  return {
    async refresh() {
      const asked = pairing;
      if (installedApi().syncSnapshot) {
        const { syncSeq, syncGen } = get();
        const payload = await boxApi().syncSnapshot({
          ...(syncSeq !== null && { sinceSeq: syncSeq }),
          ...(syncGen !== null && { sinceGen: syncGen }),
        });
        if (asked !== pairing) return;
        get().applySyncPayload(payload);
        // One that fails is made up for by the next refresh.
        if (lacksCredentials) readCredentials().catch(() => {});
      } else {
        const config = await boxApi().configGet();
        if (asked === pairing) get().applyConfig(config);
      }
    },

    forgetSync() {
      removeSavedSnapshot();
      set({ syncGen: null, syncSeq: null, projects: [], status: {}, loaded: false });
    },

    applySyncPayload({ gen, seq, changed }) {
      // Such a cursor would bar every payload after it.
      if (typeof gen !== 'string' || !isFiniteNum(seq)) throw new Error("The box's answer makes no sense.");
      const { syncGen, syncSeq } = get();
      if (gen === syncGen && (syncSeq === null || seq <= syncSeq)) return;
      noteReceived(changed);
      if (isObj(changed.config)) {
        get().applyConfig(mergeLocalPairing(changed.config));
        lacksCredentials = changed.config === restoredConfig();
      }
      if (changed.projects) get().applyProjects(changed.projects);
      set({ syncGen: gen, syncSeq: seq, ...('stale' in changed && { boxStale: Boolean(changed.stale) }) });
      schedulePersist(get);
    },

    applyPairing({ serverUrl, boxId, boxToken }) {
      pairing += 1;
      set({ serverUrl, boxId, boxToken });
    },

    clearPairing() {
      pairing += 1;
      lacksCredentials = false;
      forgetCredentials();
      forgetSnapshot();
      set(({ theme, boxSeq }) => ({ ...withoutBox(theme), boxSeq: boxSeq + 1 }));
    },

    applyProjects: list =>
      set(state => {
        if (!Array.isArray(list)) return state;
        const projects = readProjects(list);
        const placed = placeProjects(state, projects);
        return {
          ...(state.projects.length === 0 && projects.length > 0 && draftsAfterFirstProject(state)),
          ...placed,
          status: withLiveRuns({ ...state, ...placed }),
        };
      }),
  };
};
