/*
 * Draws small pill-shaped controls: a single chip, a group of chips for choosing one value, and a
 * chip split into two or three segments. None of them keeps state: the owner passes in what is
 * selected, expanded or busy and hears presses through callbacks. ChipGroup builds on Chip, while
 * SplitChip draws its own buttons.
 */
import type { ReactNode, Ref } from 'react';
import styles from './chips.module.css';
import { classes } from './classes.ts';

interface ChipProps {
  /**
   * Only changes the look; assistive technology learns the state from `pressed`.
   */
  on?: boolean;
  /** Given, the chip is announced as a toggle in this state. */
  pressed?: boolean;
  disabled?: boolean;
  onClick?: () => void;
  title?: string;
  hook?: string;
  children?: ReactNode;
}

export function Chip({ on, pressed, disabled, onClick, title, hook, children }: ChipProps) {
  return (
    <button
      type="button"
      className={classes(hook, styles.chip, on && styles.on)}
      disabled={disabled}
      title={title}
      aria-pressed={pressed}
      onClick={onClick}
    >
      {children}
    </button>
  );
}

interface ChipGroupProps<Value extends string | number> {
  /** The group's accessible name. */
  label: string;
  /**
   * With null, undefined or a value that no option has, no chip is selected.
   */
  value: Value | null | undefined;
  /**
   * Values also serve as React keys, so they must be unique within the group.
   */
  options: readonly { value: Value; label: ReactNode }[];
  /**
   * Also called when the selected chip is pressed again, with the same value.
   */
  onChange: (value: Value) => void;
}

export function ChipGroup<Value extends string | number>({
  label,
  value,
  options,
  onChange,
}: ChipGroupProps<Value>) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a frame and a legend of its own.
    <div className={styles.group} role="group" aria-label={label}>
      {options.map(option => (
        <Chip
          key={option.value}
          on={option.value === value}
          pressed={option.value === value}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </Chip>
      ))}
    </div>
  );
}

interface SplitChipProps {
  left: ReactNode;
  right: ReactNode;
  onLeftClick?: () => void;
  onRightClick?: () => void;
  leftTitle?: string;
  rightTitle?: string;
  leftBtnRef?: Ref<HTMLButtonElement>;
  rightBtnRef?: Ref<HTMLButtonElement>;
  hook?: string;
  leftHook?: string;
  rightHook?: string;
  /** Which segments are announced as opening a list. */
  popup?: boolean | { left?: boolean; right?: boolean };
  leftExpanded?: boolean;
  rightExpanded?: boolean;
  /**
   * Accents on the left and right segments are left out while loading.
   */
  leftAccent?: boolean;
  rightAccent?: boolean;
  /**
   * Null or undefined leaves the third segment out; other values, even 0 or an empty string, draw
   * it.
   */
  extra?: ReactNode;
  onExtraClick?: () => void;
  extraTitle?: string;
  /**
   * The third segment's accessible name, needed when `extra` is just an icon.
   */
  extraLabel?: string;
  extraHook?: string;
  /**
   * When false, the attribute is left out, so the segment is announced as a plain button rather
   * than as a toggle that is off.
   */
  extraPressed?: boolean;
  /**
   * Applies to the third segment alone; the other two can't be disabled.
   */
  extraDisabled?: boolean;
  /** Busy, though clicks still reach the owner. */
  loading?: boolean;
}

export function SplitChip({
  left,
  right,
  onLeftClick,
  onRightClick,
  leftTitle,
  rightTitle,
  leftBtnRef,
  rightBtnRef,
  hook,
  leftHook,
  rightHook,
  popup = false,
  leftExpanded,
  rightExpanded,
  leftAccent,
  rightAccent,
  extra,
  onExtraClick,
  extraTitle,
  extraLabel,
  extraHook,
  extraPressed,
  extraDisabled,
  loading,
}: SplitChipProps) {
  // A plain boolean counts for both segments. With { right: true } only the right one is announced
  // as opening a list, since the missing `left` is undefined.
  const opens = typeof popup === 'object' ? popup : { left: popup, right: popup };
  return (
    <div
      className={classes(hook, styles.chip, styles.split, !loading && styles.live)}
      aria-busy={loading || undefined}
    >
      <button
        type="button"
        ref={leftBtnRef}
        className={classes(leftHook, styles.segment, leftAccent && !loading && styles.accent)}
        title={leftTitle}
        aria-haspopup={opens.left ? 'listbox' : undefined}
        aria-expanded={leftExpanded}
        onClick={onLeftClick}
      >
        {left}
      </button>
      <button
        type="button"
        ref={rightBtnRef}
        className={classes(rightHook, styles.segment, rightAccent && !loading && styles.accent)}
        title={rightTitle}
        aria-haspopup={opens.right ? 'listbox' : undefined}
        aria-expanded={rightExpanded}
        onClick={onRightClick}
      >
        {right}
      </button>
      {extra != null && (
        <button
          type="button"
          className={classes(extraHook, styles.segment, styles.extra, extraPressed && styles.accent)}
          disabled={extraDisabled}
          title={extraTitle}
          aria-label={extraLabel}
          aria-pressed={(extraPressed && !loading) || undefined}
          onClick={onExtraClick}
        >
          {extra}
        </button>
      )}
    </div>
  );
}
