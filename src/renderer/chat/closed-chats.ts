/**
 * A chat that another device has closed stays in front of whoever writes in it, and sends nothing. What stands unsent in
 * a closed chat that nobody sees becomes a new session that waits to be started.
 */
import type { Project } from '../../shared/workspace.ts';
import { handOver, writingAt, writtenChats } from '../composer/writing.ts';
import { onBoxLeft } from '../foundation/box-left.ts';
import { useStore } from '../foundation/store/store.ts';
import { placeOf, resolveSessionOwner, sessionOwners, windowAt } from '../rules/place.ts';
import { leaveWords } from './cards/written-answers.ts';
import { dismissFailure } from './send/sent-writing.ts';
import { hasSuccessor } from './succession.ts';

/** A box that starts its windows anew lists them one by one, each this long after the last, if not sooner. */
const GRACE_MS = 10_000;

interface Closed {
  project: string;
  name: string;
  timer?: ReturnType<typeof setTimeout>;
  /** Whatever is still put into its field goes to a new session as well. Called when the chat is back. */
  stop?: () => void;
}

const closed = new Map<string, Closed>();

function forget(sessionId: string): void {
  const chat = closed.get(sessionId);
  clearTimeout(chat?.timer);
  chat?.stop?.();
  closed.delete(sessionId);
}

const modeFor = (project: string) =>
  useStore.getState().projects.some(({ tmuxSession }) => tmuxSession === project)
    ? { project }
    : ('new-project' as const);

function offer(sessionId: string, chat: Closed, tell: (draftId: string) => void): void {
  chat.stop?.();
  leaveWords(sessionId);
  chat.stop = handOver(sessionId, ({ input, attachments }) =>
    tell(useStore.getState().offerDraft(modeFor(chat.project), { input, attachments })),
  );
}

function offerUnseen(): void {
  const { projects, missingFront, activeDraftId, overlay, leaveClosed, pushAppToast } = useStore.getState();
  const front = missingFront?.window.opencodeSessionId;
  const isSeen = activeDraftId === null && overlay === null;
  for (const [sessionId, chat] of closed) {
    // A box that lists nothing at all has closed nothing.
    if (chat.timer || chat.stop || projects.length === 0 || (sessionId === front && isSeen)) continue;
    if (missingFront && sessionId === front) leaveClosed(placeOf(missingFront));
    dismissFailure(sessionId);
    offer(sessionId, chat, draftId =>
      pushAppToast({
        id: draftId,
        message: `“${chat.name}” is closed. What you hadn't sent is in a new session.`,
        actions: [
          { label: 'Show', leaves: true, onClick: () => useStore.getState().setActiveDraft(draftId) },
        ],
      }),
    );
  }
}

function giveGrace(chat: Closed): void {
  clearTimeout(chat.timer);
  chat.timer = setTimeout(() => {
    chat.timer = undefined;
    offerUnseen();
  }, GRACE_MS);
}

function miss(sessionId: string, chat: Closed): void {
  const { project, name } = chat;
  writingAt(sessionId).setState({ window: { project, name } });
  giveGrace(chat);
  closed.set(sessionId, chat);
}

function follow(before: Project[], after: Project[]): void {
  const listed = sessionOwners(after);
  const back = [...closed.keys()].filter(sessionId => listed.has(sessionId));
  back.forEach(forget);
  if (before.length === 0 || back.length > 0)
    for (const chat of closed.values()) if (!chat.stop) giveGrace(chat);
  for (const [sessionId, place] of sessionOwners(before)) {
    if (listed.has(sessionId) || hasSuccessor(sessionId)) continue;
    miss(sessionId, { project: place.project, name: windowAt(before, place)?.window.name ?? '' });
  }
}

// Others may have closed a chat while no window was open.
for (const { sessionId, project, name } of writtenChats())
  if (!resolveSessionOwner(useStore.getState().projects, sessionId)) miss(sessionId, { project, name });

useStore.subscribe((state, before) => {
  if (state.projects !== before.projects) follow(before.projects, state.projects);
  // The notice goes with its new session.
  const isGone = ({ id }: { id: string }) => !state.drafts.some(draft => draft.id === id);
  if (state.drafts !== before.drafts)
    for (const { id } of before.drafts.filter(isGone)) state.dismissAppToast(id);
  const hasMoved = (['projects', 'missingFront', 'activeDraftId', 'overlay'] as const).some(
    field => state[field] !== before[field],
  );
  if (hasMoved && closed.size > 0) offerUnseen();
});

onBoxLeft(() => [...closed.keys()].forEach(forget));

export const NOT_OPEN = "Not sent: this session isn't open on your box.";

/** The box doesn't list the chat in front: nobody knows whether its agent may still be asked. */
export const isMissing = (sessionId: string): boolean =>
  useStore.getState().missingFront?.window.opencodeSessionId === sessionId;

/** At the user's word. */
export function goOnInNewSession(sessionId: string): void {
  const chat = closed.get(sessionId);
  const { createDraft, setActiveDraft } = useStore.getState();
  if (chat) offer(sessionId, chat, setActiveDraft);
  if (useStore.getState().activeDraftId === null) createDraft(modeFor(chat?.project ?? ''));
}
