/** The agent's todo list: which one to show, how much of it, and how far it has come. */
import type { TodoItem } from '../../../shared/transcript.ts';

type TodoStatus = 'in_progress' | 'pending' | 'completed' | 'cancelled';

const VISIBLE_TODOS_CAP = 5;

export function todoStatusOf(todo: TodoItem): TodoStatus {
  const status = String(todo.status ?? '').toLowerCase();
  return status === 'in_progress' || status === 'completed' || status === 'cancelled' ? status : 'pending';
}

const isTerminalTodo = (todo: TodoItem): boolean => ['completed', 'cancelled'].includes(todoStatusOf(todo));

/**
 * The length check matters because `every` is true for an empty list, which would otherwise count
 * as finished.
 */
export const allTodosTerminal = (todos: TodoItem[]): boolean =>
  todos.length > 0 && todos.every(isTerminalTodo);

/** What the stream last said goes before the transcript, even when it said that nothing is left. */
export function selectActiveTodos(
  live: TodoItem[] | null | undefined,
  fromTranscript: TodoItem[] | null | undefined,
  dismissed: boolean,
): TodoItem[] | null {
  // With `??` an empty live list still wins over the transcript, and the length check below then
  // turns it into null. `||` would behave the same here only because arrays are truthy.
  const todos = live ?? fromTranscript;
  return !dismissed && todos?.length ? todos : null;
}

interface VisibleTodos {
  visible: TodoItem[];
  hiddenPending: number;
  hiddenDone: number;
}

/**
 * Both finished states share a rank, so they keep the order they had among themselves.
 */
const ORDER: Record<TodoStatus, number> = { in_progress: 0, pending: 1, completed: 2, cancelled: 2 };

export function selectVisibleTodos(todos: TodoItem[], cap = VISIBLE_TODOS_CAP): VisibleTodos {
  const ordered = todos.toSorted((a, b) => ORDER[todoStatusOf(a)] - ORDER[todoStatusOf(b)]);
  // With a cap of 5, `d1 d2 d3 p1 p2 b3 r1` is ordered `r1 p1 p2 b3 d1 d2 d3`, which hides d2 and
  // d3: 0 pending, 2 done.
  const hidden = ordered.slice(cap);
  const hiddenDone = hidden.filter(isTerminalTodo).length;
  return { visible: ordered.slice(0, cap), hiddenPending: hidden.length - hiddenDone, hiddenDone };
}

export function formatHiddenTodosSummary(hiddenPending: number, hiddenDone: number): string | null {
  // A count of zero becomes false and is filtered out, so two zeros give null instead of a bare
  // plus sign.
  const counts = [hiddenPending > 0 && `${hiddenPending} pending`, hiddenDone > 0 && `${hiddenDone} done`];
  const shown = counts.filter(Boolean);
  return shown.length ? `+ ${shown.join(' & ')}` : null;
}

interface TodoProgress {
  total: number;
  /** Completed or cancelled. */
  settled: number;
  inProgress: number;
  /** 0 to 100. */
  settledPct: number;
  activePct: number;
  label: string;
  allSettled: boolean;
}

export function summarizeTodoProgress(todos: TodoItem[]): TodoProgress {
  const total = todos.length;
  const settled = todos.filter(isTerminalTodo).length;
  const inProgress = todos.filter(todo => todoStatusOf(todo) === 'in_progress').length;
  // An empty list gives 0 where the division would give NaN; 1 of 4 gives 25.
  const percent = (count: number) => (total ? (count / total) * 100 : 0);
  return {
    total,
    settled,
    inProgress,
    settledPct: percent(settled),
    activePct: percent(inProgress),
    label: `${settled}/${total}`,
    allSettled: allTodosTerminal(todos),
  };
}
