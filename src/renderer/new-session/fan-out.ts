/** One project with a session for each worktree of a repository. The draft's prompt goes to the first. */

import { agentCatalog } from '../composer/agent-catalog.ts';
import { sendPrompt } from '../composer/send-prompt.ts';
import { type Worktree, worktreeName } from '../files/folder-paths.ts';
import { boxApi } from '../foundation/api.ts';
import { carryOutStep } from '../foundation/carry-out.ts';
import { createSession, creationFailureText } from '../foundation/created-session.ts';
import { beginLanding } from '../foundation/landing.ts';
import type { SessionDraft } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { BoxLeftError, doubtText, messageOf } from '../rules/failures.ts';
import { resolvePlanToggle } from '../rules/models.ts';
import { orOverdue } from '../rules/shared-read.ts';
import { listOf } from '../rules/values.ts';
import { typedSince } from './start-rules.ts';
import { draftCalled, keepChoices, keepDraft, UNSENT_TEXT, uploadAttachments } from './start-session.ts';

/**
 * Shown in place of the usual unsent text when the error's message equals doubtText(), so that the
 * user doesn't send the same prompt twice.
 */
const IN_DOUBT =
  'The session is open, but nobody knows whether it has your prompt. Look there before you send it again from the sidebar.';

const tell = (message: string) => useStore.getState().pushAppToast({ tone: 'error', message });

/** Throws while the draft is still on show. What fails after that is told by a toast, and the draft stays. */
export async function fanOut(draft: SessionDraft, folder: string, worktrees: Worktree[]): Promise<void> {
  // Taken before the first request, and used once the store has been refreshed.
  const land = beginLanding();
  // The first worktree makes the project and the others become windows in it: three worktrees give
  // one tmuxNewSession and two tmuxNewWindow calls. An empty list returns below before the box is
  // asked for anything.
  const [first, ...others] = worktrees.map(worktree => ({
    cwd: worktree.path,
    windowName: worktreeName(worktree),
  }));
  if (!first) return;
  // Not caught here: without the project there is nothing to add windows to, so the failure goes
  // to the caller.
  const created = await createSession(first, () =>
    boxApi().tmuxNewSession({ nameHint: folder, ...first, chatMode: true }),
  );
  const { project } = created;
  // One after the other, in the order of the worktrees. Each failure is caught by itself, so a
  // window that can't be opened costs one toast and the rest still get their turn.
  for (const window of others) {
    await createSession({ project, ...window }, () =>
      boxApi().tmuxNewWindow({ sessionName: project, ...window, chatMode: true }),
    ).catch(error => tell(`Couldn't open a session for ${window.windowName}: ${creationFailureText(error)}`));
  }
  await useStore.getState().refresh();
  keepChoices(draft, created.sessionId);
  land(created);

  // From here on nothing is thrown to the caller, as the user has already been taken to the new
  // session.
  try {
    if (draft.input.trim()) await sendDraft(draft, created.project, created.sessionId);
    // The draft can still be edited while the requests run. Its present text is compared with the
    // text that was sent, and what was added becomes the seed prompt of the new session. If the
    // draft is gone, both arguments are the same text.
    const late = typedSince(draft.input, draftCalled(draft.id)?.input ?? draft.input);
    if (created.sessionId && late) useStore.getState().setSeedPrompt(created.sessionId, late);
    // Comes after the sending, so that a prompt that failed is still there for the catch below to
    // keep.
    useStore.getState().dismissDraft(draft.id);
  } catch (error) {
    if (error instanceof BoxLeftError) return;
    keepDraft(draft);
    tell(messageOf(error) === doubtText() ? IN_DOUBT : `${UNSENT_TEXT} ${creationFailureText(error)}`);
  }
}

async function sendDraft(draft: SessionDraft, project: string, sessionId: string | null): Promise<void> {
  // Thrown within the try of fanOut, so it ends as a toast and the draft is kept.
  if (!sessionId) throw new Error("The box didn't report its chat.");
  const uploads = await uploadAttachments(draft, project);
  const files = uploads.map(({ remotePath = '', mime, filename }) => ({ remotePath, mime, filename }));
  const { on, agent } = resolvePlanToggle(agentCatalog().agents, draft.plan);
  const send = () =>
    sendPrompt({
      sessionId,
      text: draft.input.trim(),
      model: draft.model ?? undefined,
      attachments: files,
      agent: on ? agent : undefined,
    });
  // Nobody else has written into a session that is so new.
  await carryOutStep(send, {
    // If it is unclear whether the prompt arrived, the chat itself can tell: one message with the
    // role "user" among those loaded counts as done.
    reload: () => orOverdue(boxApi().opencodeMessages(sessionId, { limit: 10 })),
    isDone: messages => listOf(messages).some(({ info }) => info?.role === 'user'),
  });
}
