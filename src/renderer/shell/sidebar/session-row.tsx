/** What the rows of the sidebar's rail are made of. */
import { Pin, X } from 'lucide-react';
import type { ComponentProps, MouseEvent, ReactNode, SyntheticEvent } from 'react';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { LEFT_BY_CLICK } from '../../foundation/kit/keys-after-click.ts';
import { ROW_SELECTED } from '../../foundation/kit/layout.tsx';
import { MarqueeLabel } from '../../foundation/kit/marquee-label.tsx';
import { useNameRef } from '../../foundation/kit/take-focus.ts';
import styles from './rail.module.css';
import type { Dot } from './row-status.ts';

interface SessionRowProps extends Omit<ComponentProps<'div'>, 'children'> {
  status: Dot;
  name: ReactNode;
  onRename?: () => void;
  /** Lets a name that doesn't fit show its end. */
  marquee?: boolean;
  selected?: boolean;
  child?: boolean;
  lastChild?: boolean;
  age?: string | null;
  /** Shown only under the pointer. */
  ageStale?: boolean;
  trailing?: ReactNode;
}

export function SessionRow({
  status,
  name,
  onRename,
  marquee = false,
  selected = false,
  child = false,
  lastChild = false,
  age,
  ageStale = false,
  trailing,
  className,
  tabIndex = -1,
  ...row
}: SessionRowProps) {
  return (
    <div
      role="treeitem"
      tabIndex={tabIndex}
      data-rail-row=""
      className={classes(
        styles.row,
        child && styles.child,
        lastChild && styles.last,
        selected && (child ? styles.selectedChild : ROW_SELECTED),
        className,
      )}
      aria-description={status.title}
      {...row}
    >
      <i className={classes(styles.dot, styles[status.variant])} title={status.title} aria-hidden="true" />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has F2 for it. */}
      <span className={styles.name} onDoubleClick={onRename}>
        {marquee ? <MarqueeLabel>{name}</MarqueeLabel> : name}
      </span>
      <span className={classes(styles.age, ageStale && styles.stale)}>{age}</span>
      {trailing}
    </div>
  );
}

interface DeletableSessionRowProps extends SessionRowProps {
  onRequestDelete: () => void;
}

/** A row that a right click asks to close. */
export const DeletableSessionRow = ({ onRequestDelete, ...row }: DeletableSessionRowProps) => (
  <SessionRow
    {...row}
    onContextMenu={event => {
      event.preventDefault();
      event.stopPropagation();
      onRequestDelete();
    }}
  />
);

export const JobStepsChip = ({ text }: { text: string }) => (
  <span className={styles.age} title="Steps done / total" data-testid="job-steps-chip">
    {text}
  </span>
);

interface RowControlProps {
  /** The tooltip. A screen reader hears the row's name after it. */
  label: string;
  of?: string;
  icon: ReactNode;
  onClick: () => void;
}

/** The small button at a row's end, there under the pointer and for the keyboard. The row hears nothing of it. */
const RowControl = ({ label, of, icon, onClick }: RowControlProps) => (
  <IconButton
    label={of ? `${label} ${of}` : label}
    title={label}
    icon={icon}
    hook={styles.control}
    onClick={(event: MouseEvent) => {
      event.stopPropagation();
      onClick();
    }}
  />
);

export const PinSlot = ({ of, pinned, onToggle }: { of: string; pinned: boolean; onToggle: () => void }) => (
  <RowControl
    of={of}
    label={pinned ? 'Unpin' : 'Pin'}
    icon={<Pin fill={pinned ? 'currentColor' : 'none'} />}
    onClick={onToggle}
  />
);

export const RemoveSlot = ({ label, of, onRemove }: { label: string; of?: string; onRemove: () => void }) => (
  <RowControl label={label} of={of} icon={<X />} onClick={onRemove} />
);

/** The text being typed for a new name, and what ends it. */
export interface Renaming {
  value: string;
  /** Nothing has been typed yet. */
  isUntouched: boolean;
  onChange: (value: string) => void;
  onCommit: () => void;
  onCancel: () => void;
}

const keepInside = (event: SyntheticEvent) => event.stopPropagation();

export function RenameInput(props: Renaming & { size: 'window' | 'project' }) {
  const { value, isUntouched, onChange, onCommit, onCancel, size } = props;
  return (
    <input
      ref={useNameRef(isUntouched)}
      {...LEFT_BY_CLICK}
      className={classes(styles.rename, size === 'project' && styles.ownCase)}
      value={value}
      aria-label="New name"
      autoComplete="off"
      spellCheck={false}
      onChange={event => onChange(event.target.value)}
      onBlur={onCommit}
      onClick={keepInside}
      onDoubleClick={keepInside}
      onContextMenu={keepInside}
      onKeyDown={event => {
        event.stopPropagation();
        if (event.nativeEvent.isComposing) return;
        if (event.key === 'Enter') onCommit();
        if (event.key === 'Escape') onCancel();
      }}
    />
  );
}
