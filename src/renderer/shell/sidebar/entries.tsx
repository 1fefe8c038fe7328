/** The fixed entries above the projects. */
import { CalendarClock } from 'lucide-react';
import type { CtoState } from '../../../shared/box-services.ts';
import { badgeLabel, dotTone } from '../../cto/sidebar-entry.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { Pill, StatusDot } from '../../foundation/kit/labels.tsx';
import { ROW_SELECTED } from '../../foundation/kit/layout.tsx';
import { countOf } from '../../rules/format.ts';
import { RailButton } from './rows.tsx';
import styles from './sidebar.module.css';

/**
 * The label carries the meaning of the number in words, since the pill shows bare digits and a
 * colour.
 */
interface CountProps {
  tone: 'danger' | 'accent';
  count: number;
  label: string;
}

/**
 * The img role with a label makes assistive technology announce the label, such as "2 need you",
 * in place of the digit alone.
 */
const Count = ({ tone, count, label }: CountProps) => (
  <span className={styles.count} role="img" aria-label={label}>
    <Pill tone={tone}>{count}</Pill>
  </span>
);

interface CtoEntryProps {
  state: CtoState | null;
  isOpen: boolean;
  onOpen: () => void;
}

export function CtoEntry({ state, isOpen, onOpen }: CtoEntryProps) {
  // Null hides the count. Any other value is both the pill's content and part of its label.
  const needsYou = badgeLabel(state);
  return (
    <RailButton
      icon={<StatusDot tone={dotTone(state?.dot)} />}
      label="CTO"
      title="Adaptive CTO — what needs you, what's going on"
      ariaLabel="Open the CTO overview"
      className={classes(isOpen && ROW_SELECTED)}
      onClick={onOpen}
    >
      {needsYou !== null && <Count tone="danger" count={needsYou} label={`${needsYou} need you`} />}
    </RailButton>
  );
}

/**
 * Two independent counts, so the row can show both, one or none.
 */
interface RoutinesEntryProps {
  needsYou: number;
  unread: number;
  isOpen: boolean;
  onOpen: () => void;
}

/**
 * The comparisons with zero matter: React would print a bare 0 if the number itself stood before
 * the &&. With needsYou 2 and unread 3, a danger pill with 2 comes before an accent pill with 3.
 */
export const RoutinesEntry = ({ needsYou, unread, isOpen, onOpen }: RoutinesEntryProps) => (
  <RailButton
    icon={<CalendarClock size={14} className={classes(isOpen && styles.accent)} />}
    label="Routines"
    title="Routines — scheduled work"
    ariaLabel="Open Routines"
    className={classes(isOpen && ROW_SELECTED)}
    onClick={onOpen}
  >
    {needsYou > 0 && <Count tone="danger" count={needsYou} label={`${needsYou} need you`} />}
    {unread > 0 && <Count tone="accent" count={unread} label={countOf(unread, 'unread report')} />}
  </RailButton>
);
