/** Every secret on the box, what has become of the chats that own some, and the changes that the settings make. */
import { useMemo, useState } from 'react';
import type { SecretMeta, SecretPatch, SecretSessionInfo } from '../../shared/box-services.ts';
import { boxApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { useRead } from '../foundation/use-read.ts';
import { isUnanswered, wordsFor } from '../rules/failures.ts';
import { countOf } from '../rules/format.ts';
import { recordOf } from '../rules/values.ts';
import { type ChatWindow, sessionsWithoutWindow } from './groups.ts';
import { SAVE_FAILED, saveSecret, secretsIn } from './rules.ts';

/**
 * How often, in milliseconds, both the secrets and the fate of their chats are read again.
 */
const POLL_MS = 10_000;
const REQUEST_FAILED = 'request failed';

/**
 * Takes the fallback first and the error later, so it can stand directly as a rejection handler.
 * What comes out is an Error whose message is already fit to show.
 */
const failWith = (fallback: string) => (error: unknown) =>
  Promise.reject(new Error(wordsFor(error, fallback)));

export function useAllSecrets() {
  const projects = useStore(state => state.projects);
  const [actionError, setActionError] = useState<string | null>(null);
  const list = useRead(
    'secrets',
    () =>
      boxApi()
        .secretsList(undefined, true)
        .then(secretsIn, failWith("Couldn't reach the server to load secrets.")),
    { everyMs: POLL_MS, steady: true },
  );

  const windowless = useMemo(() => sessionsWithoutWindow(list.data ?? [], projects), [list.data, projects]);
  // The joined ids are the key, so a different set of chats is a different read. With no such
  // chats the join gives an empty text, which becomes null.
  const chats = useRead(
    windowless.join() || null,
    async () => {
      const reply = await boxApi().secretsSessionInfo(windowless).catch(failWith(REQUEST_FAILED));
      return new Map(Object.entries(recordOf(reply))) as Map<string, SecretSessionInfo | null>;
    },
    { everyMs: POLL_MS },
  );

  const update = ({ id }: SecretMeta, patch: SecretPatch): Promise<void> =>
    saveSecret(boxApi().secretsUpdate(id, patch), patch.value, SAVE_FAILED);

  /** One after the other, whatever becomes of each, until the box falls silent. Fails with the words to show. */
  async function remove(secrets: SecretMeta[]): Promise<void> {
    // Starts with every id and loses one per confirmed deletion, so what remains is refused,
    // unanswered or never tried.
    const kept = new Set(secrets.map(({ id }) => id));
    let failure: unknown = null;
    for (const { id } of secrets) {
      try {
        await boxApi().secretsDelete(id);
        kept.delete(id);
      } catch (error) {
        failure = error;
        // A refusal concerns one secret and the loop goes on. Without an answer the remaining
        // requests would probably fail the same way, so they stay in `kept`.
        if (isUnanswered(error)) break;
      }
    }
    const held = await list.reload();
    // Of three secrets, say the first is deleted and the second gets no answer: `kept` holds two.
    // If the fresh list shows only the third, the message says 1 of 3, as the second went after
    // all. Without a list it says 2.
    const left = held ? held.filter(({ id }) => kept.has(id)).length : kept.size;
    if (failure === null || left === 0) return;
    const outcome =
      held || !isUnanswered(failure)
        ? 'They are still on the server.'
        : 'Your server may have deleted them all the same.';
    throw new Error(
      `Couldn't delete ${left} of ${countOf(secrets.length, 'secret')} (${wordsFor(failure, REQUEST_FAILED)}). ${outcome}`,
    );
  }

  async function openChat({ place, label }: ChatWindow): Promise<boolean> {
    try {
      // A failure ends up in `actionError` and not with the caller, who learns only whether the
      // chat opened.
      await useStore.getState().activateWindow(place);
      return true;
    } catch (error) {
      setActionError(`Couldn't open ${label}: ${wordsFor(error, REQUEST_FAILED)}`);
      return false;
    }
  }

  return {
    projects,
    list,
    chats,
    actionError,
    dismissError: () => setActionError(null),
    update,
    remove,
    openChat,
  };
}
