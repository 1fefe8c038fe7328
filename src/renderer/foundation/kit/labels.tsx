/*
 * Draws small inline marks from props alone, without state. Tones and sizes become class names of
 * one style sheet, which `classes` joins. Pill, dot and badge all use `styles.warn`, so a change
 * to that class has to suit all three.
 */
import type { ReactNode } from 'react';
import { classes } from './classes.ts';
import styles from './labels.module.css';

interface PillProps {
  tone: 'neutral' | 'accent' | 'warn' | 'ok' | 'danger';
  border?: boolean;
  size?: 'meta' | 'label';
  icon?: ReactNode;
  children?: ReactNode;
}

/**
 * The icon is hidden from screen readers, so the children have to carry the meaning. `tone` is
 * itself the class name, while the size "meta" adds none.
 */
export function Pill({ tone, border, size = 'meta', icon, children }: PillProps) {
  return (
    <span
      className={classes(
        styles.pill,
        styles[tone],
        border && styles.border,
        size === 'label' && styles.label,
      )}
    >
      {icon && <span aria-hidden="true">{icon}</span>}
      {children}
    </span>
  );
}

export type DotTone = 'running' | 'error' | 'warn' | 'ok' | 'accent' | 'idle';

/**
 * "idle" has no entry: its lookup gives undefined, and the dot keeps only `styles.dot`.
 */
const DOT: Record<string, string | undefined> = {
  running: styles.running,
  error: styles.error,
  warn: styles.warn,
  ok: styles.ok,
  accent: styles.accent,
};

/** A tone that it doesn't know is drawn as idle. */
export const StatusDot = ({ tone }: { tone: DotTone | (string & {}) }) => (
  <i className={classes(styles.dot, DOT[tone])} />
);

interface MetaBadgeProps {
  tone?: 'neutral' | 'warn' | 'danger';
  title?: string;
  children?: ReactNode;
}

export const MetaBadge = ({ tone = 'neutral', title, children }: MetaBadgeProps) => (
  <span className={classes(styles.badge, styles[tone])} title={title}>
    {children}
  </span>
);

interface TagProps {
  icon?: ReactNode;
  title?: string;
  tone?: 'default' | 'accent';
  size?: 'md' | 'sm';
  /** Text alone, without the frame. */
  plain?: boolean;
  /** Digits of one width, for figures that change. */
  numeric?: boolean;
  children?: ReactNode;
}

/**
 * "default" and "md" add no class. Unlike in `Pill`, the icon stays visible to screen readers.
 */
export const Tag = ({ icon, title, tone = 'default', size = 'md', plain, numeric, children }: TagProps) => (
  <span
    className={classes(
      styles.tag,
      tone === 'accent' && styles.accent,
      size === 'sm' && styles.sm,
      plain && styles.plain,
      numeric && styles.numeric,
    )}
    title={title}
  >
    {icon}
    {children}
  </span>
);

export const Kbd = ({ children }: { children?: ReactNode }) => <kbd className={styles.kbd}>{children}</kbd>;
