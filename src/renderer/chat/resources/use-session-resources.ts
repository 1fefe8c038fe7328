/** What an agent has set up for its session on the box, and which of the cards that list it is open. */

import { useCallback, useMemo, useRef, useState } from 'react';
import type { SecretMeta, WebhookMeta } from '../../../shared/box-services.ts';
import type { ScheduledJob } from '../../../shared/routines.ts';
import { boxApi } from '../../foundation/api.ts';
import { carryOut } from '../../foundation/carry-out.ts';
import { usePageEvent } from '../../foundation/page-events.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useIsShown } from '../../foundation/use-is-shown.ts';
import { useRead } from '../../foundation/use-read.ts';
import { messageOf, wordsFor } from '../../rules/failures.ts';
import { recordsIn } from '../../rules/values.ts';
import { secretsIn } from '../../secrets/rules.ts';

const OPEN_POLL_MS = 10_000;
const BACKGROUND_POLL_MS = 30_000;

export type ResourcePanel = 'schedules' | 'secrets' | 'webhooks';

export interface Resource<Entry> {
  /** Null until the box has answered. */
  entries: Entry[] | null;
  /**
   * A failed read or a refused delete. When both stand, the failed read is the one shown.
   */
  error: string | null;
  /** The entry leaves the list at once, and comes back with the reason when the box keeps it. */
  remove: (id: string) => void;
  refresh: () => Promise<Entry[] | null>;
}

interface ResourceSource<Entry> {
  fetch: (sessionId: string) => Promise<Entry[]>;
  remove: (id: string) => Promise<unknown>;
  /** For a failure that has no words of its own. */
  unreachable: string;
  /** For whoever has closed the card before it failed. */
  notRemoved: string;
}

/**
 * This source and the two below live outside the hooks so that their identity stays the same. The
 * `remove` callback depends on its source, and one built during render would give a new callback
 * each time.
 */
const SCHEDULES: ResourceSource<ScheduledJob> = {
  fetch: sessionId => boxApi().scheduleList(sessionId),
  remove: id => boxApi().scheduleDelete(id),
  unreachable: 'schedule server unreachable',
  notRemoved: "Couldn't cancel the scheduled task.",
};

const SECRETS: ResourceSource<SecretMeta> = {
  fetch: sessionId => boxApi().secretsList(sessionId).then(secretsIn),
  remove: id => boxApi().secretsDelete(id),
  unreachable: 'secrets server unreachable',
  notRemoved: "Couldn't delete the secret.",
};

const WEBHOOKS: ResourceSource<WebhookMeta> = {
  fetch: sessionId => boxApi().webhookList(sessionId),
  remove: id => boxApi().webhookDelete(id),
  unreachable: 'webhook server unreachable',
  notRemoved: "Couldn't revoke the webhook.",
};

/** Reads while `everyMs` is given, and at once whenever it changes. The list outlasts a pause. */
function useResourceCard<Entry extends { id: string }>(
  source: ResourceSource<Entry>,
  sessionId: string,
  everyMs: number | undefined,
  isOpen: boolean,
): Resource<Entry> {
  const isSeen = useIsShown(isOpen);
  const [removing, setRemoving] = useState<readonly string[]>([]);
  // Ids whose delete call went through, kept until a later read has answered. A ref is enough,
  // because `removing` is what hides the rows.
  const deleted = useRef(new Set<string>());
  const [refusal, setRefusal] = useState<string | null>(null);
  const read = async () => {
    // Copied before the fetch starts. If entry A was deleted earlier and entry B goes while this
    // read is under way, `gone` holds only A, and B stays hidden although this answer may still
    // list it.
    const gone = new Set(deleted.current);
    const answer = await source.fetch(sessionId).catch(error => {
      throw new Error(wordsFor(error, source.unreachable));
    });
    // Reached only after a successful fetch. A failed one throws above, so the refusal stays and
    // the deleted ids wait for the next read.
    setRefusal(null);
    // What the box has deleted stays hidden until a list comes that was read after it.
    for (const id of gone) deleted.current.delete(id);
    if (gone.size > 0) setRemoving(ids => ids.filter(id => !gone.has(id)));
    return recordsIn(answer);
  };
  // Without an interval the key is null and reading pauses. The interval is part of the key, so
  // opening the schedules card, which turns 30000 into 10000, makes a new key.
  const { data, error, reload } = useRead(everyMs ? `${sessionId} ${everyMs}` : null, read, {
    everyMs,
    steady: true,
  });
  const [held, setHeld] = useState({ sessionId, list: data });
  // Set during render, not in an effect, so that one session's list isn't shown under another's
  // id. Within a session, missing data leaves the old list alone, which carries it through a
  // pause. For a new session even missing data replaces it. After the update neither condition
  // holds, so rendering settles.
  if (held.sessionId !== sessionId || (data && data !== held.list)) setHeld({ sessionId, list: data });

  const remove = useCallback(
    async (id: string) => {
      setRemoving(ids => [...ids, id]);
      // Null means that no list was read, which proves nothing about the entry.
      const isGone = (held: Entry[] | null) => held !== null && !held.some(entry => entry.id === id);
      let held: Entry[] | null = null;
      const ending = await carryOut<Entry[]>(
        async () => {
          await source.remove(id).catch(error => {
            throw messageOf(error) ? error : new Error('delete failed');
          });
          // Only a delete that went through gets here. A refused id is put back by the code after
          // `carryOut`.
          deleted.current.add(id);
        },
        {
          // Keeps the latest list, so that the check below can consult it even when the ending
          // isn't done.
          reload: async () => {
            held = await reload();
            return held;
          },
          isDone: isGone,
        },
      );
      // The box also refuses to delete what has gone by another's hand.
      if (ending.done || isGone(held)) return;
      // Filters out every copy of the id, so the entry returns even if it was added twice.
      setRemoving(ids => ids.filter(each => each !== id));
      // Asked now and not at the click, as the card may have been closed meanwhile. An open card
      // shows the reason itself; a toast needs `notRemoved` in front to say what failed.
      if (isSeen()) setRefusal(ending.message);
      else if (ending.message)
        useStore
          .getState()
          .pushAppToast({ tone: 'error', message: `${source.notRemoved} ${ending.message}` });
    },
    [source, reload, isSeen],
  );
  return useMemo(
    () => ({
      entries: held.list?.filter(({ id }) => !removing.includes(id)) ?? null,
      error: error ?? refusal,
      remove,
      refresh: reload,
    }),
    [held, removing, error, refusal, remove, reload],
  );
}

export function useSessionResources(sessionId: string, isActive: boolean) {
  const [opened, setOpened] = useState<{ sessionId: string; panel: ResourcePanel; key?: string } | null>(
    null,
  );
  // The opened panel carries its session, so switching sessions closes it without an effect. The
  // state is kept, and returning to that session shows the panel again unless something has
  // replaced it.
  const openPanel = opened?.sessionId === sessionId ? opened.panel : null;
  // Only a page event can bring a key. Opening from the toolbar leaves it out, and an empty key
  // counts as none.
  const secretKeyHint = (openPanel === 'secrets' && opened?.key) || null;
  const openOnRequest = (panel: ResourcePanel) => (detail: { sessionId: string; key?: string }) => {
    if (detail?.sessionId === sessionId) setOpened({ sessionId, panel, key: detail.key });
  };
  usePageEvent('brelo-open-schedules', openOnRequest('schedules'));
  usePageEvent('brelo-open-secrets', openOnRequest('secrets'));
  usePageEvent('brelo-open-webhooks', openOnRequest('webhooks'));

  // The toolbar counts the schedules, so they are read while their card is closed too.
  const schedulesPollMs = openPanel === 'schedules' ? OPEN_POLL_MS : BACKGROUND_POLL_MS;
  const isOpen = (panel: ResourcePanel) => isActive && openPanel === panel;
  const openPollMs = (panel: ResourcePanel) => (openPanel === panel ? OPEN_POLL_MS : undefined);
  // Inactive sessions don't read schedules. In an active one with the secrets card open, schedules
  // are read every 30000 ms and secrets every 10000 ms.
  const schedules = useResourceCard(
    SCHEDULES,
    sessionId,
    isActive ? schedulesPollMs : undefined,
    isOpen('schedules'),
  );
  const secrets = useResourceCard(SECRETS, sessionId, openPollMs('secrets'), isOpen('secrets'));
  const webhooks = useResourceCard(WEBHOOKS, sessionId, openPollMs('webhooks'), isOpen('webhooks'));

  // The toggles look at the current state inside the updater, so they depend on the session alone
  // and stay the same when panels open or close.
  const controls = useMemo(() => {
    const toggle = (panel: ResourcePanel) => () =>
      setOpened(held =>
        held?.sessionId === sessionId && held.panel === panel ? null : { sessionId, panel },
      );
    return {
      onSchedules: toggle('schedules'),
      onSecrets: toggle('secrets'),
      onWebhooks: toggle('webhooks'),
      closePanel: () => setOpened(null),
    };
  }, [sessionId]);

  return useMemo(() => {
    const { closePanel, ...toggles } = controls;
    // The count is 0 until the first list arrives, and leaves out entries being removed.
    const toolbar = { ...toggles, openPanel, scheduleCount: schedules.entries?.length ?? 0 };
    return { sessionId, opened, openPanel, closePanel, schedules, secrets, secretKeyHint, webhooks, toolbar };
  }, [sessionId, opened, openPanel, controls, schedules, secrets, secretKeyHint, webhooks]);
}

export type SessionResources = ReturnType<typeof useSessionResources>;
