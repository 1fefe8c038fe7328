/** What the overview shows. The panel holds it, so that it is there at once after a look at another view. */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { InstalledApi } from '../../../shared/api.ts';
import type { CtoState } from '../../../shared/box-services.ts';
import type { NeedsYouCard } from '../../../shared/cto.ts';
import { installedApi } from '../../foundation/api.ts';
import { useRead } from '../../foundation/use-read.ts';
import { failureText, isUnanswered, messageOf } from '../../rules/failures.ts';
import { digestBusy } from '../cto.ts';
import { tellFailure } from '../details/telling.ts';
import { useTonight } from './use-tonight.ts';

const isOlderBox = (error: unknown): boolean => /\bHTTP 404\b/.test(messageOf(error));

/** A burst of the box's notices leads to one read. */
const SETTLE_MS = 200;

/** The box tells how many there are of each and not which, so a list is read at each notice, and at each look. */
function useList<Reply>(
  label: string,
  isInSight: boolean,
  ask: (api: InstalledApi) => Promise<Reply> | undefined,
) {
  const isWatched = useRef(isInSight);
  const read = async () => {
    try {
      return (await ask(installedApi())) ?? null;
    } catch (error) {
      // A line that is down has its own banner, and these reads go on while nobody looks at them.
      if (!isOlderBox(error) && !isUnanswered(error))
        tellFailure(failureText(error, `Couldn't refresh ${label}`));
      throw error;
    }
  };
  const shown = useRead(label, read, {
    steady: true,
    settleMs: SETTLE_MS,
    changes: (api, changed) => [api.onCtoState?.(() => isWatched.current && changed())],
  });
  const { reload } = shown;
  const isOld = isOlderBox(shown.error);
  useEffect(() => {
    if (isInSight && !isWatched.current && !isOld) void reload();
    isWatched.current = isInSight;
  }, [isInSight, isOld, reload]);
  return shown;
}

/** For a change that takes a card away. */
export const goneFrom = (reload: OverviewData['refreshCards'], id: string) => ({
  reload,
  isDone: ({ cards }: { cards: NeedsYouCard[] }) => !cards.some(card => card.id === id),
});

/** Names the coming run, which several buttons decide on. */
export const TONIGHT = 'tonight';

/** One decision at a time on each card. Held here, since its card is built anew after a look elsewhere. */
function useDecisions() {
  const running = useRef(new Set<string>());
  const [deciding, setDeciding] = useState<readonly string[]>([]);
  const decide = useCallback(async (cardId: string, act: () => Promise<unknown>) => {
    if (running.current.has(cardId)) return;
    setDeciding([...running.current.add(cardId)]);
    await act();
    running.current.delete(cardId);
    setDeciding([...running.current]);
  }, []);
  return { deciding, decide };
}

export function useOverview(state: CtoState | null, isInSight: boolean) {
  const digest = useList('the digest', isInSight, api => api.ctoDigestGet?.());
  const cards = useList('the blocker cards', isInSight, api => api.ctoCardsGet?.());
  const finished = useList('the finished rail', isInSight, api => api.ctoFinishedGet?.());
  const reads = [digest, cards, finished];

  const busy = digestBusy(state);
  const wasBusy = useRef(busy);
  const [digestSettled, setDigestSettled] = useState(false);
  useEffect(() => {
    if (wasBusy.current && !busy) setDigestSettled(true);
    wasBusy.current = busy;
  }, [busy]);

  const loadError = reads.find(({ error }) => error)?.error ?? null;
  return {
    digest: digest.data?.digest ?? null,
    cards: cards.data?.cards ?? [],
    finished: finished.data?.items ?? [],
    loaded: reads.every(({ loading }) => !loading),
    loadError,
    olderBox: reads.some(({ error }) => isOlderBox(error)),
    busy,
    digestSettled,
    tonight: useTonight(),
    ...useDecisions(),
    refreshCards: cards.reload,
    loadOverview: () => Promise.all(reads.map(({ reload }) => reload())),
  };
}

export type OverviewData = ReturnType<typeof useOverview>;
