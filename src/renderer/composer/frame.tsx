/** What composers are built of; the new-session screen lays its own out of the same. */
import { type MouseEvent, type ReactNode, type RefObject, useEffect } from 'react';
import { classes } from '../foundation/kit/classes.ts';
import { HAS_OWN_KEYS } from '../foundation/kit/keys-after-click.ts';
import { PANE } from '../foundation/kit/panes.ts';
import { CONTROL, once } from '../foundation/kit/stray-presses.ts';
import { textFieldAt } from '../foundation/kit/take-focus.ts';
import styles from './frame.module.css';

/** Letters and what is pasted reach the field from everywhere, whatever was clicked before. */
export function useLettersInto(fieldRef: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, ctrlKey, metaKey, altKey, shiftKey, target } = event;
      const isLetter = key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey;
      // With Shift it turns a file's view.
      const isPaste = key.toLowerCase() === 'v' && (ctrlKey || metaKey) && !altKey && !shiftKey;
      if (!(isLetter || isPaste) || event.isComposing || event.defaultPrevented) return;
      if (textFieldAt(target) || (target as Element).closest(`select, ${HAS_OWN_KEYS}`)) return;
      // Other chats are there too, but hidden.
      if (fieldRef.current?.checkVisibility?.() !== false) fieldRef.current?.focus();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [fieldRef]);
}

interface InputFrameProps {
  /** Has the focus whenever the frame is pressed, unless it is on a control: that leaves the focus where it is. */
  fieldRef: RefObject<HTMLElement | null>;
  refreshing?: boolean;
  recording?: boolean;
  children: ReactNode;
}

export function InputFrame({ fieldRef, refreshing, recording, children }: InputFrameProps) {
  const keepFocus = (event: MouseEvent) => {
    if (event.target === fieldRef.current) return;
    event.preventDefault();
    if (!(event.target as Element).closest(CONTROL)) fieldRef.current?.focus();
  };
  useLettersInto(fieldRef);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the field in it has the keyboard's way in.
    <div
      className={classes(styles.frame, refreshing && styles.refreshing, recording && styles.recording)}
      onMouseDown={keepFocus}
      {...PANE}
    >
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
    onClick={once(() => onClick())}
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
