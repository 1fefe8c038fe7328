/*
 * Draws the small status line for a session that is catching up, from a table that gives each
 * state its label, tone and one possible action. The component keeps no state; its buttons only
 * call back.
 */
import { Button } from '../foundation/kit/buttons.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { Spin } from '../foundation/kit/progress.tsx';
import type { PillState } from './catch-up.ts';
import styles from './catch-up-pill.module.css';

/**
 * A null action means no button, as there is nothing to cancel while no send waits. The component
 * takes any action but "cancel" as retry, so a new kind needs a branch there.
 */
const PILLS = {
  catching: { label: 'Catching up…', tone: 'neutral', action: null },
  held: { label: 'Catching up… · will send when ready', tone: 'neutral', action: 'cancel' },
  error: { label: "Couldn't load the latest steps", tone: 'error', action: 'retry' },
} as const;

const describeCatchUpPill = ({ state }: { state: PillState }) => PILLS[state];

interface CatchUpPillProps {
  state: PillState;
  onCancel: () => void;
  onRetry: () => void;
}

export function CatchUpPill({ state, onCancel, onRetry }: CatchUpPillProps) {
  const { label, tone, action } = describeCatchUpPill({ state });
  return (
    <div role="status" className={classes(styles.pill, tone === 'error' && styles.error)}>
      {tone !== 'error' && <Spin size={12} />}
      {label}
      {action && (
        <Button tone="ghost" size="sm" onClick={action === 'cancel' ? onCancel : onRetry}>
          {action === 'cancel' ? 'Cancel' : 'Retry'}
        </Button>
      )}
    </div>
  );
}
