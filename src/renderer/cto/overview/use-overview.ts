/** What the overview shows. The panel holds it, so that it is there at once after a look at another view. */
import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { InstalledApi } from '../../../shared/api.ts';
import type { CtoState } from '../../../shared/box-services.ts';
import type { TonightTask } from '../../../shared/cto.ts';
import { boxApi, installedApi } from '../../foundation/api.ts';
import { useRead } from '../../foundation/use-read.ts';
import { failureText, isUnanswered, messageOf } from '../../rules/failures.ts';
import { numOrNull } from '../../rules/values.ts';
import { digestBusy } from '../cto.ts';
import { tellFailure } from '../details/telling.ts';

const isOlderBox = (error: unknown): boolean => /\bHTTP 404\b/.test(messageOf(error));

function useList<Reply>(label: string, ask: (api: InstalledApi) => Promise<Reply> | undefined) {
  const read = async () => {
    try {
      return await ask(installedApi());
    } catch (error) {
      // A line that is down has its own banner, and these reads go on while nobody looks at them.
      if (!isOlderBox(error) && !isUnanswered(error))
        tellFailure(failureText(error, `Couldn't refresh ${label}`));
      throw error;
    }
  };
  return useRead(label, read, { steady: true });
}

function useTonight(count: number | null) {
  const [expanded, setExpanded] = useState(false);
  const [reads, setReads] = useState(0);
  const [plan, setPlan] = useState({
    tasks: [] as TonightTask[],
    pinned: false,
    windowOpen: false,
    known: false,
  });
  const latest = useRef(0);
  async function refresh() {
    const mine = ++latest.current;
    setReads(count => count + 1);
    try {
      const { tasks, window } = await boxApi().ctoTonightGet();
      const pinned = Boolean(window?.pinnedOrder.length);
      if (mine === latest.current)
        setPlan({ tasks, pinned, windowOpen: window?.state === 'open', known: true });
    } catch (error) {
      tellFailure(failureText(error, "Couldn't refresh tonight's plan"));
    }
    setReads(count => count - 1);
  }
  async function expand(open: boolean) {
    setExpanded(open);
    if (open) await refresh();
  }
  // An open list follows the count above it, or a move would send an order that lacks the new task.
  const follow = useEffectEvent(() => expanded && refresh());
  useEffect(() => {
    if (count) void follow();
  }, [count]);
  return { ...plan, expanded, loading: reads > 0, refresh, expand };
}

/** One decision at a time on each suggestion. Held here, since its card is built anew after a look elsewhere. */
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

export function useOverview(state: CtoState | null) {
  const digest = useList('the digest', api => api.ctoDigestGet?.());
  const cards = useList('the blocker cards', api => api.ctoCardsGet?.());
  const finished = useList('the finished rail', api => api.ctoFinishedGet?.());
  const reads = [digest, cards, finished];

  const count = numOrNull(state?.needsYouCount);
  useEffect(() => {
    if (count !== null) void cards.reload();
  }, [count, cards.reload]);

  const busy = digestBusy(state);
  const wasBusy = useRef(busy);
  const [digestSettled, setDigestSettled] = useState(false);
  useEffect(() => {
    if (wasBusy.current && !busy) {
      void digest.reload();
      void finished.reload();
      setDigestSettled(true);
    }
    wasBusy.current = busy;
  }, [busy, digest.reload, finished.reload]);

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
    tonight: useTonight(numOrNull(state?.tonightCount)),
    ...useDecisions(),
    refreshCards: cards.reload,
    loadOverview: () => Promise.all(reads.map(({ reload }) => reload())),
  };
}

export type OverviewData = ReturnType<typeof useOverview>;
