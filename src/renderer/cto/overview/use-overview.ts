/** What the overview shows. The panel holds it, so that it is there at once after a look at another view. */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { CtoState } from '../../../shared/box-services.ts';
import type { NeedsYouCard } from '../../../shared/cto.ts';
import { digestBusy, tonightVisible } from '../cto.ts';
import { isOlderBox, useList } from './use-list.ts';
import { useTonight } from './use-tonight.ts';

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
    olderBox: reads.every(({ error }) => isOlderBox(error)),
    busy,
    digestSettled,
    tonight: useTonight(isInSight && tonightVisible(state?.tonightCount, state?.tier)),
    ...useDecisions(),
    refreshCards: cards.reload,
    loadOverview: () => Promise.all(reads.map(({ reload }) => reload())),
  };
}

export type OverviewData = ReturnType<typeof useOverview>;
