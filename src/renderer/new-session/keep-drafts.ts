/** New sessions that are still being written outlast the window, and one that is on its way to the box holds it open. */
import type { SessionDraft } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { holdWindowWhile, isWritten, readUnsent, storeSoon, writeUnsent } from '../foundation/unsent.ts';

const NAME = 'drafts';

const store = (): void =>
  writeUnsent(
    NAME,
    useStore.getState().drafts.map(({ submitting: _, ...draft }) => draft),
  );

/** The user has sent a new session, and the box doesn't have its prompt yet. */
function isPromptOnItsWay(): boolean {
  const { drafts, autoSubmitPrompts } = useStore.getState();
  return (
    drafts.some(draft => draft.submitting && isWritten(draft)) || Object.keys(autoSubmitPrompts).length > 0
  );
}

/** Once, before the first drawing. */
export function keepDrafts(): void {
  for (const { id: _, mode, ...written } of readUnsent<SessionDraft>(NAME))
    useStore.getState().offerDraft(mode, written);
  useStore.subscribe(({ drafts }, before) => drafts === before.drafts || storeSoon(store));
  holdWindowWhile(isPromptOnItsWay);
}
