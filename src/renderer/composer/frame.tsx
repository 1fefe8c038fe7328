/** What composers are built of; the new-session screen lays its own out of the same. */
import type { MouseEvent, ReactNode, RefObject } from 'react';
import { classes } from '../foundation/kit/classes.ts';
import styles from './frame.module.css';

const CONTROL = 'button, a, [role="button"]';

interface InputFrameProps {
  /** Has the focus whenever the frame is pressed, unless it is on a control: that leaves the focus where it is. */
  fieldRef: RefObject<HTMLElement | null>;
  refreshing?: boolean;
  children: ReactNode;
}

export function InputFrame({ fieldRef, refreshing, children }: InputFrameProps) {
  const keepFocus = (event: MouseEvent) => {
    if (event.target === fieldRef.current) return;
    event.preventDefault();
    if (!(event.target as Element).closest(CONTROL)) fieldRef.current?.focus();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the field in it has the keyboard's way in.
    <div className={classes(styles.frame, refreshing && styles.refreshing)} onMouseDown={keepFocus}>
      {children}
    </div>
  );
}

interface FrameButtonProps {
  tone?: 'send' | 'stop';
  label: string;
  title: string;
  disabled?: boolean;
  onClick: () => void;
  children?: ReactNode;
}

export const FrameButton = ({
  tone = 'send',
  label,
  title,
  disabled,
  onClick,
  children,
}: FrameButtonProps) => (
  <button
    type="button"
    className={classes(styles.button, styles[tone])}
    aria-label={label}
    title={title}
    disabled={disabled}
    onClick={onClick}
  >
    {children}
  </button>
);

/** The chips below the frame. What comes after `end` keeps to the right. */
export const ChipRow = ({ children, end }: { children: ReactNode; end?: ReactNode }) => (
  <div className={styles.chips}>
    {children}
    {end && <div className={styles.end}>{end}</div>}
  </div>
);
