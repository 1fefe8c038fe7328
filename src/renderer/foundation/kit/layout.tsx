import type { KeyboardEvent, MouseEvent, ReactNode, SyntheticEvent } from 'react';
import { classes } from './classes.ts';
import styles from './layout.module.css';

interface CardProps {
  /** Wins over `warn`. */
  danger?: boolean;
  warn?: boolean;
  elevated?: boolean;
  header?: ReactNode;
  actions?: ReactNode;
  children?: ReactNode;
}

export function Card({ danger, warn, elevated, header, actions, children }: CardProps) {
  const tone = danger ? styles.danger : warn && styles.warn;
  return (
    <div className={classes(styles.card, tone, elevated && styles.elevated)}>
      {header && <div className={styles.header}>{header}</div>}
      {children && <div className={styles.body}>{children}</div>}
      {actions && <div className={styles.actions}>{actions}</div>}
    </div>
  );
}

interface MeasureColumnProps {
  stacked?: boolean;
  width?: 'measure' | 'full';
  children?: ReactNode;
}

export const MeasureColumn = ({ stacked, width = 'measure', children }: MeasureColumnProps) => (
  <div className={classes(styles.column, width === 'full' && styles.full, stacked && styles.stacked)}>
    {children}
  </div>
);

const INNER_CONTROL = 'label, input, button, a, select, textarea';

/** Whether the event comes from within the row, and not from a menu that a control in it has opened elsewhere. */
const isInside = ({ currentTarget, target }: SyntheticEvent, selector = '*') =>
  currentTarget.contains((target as Element).closest(selector));

interface ListRowProps {
  leading?: ReactNode;
  name: ReactNode;
  secondary?: ReactNode;
  trailing?: ReactNode;
  onClick?: () => void;
  /** The row only widens a control in it for the pointer: that one takes the keyboard, and the row is no button. */
  pointerOnly?: boolean;
  title?: string;
  className?: string;
}

export function ListRow({
  leading,
  name,
  secondary,
  trailing,
  onClick,
  pointerOnly,
  title,
  className,
}: ListRowProps) {
  const actions = onClick && {
    'data-clickable': '',
    ...(!pointerOnly && { role: 'button', tabIndex: 0 }),
    onClick: (event: MouseEvent) => {
      if (isInside(event) && !isInside(event, INNER_CONTROL)) onClick();
    },
    onKeyDown: (event: KeyboardEvent) => {
      if (!isInside(event) || (event.key !== 'Enter' && event.key !== ' ')) return;
      event.preventDefault();
      onClick();
    },
  };
  return (
    <div className={classes(className, styles.row)} title={title} {...actions}>
      {leading}
      <span className={styles.name}>{name}</span>
      {secondary && <span className={styles.secondary}>{secondary}</span>}
      {trailing && <span className={styles.trailing}>{trailing}</span>}
    </div>
  );
}

/** The look of the selected row in the sidebar's rail, laid over the row's own. */
export const ROW_SELECTED = styles.selected;

interface OutputWellProps {
  /** "attached" joins it to the card header above, "standalone" is a box of its own. */
  variant: 'attached' | 'standalone';
  /** Pixels, or a length; what is longer scrolls. */
  maxHeight?: number | string;
  /** Without the padding, for content whose rows reach from edge to edge. */
  flush?: boolean;
  children?: ReactNode;
}

export const OutputWell = ({ variant, maxHeight, flush, children }: OutputWellProps) => (
  <div
    className={classes(styles.well, variant === 'attached' && styles.attached, flush && styles.flush)}
    style={{ maxHeight }}
  >
    {children}
  </div>
);
