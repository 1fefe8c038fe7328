/** Tonight's plan, and the order that the user gives it. */
import { useRef, useState } from 'react';
import type { WindowApi } from '../../../shared/api.ts';
import type { TonightTask, TonightVerb } from '../../../shared/cto.ts';
import { boxApi } from '../../foundation/api.ts';
import { attempt } from '../attempt.ts';
import { useList } from './use-list.ts';

type Order = readonly string[];

const idsOf = (tasks: readonly TonightTask[]): Order => tasks.map(({ id }) => id);

/** What the order doesn't name stands last: it has come since. */
export function inOrder(tasks: TonightTask[], order: Order | null): TonightTask[] {
  if (!order) return tasks;
  const placeOf = ({ id }: TonightTask) => (order.includes(id) ? order.indexOf(id) : order.length);
  return tasks.toSorted((a, b) => placeOf(a) - placeOf(b));
}

/** Null when there is nothing to change places with. */
export function moved(ids: Order, id: string, step: 1 | -1): Order | null {
  const from = ids.indexOf(id);
  const neighbour = from < 0 ? undefined : ids[from + step];
  return neighbour === undefined ? null : ids.with(from, neighbour).with(from + step, id);
}

type Plan = Awaited<ReturnType<WindowApi['ctoTonightGet']>>;

/** The line over the tasks already tells whether they run. */
export function useTonight(isLineInSight: boolean) {
  const [expanded, setExpanded] = useState(false);
  const [known, setKnown] = useState(isLineInSight);
  if (isLineInSight && !known) setKnown(true);
  const { data, loading, error, reload } = useList(known ? "tonight's plan" : null, isLineInSight, api =>
    api.ctoTonightGet?.(),
  );
  /** Shows at once, until the box has it. */
  const [order, setOrder] = useState<Order | null>(null);
  const wanted = useRef<Order | null>(null);
  const tasks = inOrder(data?.tasks ?? [], order);

  async function expand(open: boolean) {
    setExpanded(open);
    if (open) await reload();
  }

  const act = (what: string, verb: TonightVerb, thrown?: string, isDone?: (plan: Plan) => boolean) =>
    attempt(what, () => boxApi().ctoTonightAct(verb), { thrown }, { reload, isDone });

  /** Of quick moves the first goes out, and after it where the last has led. */
  async function move(id: string, step: 1 | -1): Promise<void> {
    const next = moved(idsOf(inOrder(tasks, wanted.current)), id, step);
    if (!next) return;
    const isSending = wanted.current !== null;
    wanted.current = next;
    setOrder(next);
    if (isSending) return;
    for (let sent: Order | null = null; sent !== wanted.current; ) {
      const ids: Order = wanted.current;
      const isDone = (plan: Plan) => idsOf(plan.tasks).join() === ids.join();
      if (!(await act('reorder', { action: 'reorder', ids: [...ids] }, 'reorder tasks', isDone))) break;
      sent = ids;
    }
    wanted.current = null;
    setOrder(null);
  }

  return {
    tasks,
    expanded,
    loading,
    error,
    pinned: Boolean(data?.window?.pinnedOrder.length),
    windowOpen: data?.window?.state === 'open',
    expand,
    move,
    act,
    refresh: reload,
  };
}
