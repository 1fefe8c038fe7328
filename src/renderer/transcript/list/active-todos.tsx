/** The agent's own list of what it has to do. */

import { Check, X } from 'lucide-react';
import { memo } from 'react';
import type { TodoItem } from '../../../shared/transcript.ts';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { styleForWords } from '../../foundation/kit/endless-words.ts';
import { Linkified } from '../text/links.tsx';
import styles from './active-todos.module.css';
import {
  formatHiddenTodosSummary,
  selectVisibleTodos,
  summarizeTodoProgress,
  todoStatusOf,
} from './todos.ts';

/**
 * Only 'completed' gets a tick; other states differ just by `data-status`. The mark is hidden from
 * screen readers.
 */
const TodoMark = ({ status }: { status: ReturnType<typeof todoStatusOf> }) => (
  <i className={styles.mark} data-status={status} aria-hidden="true">
    {status === 'completed' && <Check size={8} />}
  </i>
);

interface ActiveTodosProps {
  todos: TodoItem[];
  /**
   * Without it the list has no dismiss button.
   */
  onDismiss?: () => void;
}

/**
 * `memo` compares props by identity, so a changed list has to come as a new array: one altered in
 * place wouldn't be drawn again.
 */
export const ActiveTodos = memo(function ActiveTodos({ todos, onDismiss }: ActiveTodosProps) {
  // Reckoned from the whole list, not just the rows shown. The two percentages are the widths of
  // the bar's two pieces, settled first, then active.
  const { settledPct, activePct, label, allSettled } = summarizeTodoProgress(todos);
  const { visible, hiddenPending, hiddenDone } = selectVisibleTodos(todos);
  const hidden = formatHiddenTodosSummary(hiddenPending, hiddenDone);
  return (
    <section className={styles.card} aria-label="Todo">
      <header>
        <h3>Todo</h3>
        <span className={classes(styles.progress, allSettled && styles.settled)}>{label}</span>
        {onDismiss && <IconButton label="Dismiss todo list" icon={<X />} onClick={onDismiss} />}
      </header>
      <div className={styles.bar}>
        <i style={{ width: `${settledPct}%` }} />
        <i style={{ width: `${activePct}%` }} />
      </div>
      <ul>
        {visible.map((todo, index) => (
          <li key={index} data-status={todoStatusOf(todo)}>
            <TodoMark status={todoStatusOf(todo)} />
            <span style={styleForWords(todo.content)}>
              <Linkified text={todo.content} />
            </span>
          </li>
        ))}
      </ul>
      {hidden && <p className={styles.hidden}>{hidden}</p>}
    </section>
  );
});
