/** Makes a session on the box out of a draft, and hands the draft's prompt to its chat. */

import { uploadDraftAttachment } from '../composer/draft-upload.ts';
import { boxApi } from '../foundation/api.ts';
import { boxCapability } from '../foundation/capabilities.ts';
import { createSession } from '../foundation/created-session.ts';
import { beginLanding } from '../foundation/landing.ts';
import { writePlanSaved } from '../foundation/preferences.ts';
import type { ComposerAttachment, SessionDraft } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { keepSessionChoice } from '../models/session-choice.ts';
import { BoxLeftError, isUnanswered } from '../rules/failures.ts';
import { isEqual } from '../rules/keep-same.ts';
import { createProject } from './create.ts';
import { promptWindowName } from './names.ts';
import { branchNameProblem, isHomeFolder, projectNameProblem, typedSince } from './start-rules.ts';

export const UNSENT_TEXT = "The session is open, but your prompt wasn't sent. It's still in the sidebar.";

export const draftCalled = (id: string): SessionDraft | undefined =>
  useStore.getState().drafts.find(draft => draft.id === id);

/** Puts a draft back that the user discarded while it was being sent, when sending it failed. */
export const keepDraft = (draft: SessionDraft): void =>
  useStore.setState(({ drafts }) => ({
    drafts: drafts.some(({ id }) => id === draft.id) ? drafts : [...drafts, draft],
  }));

/** Whoever looks at the draft sees it there, and whoever has discarded it waits for nothing. */
export function tellElsewhere(draftId: string, message: string): void {
  const { activeDraftId, pushAppToast } = useStore.getState();
  if (draftCalled(draftId) && activeDraftId !== draftId) pushAppToast({ tone: 'error', message });
}

/** For all prompts after the first. A session that begins with the default model follows it. */
export function keepChoices({ model, plan }: SessionDraft, sessionId: string | null): void {
  if (!sessionId) return;
  if (model && !isEqual(model, useStore.getState().defaultModel))
    void keepSessionChoice(sessionId, { kind: 'model', model });
  writePlanSaved(sessionId, plan);
}

/** The draft is as it was when the user sent it. Whatever fails on the way leaves it in the sidebar. */
export async function startSession(draft: SessionDraft, land = beginLanding()): Promise<void> {
  const created = await createWindow(draft, await prepareFolder(draft));
  const { sessionId } = created;
  const prompt = draft.input.trim();
  const attachments = sessionId && prompt ? await uploadAttachments(draft, created.project) : [];
  const late = typedSince(draft.input, draftCalled(draft.id)?.input ?? draft.input);

  const { setAutoSubmitPrompt, setSeedPrompt, dismissDraft, pushAppToast } = useStore.getState();
  if (sessionId && prompt) {
    const { model, plan } = draft;
    setAutoSubmitPrompt(sessionId, { text: prompt, ...(model && { model }), plan, attachments });
  }
  keepChoices(draft, sessionId);
  if (sessionId && late) setSeedPrompt(sessionId, late);

  land(created);
  if (sessionId || !(prompt || late)) return dismissDraft(draft.id);
  keepDraft(draft);
  pushAppToast({ tone: 'error', message: UNSENT_TEXT });
}

interface StartFolder {
  cwd: string;
  worktreePath?: string;
  /** Nobody has made it yet. */
  isNew: boolean;
}

async function prepareFolder(draft: SessionDraft): Promise<StartFolder> {
  const { scratch, scratchName, scratchRoot, wantWorktree, worktreeBranch, cwd } = draft;
  if (scratch) {
    refuse(projectNameProblem(scratchName));
    const { path } = await boxApi().projectCreateScratch({ root: scratchRoot, name: scratchName });
    return { cwd: path, isNew: false };
  }
  // Asked anew: an agent must not get the main folder because the screen couldn't tell yet.
  if (!wantWorktree || isHomeFolder(cwd) || !(await isRepository(cwd))) return { cwd, isNew: true };
  refuse(branchNameProblem(worktreeBranch));
  const { path } = await boxApi().gitAddWorktree({ cwd, name: worktreeBranch });
  return { cwd: path, worktreePath: path, isNew: false };
}

/** A folder whose worktrees the box can't list is none. A broken line says nothing about it. */
async function isRepository(folder: string): Promise<boolean> {
  try {
    return (await boxApi().gitListWorktrees(folder)).length > 0;
  } catch (error) {
    if (isUnanswered(error)) throw error;
    return false;
  }
}

function refuse(problem: string | null): void {
  if (problem) throw new Error(problem);
}

async function createWindow({ mode, input }: SessionDraft, { cwd, worktreePath, isNew }: StartFolder) {
  if (mode === 'new-project') return createProject(cwd, isNew);
  const { project } = mode;
  const wanted = { windowName: promptWindowName(input), cwd };
  return createSession({ project, ...wanted }, () =>
    boxApi().tmuxNewWindow({
      sessionName: project,
      ...wanted,
      chatMode: true,
      ...(worktreePath && { worktreePath }),
    }),
  ).catch(error => {
    // Closing its last session has ended the project, and the draft is still there.
    const isThere = useStore.getState().projects.some(({ tmuxSession }) => tmuxSession === project);
    if (isThere || isUnanswered(error) || !boxCapability('sessions-naming-1')) throw error;
    return createProject(cwd, isNew);
  });
}

/** One after the other. A file that the user adds or takes away meanwhile counts. */
export async function uploadAttachments(draft: SessionDraft, project: string): Promise<ComposerAttachment[]> {
  const { boxSeq } = useStore.getState();
  const isBoxLeft = () => useStore.getState().boxSeq !== boxSeq;
  const held = () => draftCalled(draft.id)?.attachments ?? draft.attachments;
  const isHeld = ({ id }: { id: string }) => held().some(each => each.id === id);
  const mark = (id: string, status: ComposerAttachment['status']) =>
    useStore.getState().updateDraft(draft.id, {
      attachments: held().map(each => (each.id === id ? { ...each, status } : each)),
    });
  const uploaded: ComposerAttachment[] = [];
  for (;;) {
    const next = held().find(({ id }) => !uploaded.some(each => each.id === id));
    if (!next) return uploaded.filter(isHeld);
    const { file, ...attachment } = next;
    mark(next.id, 'uploading');
    const abort = new AbortController();
    const stop = useStore.subscribe(() => {
      if (isBoxLeft() || !isHeld(next)) abort.abort();
    });
    try {
      // What comes from a closed chat is on the box already.
      const remotePath =
        next.remotePath ??
        (file && (await uploadDraftAttachment(project, { file, filename: next.filename }, abort.signal)));
      if (!remotePath) throw new Error(`Failed to upload ${next.filename}`);
      uploaded.push({ ...attachment, status: 'ready', remotePath });
      mark(next.id, 'ready');
    } catch (error) {
      if (isBoxLeft()) throw new BoxLeftError();
      if (!isHeld(next)) continue;
      mark(next.id, 'error');
      throw isUnanswered(error) ? new Error(`Failed to upload ${next.filename}`) : error;
    } finally {
      stop();
    }
  }
}
