/** Tonight's plan, and the order that the user gives it. */
import { useLayoutEffect, useRef, useState } from 'react';
import type { TonightTask, TonightVerb } from '../../../shared/cto.ts';
import { boxApi } from '../../foundation/api.ts';
import { useRead } from '../../foundation/use-read.ts';
import { failureText } from '../../rules/failures.ts';
import { attempt } from '../attempt.ts';
import { tellFailure } from '../details/telling.ts';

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

const readPlan = () =>
  boxApi()
    .ctoTonightGet()
    .catch(error => {
      tellFailure(failureText(error, "Couldn't refresh tonight's plan"));
      throw error;
    });

type Plan = Awaited<ReturnType<typeof readPlan>>;

/** A burst of the box's notices leads to one read. */
const SETTLE_MS = 200;

export function useTonight() {
  const [expanded, setExpanded] = useState(false);
  const [known, setKnown] = useState(false);
  const isOpen = useRef(false);
  useLayoutEffect(() => {
    isOpen.current = expanded;
  });
  const { data, loading, reload } = useRead(known ? 'cto-tonight' : null, readPlan, {
    settleMs: SETTLE_MS,
    // An open list follows the box, or a move would send an order that lacks a new task.
    changes: (api, changed) => [api.onCtoState?.(() => isOpen.current && changed())],
  });
  /** Shows at once, until the box has it. */
  const [order, setOrder] = useState<Order | null>(null);
  const wanted = useRef<Order | null>(null);
  const tasks = inOrder(data?.tasks ?? [], order);

  async function expand(open: boolean) {
    setExpanded(open);
    setKnown(true);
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
    known: data !== null,
    pinned: Boolean(data?.window?.pinnedOrder.length),
    windowOpen: data?.window?.state === 'open',
    expand,
    move,
    act,
    refresh: reload,
  };
}
