/*
 * Draws the strip that either offers an update or reports a running one. A progress record or the
 * busy flag switches it to a progress bar, and then the text, the action and the dismiss button
 * are left out. Otherwise the tone picks the kind of action button.
 */
import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { BANNER_BTN, Button, IconButton } from '../foundation/kit/buttons.tsx';
import { Bar } from '../foundation/kit/progress.tsx';
import styles from '../foundation/kit/top-bar.module.css';
import { TopBar } from '../foundation/kit/top-bar.tsx';
import type { UpdateProgress } from './targets.ts';

interface UpdateBarProps {
  text?: ReactNode;
  actionLabel?: string;
  onAction?: () => void;
  onDismiss?: () => void;
  dismissible?: boolean;
  tone?: 'accent' | 'danger';
  progress?: UpdateProgress | null;
  busy?: boolean;
  busyLabel?: string;
}

/**
 * Step 3 of 4 reads as the label plus "75%" when percent is set, and as the label plus "(3/4)"
 * when it isn't.
 */
function describeProgress({ step, total, label, percent }: UpdateProgress): string {
  return percent ? `${label} ${Math.round((step / total) * 100)}%` : `${label} (${step}/${total})`;
}

/** Offers an update, or shows how far one is. */
export function UpdateBar({
  text,
  actionLabel,
  onAction,
  onDismiss,
  dismissible = true,
  tone = 'accent',
  progress,
  busy,
  busyLabel = 'Updating…',
}: UpdateBarProps) {
  if (progress || busy) {
    // Without a progress record the spread below adds nothing, so the bar gets no values or parts.
    // A total of 0 gives a share of 0 instead of a division by zero.
    const measured = progress && {
      'aria-valuemin': 1,
      'aria-valuemax': progress.total,
      'aria-valuenow': progress.step,
      parts: [{ share: progress.total > 0 ? progress.step / progress.total : 0 }],
    };
    return (
      <TopBar tone={tone} text={progress ? describeProgress(progress) : busyLabel}>
        <span className={styles.progress}>
          <Bar role="progressbar" aria-label={busyLabel} {...measured} />
        </span>
      </TopBar>
    );
  }
  // The dismiss button needs both the flag and a handler; a caller that passes no onDismiss gets
  // none.
  return (
    <TopBar tone={tone} text={text}>
      {tone === 'danger' ? (
        <Button tone="danger" size="sm" onClick={onAction}>
          {actionLabel}
        </Button>
      ) : (
        <button type="button" className={BANNER_BTN} onClick={onAction}>
          {actionLabel}
        </button>
      )}
      {dismissible && onDismiss && (
        <IconButton label="Dismiss update" title="Dismiss" icon={<X />} onClick={onDismiss} />
      )}
    </TopBar>
  );
}
