/**
 * What starting a draft's session has come to. It outlives the screen: the first project on a box draws the whole
 * window anew, and the user may look at another session meanwhile.
 */
import { createStore } from 'zustand/vanilla';
import type { SessionDraft } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { boxCapability } from '../foundation/capabilities.ts';
import { generateProjectName } from '../rules/new-session.ts';
import { failureText } from './create.ts';
import { mayStart } from './start-rules.ts';
import { keepDraft, startSession } from './start-session.ts';
import { WorkspaceSetup } from './workspace-setup.ts';

interface StartFields {
  /** Something is being made on the box. */
  sending: boolean;
  error: string | null;
  /** The user has chosen a folder, and the repositories on the box are no longer the question. */
  browsed: boolean;
}

export class DraftStart {
  readonly store = createStore<StartFields>(() => ({ sending: false, error: null, browsed: false }));
  readonly setup: WorkspaceSetup;

  constructor(private readonly draftId: string) {
    this.setup = new WorkspaceSetup(draftId);
  }

  chooseFolder(cwd: string): void {
    this.store.setState({ browsed: true });
    useStore.getState().updateDraft(this.draftId, { cwd });
  }

  startScratch = (): void =>
    useStore.getState().updateDraft(this.draftId, {
      scratch: true,
      projectName: generateProjectName(),
      scratchRoot: this.setup.fields.proposedRoot,
    });

  submit = async (): Promise<void> => {
    const { updateDraft, drafts, pushAppToast } = useStore.getState();
    const draft = drafts.find(({ id }) => id === this.draftId);
    if (!draft || !mayStart({ draft, canName, sending })) return;
    this.store.setState({ sending: true, error: null });
    updateDraft(draft.id, { submitting: true });
    try {
      await startSession(draft);
    } catch (error) {
    } finally {
    }
  };

  setUp = ...
}
