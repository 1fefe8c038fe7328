/** What the overview shows. The panel holds it, so that it is there at once after a look at another view. */
import { useEffect, useRef, useState } from 'react';
import type { CtoState } from '../../../shared/box-services.ts';
import { boxApi, installedApi } from '../../foundation/api.ts';
import { useRead } from '../../foundation/use-read.ts';
import { failureText, isUnanswered, messageOf } from '../../rules/failures.ts';
import { isObj, listOf, numOrNull } from '../../rules/values.ts';
import { cardsIn, digestIn, finishedIn, tasksIn } from '../answers.ts';
import { digestBusy } from '../cto.ts';
import { tellFailure } from '../details/telling.ts';

const isOlderBox = (error: unknown): boolean => /\bHTTP 404\b/.test(messageOf(error));

type Member = 'ctoDigestGet' | 'ctoCardsGet' | 'ctoFinishedGet';

function useList<T>(member: Member, label: string, field: string, readIn: (value: unknown) => T) {
  const read = async () => {
    if (!installedApi()[member]) return readIn(undefined);
    try {
      const reply: unknown = await boxApi()[member]();
      if (!isObj(reply)) throw new Error('Your box sent an unexpected answer.');
      return readIn(reply[field]);
    } catch (error) {
      // A line that is down has its own banner, and these reads go on while nobody looks at them.
      if (!isOlderBox(error) && !isUnanswered(error))
        tellFailure(failureText(error, `Couldn't refresh ${label}`));
      throw error;
    }
  };
  return useRead(member, read, { steady: true });
}

function useTonight() {
  const [expanded, setExpanded] = useState(false);
  const [reads, setReads] = useState(0);
  const [plan, setPlan] = useState({ tasks: tasksIn([]), pinned: false, windowOpen: false, known: false });
  const latest = useRef(0);
  async function refresh() {
    const mine = ++latest.current;
    setReads(count => count + 1);
    try {
      const { tasks, window } = await boxApi().ctoTonightGet();
      const pinned = listOf(window?.pinnedOrder).length > 0;
      if (mine === latest.current)
        setPlan({ tasks: tasksIn(tasks), pinned, windowOpen: window?.state === 'open', known: true });
    } catch (error) {
      tellFailure(failureText(error, "Couldn't refresh tonight's plan"));
    }
    setReads(count => count - 1);
  }
  function expand(open: boolean) {
    setExpanded(open);
    if (open) void refresh();
  }
  return { ...plan, expanded, loading: reads > 0, refresh, expand };
}

export function useOverview(state: CtoState | null) {
  const digest = useList('ctoDigestGet', 'the digest', 'digest', digestIn);
  const cards = useList('ctoCardsGet', 'the blocker cards', 'cards', cardsIn);
  const finished = useList('ctoFinishedGet', 'the finished rail', 'items', finishedIn);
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
    digest: digest.data,
    cards: cards.data ?? [],
    finished: finished.data ?? [],
    loaded: reads.every(({ loading }) => !loading),
    loadError,
    olderBox: isOlderBox(loadError),
    busy,
    digestSettled,
    tonight: useTonight(),
    refreshCards: cards.reload,
    loadOverview: () => Promise.all(reads.map(({ reload }) => reload())),
  };
}

export type OverviewData = ReturnType<typeof useOverview>;
