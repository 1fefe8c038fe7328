/*
 * Moves the user between windows and drafts, and holds the first prompts that wait for a chat.
 * Showing a window puts it in front of whatever covered it, notes it as recent and saves it for
 * the next start a moment later. Drafts are made from one template; they either come to the front
 * at once or are only added to the list. Steps that take the user somewhere raise `navSeq`, so
 * that work begun earlier can tell that they have moved on.
 */
import { placeOf, windowPinId } from '../../rules/place.ts';
import { boxApi } from '../api.ts';
import { writeSavedActiveSession } from '../preferences.ts';
import { defaultWindow } from './selectors.ts';
import type { Slice } from './slice.ts';
import type { SessionDraft } from './state.ts';
import { clearAttention } from './status-rules.ts';

const RECENT_WINDOWS_MAX = 64;

/**
 * Null takes the entry out, and another value sets it. The held record is left as it was, and the
 * caller gets a copy either way.
 */
function withEntry<T>(record: Record<string, T>, key: string, value: T | null): Record<string, T> {
  const { [key]: _, ...others } = record;
  return value === null ? others : { ...others, [key]: value };
}

export const createNavigation: Slice<
  | 'setActive'
  | 'activateWindow'
  | 'leaveClosed'
  | 'createDraft'
  | 'offerDraft'
  | 'updateDraft'
  | 'dismissDraft'
  | 'setActiveDraft'
  | 'setAutoSubmitPrompt'
  | 'setSeedPrompt'
> = (set, get) => {
  // Shared by both ways to make a draft, so their ids never collide while this store lives. It
  // starts again with the page.
  let draftSeq = 0;

  // A draft for a new project starts in the home folder without a worktree. One inside a project
  // leaves `cwd` empty and takes the worktree setting as it is at that moment.
  const newDraft = (mode: SessionDraft['mode']): SessionDraft => {
    draftSeq += 1;
    const isNewProject = mode === 'new-project';
    const { worktreePerSession, defaultModel } = get();
    return {
      id: `draft-${draftSeq}`,
      mode,
      cwd: isNewProject ? '~' : '',
      wantWorktree: !isNewProject && worktreePerSession,
      worktreeBranch: 'worktree',
      model: defaultModel,
      plan: false,
      input: '',
      scratch: false,
      scratchName: '',
      scratchRoot: '',
      attachments: [],
    };
  };

  /** Not in the frame that shows it, of which the storage would take a part. By then it may have another place. */
  const saveActiveSoon = () =>
    setTimeout(() => {
      const { activeProjectName: project, activeWindowByProject } = get();
      const window = activeWindowByProject[project ?? ''];
      // 0 is a valid window number, so only undefined counts as none.
      if (project && window !== undefined) writeSavedActiveSession({ project, window });
    });

  return {
    setActive({ project: name, window: wanted }) {
      const { projects, activeWindowByProject } = get();
      const project = projects.find(({ tmuxSession }) => tmuxSession === name);
      // The wanted window, else the one last shown in that project, else its default. 0 is left
      // for a project that isn't in the list or has no windows. `??` lets a wanted 0 stand.
      const window = wanted ?? activeWindowByProject[name] ?? defaultWindow(project) ?? 0;
      const place = { project: name, window };
      const pinId = windowPinId(place);
      // The window moves to the head of the recent ones without standing there twice: from app/1,
      // web/0, a visit to web/0 gives web/0, app/1. The missing window and the active draft are
      // cleared because they would otherwise stay in front of the chosen one.
      set(state => ({
        status: clearAttention(state.status, place),
        recentWindows: [pinId, ...state.recentWindows.filter(id => id !== pinId)].slice(
          0,
          RECENT_WINDOWS_MAX,
        ),
        activeProjectName: name,
        activeWindowByProject: { ...state.activeWindowByProject, [name]: window },
        missingFront: null,
        activeDraftId: null,
        navSeq: state.navSeq + 1,
      }));
      saveActiveSoon();
    },

    // The store goes first, so the view doesn't wait for the box. If the box's call fails, the
    // caller gets the error and the view stays on the new window.
    async activateWindow(place) {
      get().setActive(place);
      return boxApi().tmuxSelectWindow({ sessionName: place.project, windowIndex: place.window });
    },

    leaveClosed: ({ project, window }) =>
      set(({ missingFront }) => {
        const place = missingFront && placeOf(missingFront);
        // Without a window number, any missing window of that project counts.
        const isIt = place?.project === project && (window === undefined || place.window === window);
        return isIt ? { missingFront: null } : {};
      }),

    createDraft(mode) {
      const draft = newDraft(mode);
      set(({ drafts, navSeq }) => ({
        drafts: [...drafts, draft],
        activeDraftId: draft.id,
        navSeq: navSeq + 1,
      }));
      return draft.id;
    },

    offerDraft(mode, written) {
      // What the caller has written is spread last and wins over the template.
      const draft = { ...newDraft(mode), ...written };
      set(({ drafts }) => ({ drafts: [...drafts, draft] }));
      return draft.id;
    },

    updateDraft: (id, patch) =>
      set(state => ({
        drafts: state.drafts.map(draft => (draft.id === id ? { ...draft, ...patch } : draft)),
      })),

    dismissDraft: id =>
      set(state => {
        const drafts = state.drafts.filter(draft => draft.id !== id);
        if (state.activeDraftId !== id) return { drafts };
        // A draft for a new project is preferred, else the oldest one left comes to the front.
        // With none left, the active window shows again.
        const next = drafts.find(({ mode }) => mode === 'new-project') ?? drafts[0];
        // Whoever discards it goes elsewhere, and isn't led to its session. What lies over the sessions would close.
        const navSeq = state.overlay === null ? state.navSeq + 1 : state.navSeq;
        return { drafts, activeDraftId: next?.id ?? null, navSeq };
      }),

    // Null puts the draft away without discarding it, which counts as going somewhere too.
    setActiveDraft: id => set(state => ({ activeDraftId: id, navSeq: state.navSeq + 1 })),
    setAutoSubmitPrompt: (sessionId, prompt) =>
      set(({ autoSubmitPrompts }) => ({
        autoSubmitPrompts: withEntry(autoSubmitPrompts, sessionId, prompt),
      })),
    setSeedPrompt: (sessionId, text) =>
      set(({ seedPrompts }) => ({ seedPrompts: withEntry(seedPrompts, sessionId, text) })),
  };
};
