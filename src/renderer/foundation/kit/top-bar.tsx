import type { ReactNode } from 'react';
import { classes } from './classes.ts';
import styles from './top-bar.module.css';

interface TopBarProps {
  tone?: 'accent' | 'danger';
  /** Stands before the text. */
  sign?: ReactNode;
  text: ReactNode;
  /** Read out whenever the text changes. */
  live?: boolean;
  /** Buttons, or how far it is. */
  children?: ReactNode;
}

/** One line across the top of the main area. It may be the window's upper edge, so the window moves by it. */
export const TopBar = ({ tone, sign, text, live, children }: TopBarProps) => (
  <div className={classes(styles.bar, tone && styles[tone])} role={live ? 'status' : undefined}>
    {sign}
    <span className={styles.text}>{text}</span>
    {children}
  </div>
);
