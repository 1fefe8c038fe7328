/**
 * How far a draft's session has come. It outlives the screen: the first project on a box draws the whole window anew,
 * and the user may look at another session meanwhile.
 */

import { createStore } from 'zustand/vanilla';
import type { Worktree } from '../files/folder-paths.ts';
import { ofBox } from '../foundation/box-left.ts';
import { boxCapability } from '../foundation/capabilities.ts';
import { creationFailureText } from '../foundation/created-session.ts';
import { beginLanding } from '../foundation/landing.ts';
import { mustBeReadable } from '../foundation/readable-file.ts';
import type { SessionDraft } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { isWritten } from '../foundation/unsent.ts';
import { BoxLeftError } from '../rules/failures.ts';
import { fanOut } from './fan-out.ts';
import { generateProjectName } from './names.ts';
import { mayStart } from './start-rules.ts';
import { draftCalled, keepDraft, startSession, tellElsewhere } from './start-session.ts';
import { WorkspaceSetup } from './workspace-setup.ts';

interface StartFields {
  error: string | null;
  /** The user has chosen a folder or has something to send, so the box's repositories are no longer the question. */
  begun: boolean;
}

export class DraftStart {
  readonly store = createStore<StartFields>(() => ({ error: null, begun: false }));
  readonly setup: WorkspaceSetup;
  /** Settles when the prompt has all that was said. Null when no words are on their way. */
  private spoken: Promise<boolean> | null = null;

  constructor(readonly draftId: string) {
    this.setup = new WorkspaceSetup(draftId);
    // One from a closed chat, or from before the window was closed, has its words already.
    if (this.draft && isWritten(this.draft)) this.store.setState({ begun: true });
  }

  get draft(): SessionDraft | undefined {
    return draftCalled(this.draftId);
  }

  update = (patch: Partial<SessionDraft>): void => useStore.getState().updateDraft(this.draftId, patch);

  chooseFolder(cwd: string): void {
    this.store.setState({ begun: true });
    this.update({ cwd });
  }

  startScratch = (): void =>
    this.update({
      scratch: true,
      scratchName: generateProjectName(),
      scratchRoot: this.setup.fields.proposedRoot,
    });

  awaitWords = (areHere: Promise<boolean>): void => {
    const all = Promise.all([this.spoken, areHere]).then(ends => !ends.includes(false));
    this.spoken = all;
    void all.then(() => {
      if (this.spoken === all) this.spoken = null;
    });
  };

  submit = async (): Promise<void> => {
    const land = beginLanding();
    if (this.spoken && !(await this.hearOut(this.spoken))) return;
    const { draft } = this;
    if (!draft || !mayStart(draft, boxCapability('sessions-naming-1'))) return;
    await this.sending(draft, () => startSession(draft, land));
  };

  /** The prompt may be blank here. */
  submitFanOut = async (folder: string, worktrees: Worktree[]): Promise<void> => {
    this.chooseFolder(folder);
    if (this.spoken && !(await this.hearOut(this.spoken))) return;
    const { draft } = this;
    if (!draft || draft.submitting) return;
    if (draft.mode === 'new-project' && !boxCapability('sessions-naming-1')) return;
    await this.sending(draft, () => fanOut(draft, folder, worktrees));
  };

  /** Enter may be quicker than the words that it is to send. */
  private async hearOut(spoken: Promise<boolean>): Promise<boolean> {
    if (this.draft?.submitting) return false;
    this.update({ submitting: true });
    const areHere = await spoken;
    this.update({ submitting: false });
    const { draft } = this;
    const { error } = this.store.getState();
    // Whoever has gone elsewhere counts on it.
    if (!areHere && draft && error) this.fail(draft, error);
    return areHere;
  }

  private async sending(draft: SessionDraft, send: () => Promise<void>): Promise<void> {
    this.store.setState({ error: null });
    this.update({ submitting: true });
    try {
      // What can't be uploaded any more would leave an empty session with each try.
      for (const { file, remotePath, filename } of draft.attachments) {
        if (!file && !remotePath) throw new Error(`Failed to upload ${filename}`);
        if (!remotePath) await mustBeReadable(file);
      }
      await send();
    } catch (error) {
      if (error instanceof BoxLeftError) return;
      this.fail(draft, creationFailureText(error));
    } finally {
      this.update({ submitting: false });
    }
  }

  private fail(draft: SessionDraft, error: string): void {
    keepDraft(draft);
    this.store.setState({ error });
    tellElsewhere(draft.id, `The session wasn't started, and its draft is in the sidebar: ${error}`);
  }
}

/** By draft id. They stay, since a draft that was discarded while it was being sent may come back. */
const starts = ofBox(new Map<string, DraftStart>());

export function startOf(draftId: string): DraftStart {
  const start = starts.get(draftId) ?? new DraftStart(draftId);
  starts.set(draftId, start);
  return start;
}
