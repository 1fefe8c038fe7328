/** What stands below the last message, and scrolls with it. */
import { type ReactNode, useRef } from 'react';
import type { TodoItem } from '../../../shared/transcript.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { NoteOnItsWay } from '../voice/in-rows.tsx';
import { ActiveTodos } from './active-todos.tsx';
import styles from './transcript.module.css';
import { type Work, WorkingIndicator } from './working-indicator.tsx';

export interface TailContext extends Work {
  running: boolean;
  /** The last row says how long its turn took. */
  isEnded: boolean;
  showThinking: boolean;
  todos: TodoItem[] | null;
  onDismissTodos?: () => void;
  cards: ReactNode;
}

export const TranscriptTail = ({ context }: { context: TailContext }) => {
  const { running, isEnded, liveTurn, progress, toolGroup, showThinking, todos, onDismissTodos, cards } =
    context;
  const hasWorked = useRef(false);
  // Latches: once a render has seen the agent run, this stays true for as long as the tail is
  // mounted.
  hasWorked.current ||= running;
  // Work seen here has stopped, but the last row has no footer yet. A transcript first opened at
  // rest never gets this state, since `hasWorked` is still false there. It clears as soon as
  // `isEnded` turns true or a new turn runs.
  const isEnding = hasWorked.current && !running && !isEnded;
  return (
    <div className={classes(styles.column, styles.tail)}>
      <NoteOnItsWay />
      <div className={classes(styles.working, isEnding && styles.ending)}>
        <WorkingIndicator {...{ running, liveTurn, progress, toolGroup, showThinking }} />
      </div>
      {todos && todos.length > 0 && <ActiveTodos todos={todos} onDismiss={onDismissTodos} />}
      {cards}
    </div>
  );
};
