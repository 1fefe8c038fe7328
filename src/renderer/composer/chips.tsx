/*
 * Draws the small controls around the message field: the switch for plan mode, and the buttons
 * that open the session's panels. Both are drawn from props alone and report presses through
 * callbacks. While it is still loading whether plan mode can be had, a placeholder stands in for
 * the switch, unless the mode is on already.
 */
import { Clock, DraftingCompass, KeyRound, Webhook } from 'lucide-react';
import { IconButton } from '../foundation/kit/buttons.tsx';
import { Chip } from '../foundation/kit/chips.tsx';
import type { PlanToggle } from '../rules/models.ts';
import styles from './chips.module.css';

interface PlanChipProps {
  plan: PlanToggle;
  onToggle: () => void;
}

/** Plan mode can always be left, whatever the box tells of its agents. */
export const PlanChip = ({ plan, onToggle }: PlanChipProps) =>
  plan.loading && !plan.on ? (
    <i className={styles.wait} title={plan.title} />
  ) : (
    <Chip
      on={plan.on}
      pressed={plan.on}
      disabled={!plan.available && !plan.on}
      title={plan.title}
      onClick={onToggle}
    >
      <DraftingCompass size={14} />
      Plan
    </Chip>
  );

export interface SessionToolbarProps {
  scheduleCount?: number;
  /** By its button's label. */
  openPanel?: string | null;
  /** A panel that the host doesn't have gets no button. */
  onSchedules?: () => void;
  onSecrets?: () => void;
  onWebhooks?: () => void;
}

/**
 * A button exists only if its handler was given. The number of schedules needs that handler too,
 * and is left out at zero. `openPanel` is compared with the same words that serve as the buttons'
 * labels, so a label that is renamed must be changed in both places, or the button no longer tells
 * that its panel is open.
 */
export const SessionToolbar = ({
  scheduleCount = 0,
  openPanel,
  onSchedules,
  onSecrets,
  onWebhooks,
}: SessionToolbarProps) => (
  <div className={styles.toolbar}>
    {onSchedules && (
      <IconButton
        label="schedules"
        title="View / cancel scheduled tasks"
        icon={<Clock />}
        ariaExpanded={openPanel === 'schedules'}
        onClick={onSchedules}
      />
    )}
    {onSchedules && scheduleCount > 0 && <span className={styles.count}>{scheduleCount}</span>}
    {onSecrets && (
      <IconButton
        label="secrets"
        title="Manage secrets the agent can use (values never enter the chat)"
        icon={<KeyRound />}
        ariaExpanded={openPanel === 'secrets'}
        onClick={onSecrets}
      />
    )}
    {onWebhooks && (
      <IconButton
        label="webhooks"
        title="View / revoke inbound webhooks (external events that wake this session)"
        icon={<Webhook />}
        ariaExpanded={openPanel === 'webhooks'}
        onClick={onWebhooks}
      />
    )}
  </div>
);
