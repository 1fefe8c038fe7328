import type { AriaAttributes, MouseEvent, ReactNode, Ref } from 'react';
import styles from './buttons.module.css';
import { classes } from './classes.ts';
import { once } from './stray-presses.ts';

export type ButtonTone = 'default' | 'primary' | 'ghost' | 'danger';

/** The small accent buttons of top bars and toasts. */
export const BANNER_BTN = classes(styles.button, styles.sm, styles.tint);

/** A button that reads as a link, in or beside a line of text. */
export const LINK_BTN = styles.link;

interface ButtonProps {
  tone: ButtonTone;
  /** "sm" is for buttons inside a row or a bar. */
  size?: 'sm' | 'md' | 'lg';
  block?: boolean;
  type?: 'button' | 'submit' | 'reset';
  onClick?: (event: MouseEvent<HTMLButtonElement>) => void;
  title?: string;
  ariaLabel?: string;
  ariaPressed?: boolean;
  disabled?: boolean;
  loading?: boolean;
  /** Inert like a disabled button, but it keeps its tooltip and its place in the tab order. */
  ariaDisabled?: boolean;
  hook?: string;
  buttonRef?: Ref<HTMLButtonElement>;
  children?: ReactNode;
}

const swallow = (event: MouseEvent) => event.preventDefault();

export function Button({
  tone,
  size = 'md',
  block,
  type = 'button',
  onClick,
  title,
  ariaLabel,
  ariaPressed,
  disabled,
  loading,
  ariaDisabled,
  hook,
  buttonRef,
  children,
}: ButtonProps) {
  const off = disabled || loading || ariaDisabled;
  // A switch goes on and off as quickly as it is pressed.
  const act = ariaPressed === undefined ? once(onClick) : onClick;
  return (
    <button
      type={type}
      ref={buttonRef}
      className={classes(
        hook,
        styles.button,
        styles[tone],
        size !== 'md' && styles[size],
        block && styles.block,
        off && styles.off,
      )}
      disabled={disabled || loading}
      title={title}
      aria-label={ariaLabel}
      aria-pressed={ariaPressed || undefined}
      aria-busy={loading || undefined}
      aria-disabled={ariaDisabled || undefined}
      onClick={ariaDisabled ? swallow : act}
    >
      {children}
    </button>
  );
}

interface SplitButtonProps {
  left: ReactNode;
  right: ReactNode;
  onLeftClick?: () => void;
  onRightClick?: () => void;
  leftTitle?: string;
  rightTitle?: string;
  leftHook?: string;
  rightHook?: string;
  /** Tells that a choice other than the default is selected. */
  rightAccent?: boolean;
  rightExpanded?: boolean;
  rightBtnRef?: Ref<HTMLButtonElement>;
  disabled?: boolean;
  /** Busy, though clicks still reach the owner. */
  loading?: boolean;
}

export function SplitButton({
  left,
  right,
  onLeftClick,
  onRightClick,
  leftTitle,
  rightTitle,
  leftHook,
  rightHook,
  rightAccent,
  rightExpanded,
  rightBtnRef,
  disabled,
  loading,
}: SplitButtonProps) {
  const live = !disabled && !loading;
  return (
    <div
      className={classes(styles.split, live && styles.live, disabled && styles.off)}
      aria-busy={loading || undefined}
    >
      <button
        type="button"
        className={classes(leftHook, styles.segment)}
        disabled={disabled}
        title={leftTitle}
        onClick={once(onLeftClick)}
      >
        {left}
      </button>
      <button
        type="button"
        ref={rightBtnRef}
        className={classes(rightHook, styles.segment, rightAccent && live && styles.accent)}
        disabled={disabled}
        title={rightTitle}
        aria-haspopup="listbox"
        aria-expanded={rightExpanded}
        onClick={onRightClick}
      >
        {right}
      </button>
    </div>
  );
}

interface IconButtonProps {
  /** The accessible name, and the tooltip unless `title` is given. */
  label: string;
  icon: ReactNode;
  onClick?: (event: MouseEvent<HTMLButtonElement>) => void;
  title?: string;
  size?: 'md' | 'xl';
  disabled?: boolean;
  ariaHaspopup?: AriaAttributes['aria-haspopup'];
  ariaExpanded?: boolean;
  hook?: string;
  buttonRef?: Ref<HTMLButtonElement>;
}

export function IconButton({
  label,
  icon,
  onClick,
  title = label,
  size = 'md',
  disabled,
  ariaHaspopup,
  ariaExpanded,
  hook,
  buttonRef,
}: IconButtonProps) {
  return (
    <button
      type="button"
      ref={buttonRef}
      className={classes(hook, styles.icon, size === 'xl' && styles.xl)}
      disabled={disabled}
      title={title}
      aria-label={label}
      aria-haspopup={ariaHaspopup}
      aria-expanded={ariaExpanded}
      onClick={onClick}
    >
      <span aria-hidden="true">{icon}</span>
    </button>
  );
}
