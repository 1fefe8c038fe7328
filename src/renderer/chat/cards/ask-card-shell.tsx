import type { KeyboardEventHandler, ReactNode } from 'react';
import { classes } from '../../foundation/kit/classes.ts';
import { styleForWords } from '../../foundation/kit/endless-words.ts';
import { renderHintSegments } from '../../foundation/kit/hint-segments.tsx';
import styles from './ask-card-shell.module.css';
import { ASKS } from './card-area.tsx';
import { SUBJECT } from './card-stack.tsx';

interface AskCardShellProps {
  badge: ReactNode;
  tone: 'accent' | 'warn';
  title: string;
  subtitle?: string;
  /** Cuts a subtitle that is no sentence instead of wrapping it. */
  oneLine?: boolean;
  body?: ReactNode;
  actions: ReactNode;
  /** The action at the row's end. */
  lastAction?: ReactNode;
  onKeyDown?: KeyboardEventHandler;
}

/** The frame of every card on which the user answers the agent. */
export const AskCardShell = ({
  badge,
  tone,
  title,
  subtitle,
  oneLine,
  body,
  actions,
  lastAction,
  onKeyDown,
}: AskCardShellProps) => (
  <article {...ASKS} className={styles.card} aria-label={title} onKeyDown={onKeyDown}>
    <header className={styles.header}>
      <span className={classes(styles.badge, styles[tone])} aria-hidden="true">
        {badge}
      </span>
      <div className={styles.words} style={styleForWords(title, subtitle)}>
        <b>{title}</b>
        {subtitle && (
          <p className={classes(oneLine && styles.cut)} title={oneLine ? subtitle : undefined}>
            {oneLine ? subtitle : renderHintSegments(subtitle)}
          </p>
        )}
      </div>
    </header>
    {body && (
      <div {...SUBJECT} className={styles.body}>
        {body}
      </div>
    )}
    <div className={styles.actions}>
      {actions}
      {lastAction && <span className={styles.last}>{lastAction}</span>}
    </div>
  </article>
);

/** The key that presses a card's main button. It shows while it does: in a field of the card, and on the button. */
export const EnterSign = () => (
  <span className={styles.key} aria-hidden="true">
    ⏎
  </span>
);
