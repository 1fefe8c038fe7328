import { windowPinId } from '../../rules/place.ts';
import { boxApi } from '../api.ts';
import { writeSavedActiveSession } from '../preferences.ts';
import { defaultWindow } from './selectors.ts';
import type { Slice } from './slice.ts';
import type { SessionDraft } from './state.ts';
import { clearAttention } from './status-rules.ts';

const RECENT_WINDOWS_MAX = 64;

function withEntry<T>(record: Record<string, T>, key: string, value: T | null): Record<string, T> {
  const { [key]: _, ...others } = record;
  return value === null ? others : { ...others, [key]: value };
}

export const createNavigation: Slice<
  | 'setActive'
  | 'activateWindow'
  | 'createDraft'
  | 'updateDraft'
  | 'dismissDraft'
  | 'setActiveDraft'
  | 'setAutoSubmitPrompt'
  | 'setSeedPrompt'
> = (set, get) => {
  let draftSeq = 0;

  return {
    setActive({ project: name, window: wanted }) {
      const { projects, activeWindowByProject } = get();
      const project = projects.find(({ tmuxSession }) => tmuxSession === name);
      const window = wanted ?? activeWindowByProject[name] ?? defaultWindow(project) ?? 0;
      const place = { project: name, window };
      writeSavedActiveSession(place);
      const pinId = windowPinId(place);
      set(state => ({
        status: clearAttention(state.status, place),
        recentWindows: [pinId, ...state.recentWindows.filter(id => id !== pinId)].slice(
          0,
          RECENT_WINDOWS_MAX,
        ),
        activeProjectName: name,
        activeWindowByProject: { ...state.activeWindowByProject, [name]: window },
        activeDraftId: null,
        navSeq: state.navSeq + 1,
      }));
    },

    async activateWindow(place) {
      get().setActive(place);
      return boxApi().tmuxSelectWindow({ sessionName: place.project, windowIndex: place.window });
    },

    createDraft(mode) {
      draftSeq += 1;
      const id = `draft-${draftSeq}`;
      const isNewProject = mode === 'new-project';
      set(state => {
        const draft: SessionDraft = {
          id,
          mode,
          cwd: isNewProject ? '~' : '',
          wantWorktree: !isNewProject && state.worktreePerSession,
          worktreeBranch: 'worktree',
          model: state.defaultModel,
          plan: false,
          input: '',
          scratch: false,
          scratchName: '',
          scratchRoot: '',
          attachments: [],
        };
        return { drafts: [...state.drafts, draft], activeDraftId: id, navSeq: state.navSeq + 1 };
      });
      return id;
    },

    updateDraft: (id, patch) =>
      set(state => ({
        drafts: state.drafts.map(draft => (draft.id === id ? { ...draft, ...patch } : draft)),
      })),

    dismissDraft: id =>
      set(state => {
        const drafts = state.drafts.filter(draft => draft.id !== id);
        if (state.activeDraftId !== id) return { drafts };
        const next = drafts.find(({ mode }) => mode === 'new-project') ?? drafts[0];
        return { drafts, activeDraftId: next?.id ?? null };
      }),

    setActiveDraft: id => set(state => ({ activeDraftId: id, navSeq: state.navSeq + 1 })),
    setAutoSubmitPrompt: (sessionId, prompt) =>
      set(({ autoSubmitPrompts }) => ({
        autoSubmitPrompts: withEntry(autoSubmitPrompts, sessionId, prompt),
      })),
    setSeedPrompt: (sessionId, text) =>
      set(({ seedPrompts }) => ({ seedPrompts: withEntry(seedPrompts, sessionId, text) })),
  };
};
