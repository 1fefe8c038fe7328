/** What stands below the last message, and scrolls with it. */
import type { ReactNode } from 'react';
import type { TodoItem } from '../../../shared/transcript.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { ActiveTodos } from './active-todos.tsx';
import styles from './transcript.module.css';
import { type Work, WorkingIndicator } from './working-indicator.tsx';

export interface TailContext extends Work {
  running: boolean;
  showThinking: boolean;
  todos: TodoItem[] | null;
  onDismissTodos?: () => void;
  cards: ReactNode;
}

export const TranscriptTail = ({ context }: { context: TailContext }) => {
  const { running, liveTurn, progress, toolGroup, showThinking, todos, onDismissTodos, cards } = context;
  return (
    <div className={classes(styles.column, styles.tail)}>
      <div className={styles.working}>
        <WorkingIndicator {...{ running, liveTurn, progress, toolGroup, showThinking }} />
      </div>
      {todos && todos.length > 0 && <ActiveTodos todos={todos} onDismiss={onDismissTodos} />}
      {cards}
    </div>
  );
};
