/** Where a new session is written, for the draft it names. */
import { useEffect, useRef, useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import { attachmentOf } from '../composer/attachments.ts';
import { DropZone } from '../composer/drop-zone.tsx';
import { FolderPickerModal } from '../files/folder-picker.tsx';
import { useBoxCapability } from '../foundation/capabilities.ts';
import { Card, MeasureColumn } from '../foundation/kit/layout.tsx';
import { UpdateBoxNote } from '../foundation/kit/notes.tsx';
import type { SessionDraft } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { DraftComposer } from './draft-composer.tsx';
import { startOf } from './draft-start.ts';
import styles from './new-session-screen.module.css';
import { ZeroState } from './zero-state.tsx';

/**
 * Looks the draft up by id on each store change, and renders nothing once no draft has that id, so
 * DraftScreen can count on having one. The key makes React mount a fresh DraftScreen when draftId
 * changes. Without it, an open folder picker or the prompt ref of one draft would carry over to
 * the next.
 */
export function NewSessionScreen({ draftId }: { draftId: string }) {
  const draft = useStore(state => state.drafts.find(({ id }) => id === draftId));
  return draft ? <DraftScreen key={draftId} draft={draft} /> : null;
}

/**
 * Shows one of two views of the same draft: ZeroState while the place for a new project is still
 * to be settled, DraftComposer otherwise. Both get the same start object, and the drop zone, the
 * error card and the folder picker stand around whichever is shown. The draft's fields come in as
 * a prop, while error and begun live in the start's own store.
 */
function DraftScreen({ draft }: { draft: SessionDraft }) {
  const start = startOf(draft.id);
  // Subscribing here is what redraws the screen when begun or error changes, since neither is part
  // of the draft prop.
  const { error, begun } = useStoreOf(start.store);
  const isNewProject = draft.mode === 'new-project';
  const canName = useBoxCapability('sessions-naming-1');
  // Only a definite false blocks cloning. Any other value, such as undefined, leaves it open and
  // brings up no update note on its account.
  const cloneBlocked = useBoxCapability('forge-clone-view-1') === false;
  // All three conditions must hold. A new-project draft with begun false and no scratch shows
  // ZeroState; setting either one moves it on to DraftComposer. A draft for an existing project
  // gets DraftComposer from the first render, whatever begun says.
  const asksWhere = isNewProject && !begun && !draft.scratch;
  // Handed to DraftComposer only, so it holds null while ZeroState is on screen.
  const prompt = useRef<HTMLTextAreaElement>(null);
  /** What the folder picker is open for. */
  const [picking, setPicking] = useState<'cwd' | 'scratchRoot' | null>(null);
  useDefaultFolder(draft);

  // Serves both files dropped anywhere on the screen and files that DraftComposer passes up
  // through onFiles, so the two ways in give the same result.
  const attach = (files: File[]) => {
    // A file goes to the box with the prompt, so until then it is as ready as it can be.
    const added = files.map(file => ({ ...attachmentOf(file), status: 'ready' as const, file }));
    // Builds a new array with the old attachments first: two already there and one dropped give
    // three, the new one last. The list is read from start.draft when the files arrive, not from
    // the draft prop this render closed over. The fallback to an empty list covers a missing draft
    // as well as a draft without attachments.
    start.update({ attachments: [...(start.draft?.attachments ?? []), ...added] });
    // Turns asksWhere false, so files dropped on ZeroState bring up DraftComposer. The store
    // merges this into its state, which leaves error as it was.
    start.store.setState({ begun: true });
  };
  // Handles the picker's answer for both of its uses, told apart by picking. A scratchRoot choice
  // only updates that field of the draft, while any other choice goes through start.chooseFolder.
  const choose = (folder: string) => {
    if (picking === 'scratchRoot') start.update({ scratchRoot: folder });
    else start.chooseFolder(folder);
    setPicking(null);
    // The ref is null when the folder was picked from ZeroState, as no DraftComposer is mounted
    // yet; the optional call then does nothing.
    prompt.current?.focus();
  };

  // The picker sits outside the choice between the two views, so it stays mounted when one gives
  // way to the other. Its starting path uses || so that an empty string falls back to the home
  // folder too. The update note follows the view: a missing naming capability matters to a new
  // project in either view, but blocked cloning only while ZeroState is shown.
  return (
    <DropZone onFiles={attach}>
      <div className={styles.screen}>
        <MeasureColumn>
          <div className={styles.start}>
            {asksWhere ? (
              <ZeroState
                start={start}
                canName={canName}
                cloneBlocked={cloneBlocked}
                onBrowse={() => setPicking('cwd')}
              />
            ) : (
              <DraftComposer
                draft={draft}
                start={start}
                canName={canName}
                promptRef={prompt}
                onPickFolder={setPicking}
                onFiles={attach}
              />
            )}
            {((isNewProject && canName === false) || (asksWhere && cloneBlocked)) && <UpdateBoxNote />}
            {error && (
              <Card danger>
                <p role="alert" className={styles.error}>
                  {error}
                </p>
              </Card>
            )}
          </div>
        </MeasureColumn>
      </div>
      <FolderPickerModal
        open={picking !== null}
        initialPath={(picking === 'scratchRoot' ? draft.scratchRoot : draft.cwd) || '~'}
        onSelect={choose}
        onFanOut={async (folder, worktrees) => {
          // The picker stays open until this resolves, with draft.submitting passed to it as
          // fanOutBusy in the meantime.
          await start.submitFanOut(folder, worktrees);
          // What has gone wrong stands on the screen behind.
          setPicking(null);
        }}
        fanOutBusy={draft.submitting}
        onCancel={() => setPicking(null)}
      />
    </DropZone>
  );
}

/** A session in a project begins where the project lives. */
function useDefaultFolder({ id, mode, cwd }: SessionDraft): void {
  // A new project has no name to look up, so null goes into the search below. It matches no
  // project with a string for its tmuxSession, the folder comes out empty, and the effect leaves
  // the draft alone.
  const name = mode === 'new-project' ? null : mode.project;
  // Prefers the project's defaultCwd, then the current path of the first pane-bearing entry in
  // windows, index 0, then an empty string. With || an empty defaultCwd also falls through: '' and
  // a first window at '/srv/app' give '/srv/app'. Returning a plain string rather than the project
  // keeps the component from rendering again when other parts of the project change.
  const folder = useStore(({ projects }) => {
    const project = projects.find(({ tmuxSession }) => tmuxSession === name);
    return project?.defaultCwd || project?.windows[0]?.paneCurrentPath || '';
  });
  // Writing to the store has to wait for an effect, as it would otherwise change state in the
  // middle of a render. With folder among the dependencies, a project that reaches the store after
  // the screen has opened still supplies its folder then.
  useEffect(() => {
    // A cwd that is already set is never replaced. The write itself changes cwd, which runs the
    // effect once more, and this check ends it there. If cwd is later emptied while the project
    // still has a folder, the same check lets the default in again.
    if (!cwd && folder) useStore.getState().updateDraft(id, { cwd: folder });
  }, [id, cwd, folder]);
}
