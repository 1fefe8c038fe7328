/** A routine with its runs, kept fresh, and the one of them that is being read. */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import type { Routine, RoutineDetail, RoutineRun } from '../../../shared/routines.ts';
import { boxApi } from '../../foundation/api.ts';
import { useBusy } from '../../foundation/use-busy.ts';
import { keepSameByKey } from '../../rules/keep-same.ts';
import { couldNot, routinesToast, runAction } from '../actions.ts';
import { detailIn, runDetailIn } from '../answers.ts';
import { ABOUT_ITEM, defaultRunSelection } from '../runs.ts';
import { useRoutinesRefetch } from '../use-routines-summary.ts';

const PAGE_POLL_MS = 30_000;

interface Older extends Pick<RoutineDetail, 'runs' | 'hasMore'> {
  /** They go on from this answer. The next one has them itself. */
  after: RoutineDetail;
}

/** What a dialog has last done to a routine. */
export interface Revision {
  /** Another one reads everything anew. */
  version: number;
  /** Shows until then: an edit that went on from the routine as it was would undo the save. */
  saved?: Routine;
}

export function useRoutineRuns(routineId: string, { version, saved }: Revision) {
  const [findingsOnly, setFindingsOnly] = useState(false);
  const [loads, setLoads] = useState(0);
  const [older, setOlder] = useState<Older | null>(null);
  /** How far "Show older" has led. Every load reads as far, so that what is shown stays and is as new as the rest. */
  const lowestSeq = useRef(Number.POSITIVE_INFINITY);
  const readPage = async (beforeSeq?: number) =>
    detailIn(await boxApi().routinesGet(routineId, { beforeSeq, findingsOnly }));
  const load = async () => {
    const detail = await readPage();
    for (let page = detail; page.hasMore && page.runs.length > 0; ) {
      const { seq } = page.runs.at(-1)!;
      if (seq <= lowestSeq.current) break;
      page = await readPage(seq);
      detail.runs.push(...page.runs);
      detail.hasMore = page.hasMore;
    }
    setLoads(count => count + 1);
    return detail;
  };
  const { data, error, reload } = useRoutinesRefetch(`${version} ${findingsOnly}`, load, PAGE_POLL_MS);

  // The page stands while its list is read anew, and a new run at the top leaves the other rows as they are.
  const [held, setHeld] = useState<{ answer: RoutineDetail; runs: RoutineRun[]; version: number } | null>(
    null,
  );
  if (data && data !== held?.answer) {
    setHeld({ answer: data, runs: keepSameByKey(held?.runs ?? [], data.runs, run => run.id), version });
  }
  const more = older?.after === data ? older : null;
  const runs = useMemo(() => data && held && [...held.runs, ...(more?.runs ?? [])], [data, held, more]);

  const showOlder = useBusy(async () => {
    const beforeSeq = runs?.at(-1)?.seq;
    if (!data || beforeSeq === undefined) return;
    const page = await runAction('load older runs', () => readPage(beforeSeq));
    if (!page) return;
    lowestSeq.current = page.runs.at(-1)?.seq ?? beforeSeq;
    setOlder({ after: data, runs: [...(more?.runs ?? []), ...page.runs], hasMore: page.hasMore });
    // A load that was under way doesn't reach so far.
    await reload();
  });

  const isBehind = held && held.version !== version && saved?.id === routineId;
  return {
    detail: isBehind ? { ...held.answer, routine: saved } : (held?.answer ?? null),
    /** Null while they load. */
    runs,
    hasMore: (more ?? data)?.hasMore ?? false,
    error,
    loads,
    reload,
    findingsOnly,
    setFindingsOnly(only: boolean) {
      lowestSeq.current = Number.POSITIVE_INFINITY;
      setFindingsOnly(only);
    },
    showOlder: () => void showOlder.run(),
  };
}

export type RoutineRuns = ReturnType<typeof useRoutineRuns>;

/** The selected run, from the list or else asked for by itself. Where there is none to show, selects the default. */
export function useSelectedRun(
  routineId: string,
  runs: RoutineRun[] | null,
  selected: string | undefined,
  select: (item: string) => void,
): RoutineRun | null {
  const listed = runs?.find(({ id }) => id === selected);
  const wanted = runs && !listed && selected !== ABOUT_ITEM ? (selected ?? null) : null;
  const fetched = useRoutinesRefetch(
    wanted,
    async () => runDetailIn(await boxApi().routinesRunGet(wanted!)).run,
    PAGE_POLL_MS,
  );
  const isForeign = fetched.data !== null && fetched.data.routineId !== routineId;
  const failure = fetched.data ? null : fetched.error;

  const lacksSelection = runs !== null && (!selected || isForeign || failure !== null);
  const selectDefault = useEffectEvent(() => {
    if (failure) routinesToast('error', couldNot('open that run', failure));
    select(defaultRunSelection(runs ?? []));
  });
  useEffect(() => {
    if (lacksSelection) selectDefault();
  }, [lacksSelection]);

  // A report that is being read stays when its row leaves the list.
  const run = listed ?? (isForeign ? null : fetched.data);
  const [last, setLast] = useState(run);
  if (run && run !== last) setLast(run);
  return run ?? (last?.id === selected ? last : null);
}
