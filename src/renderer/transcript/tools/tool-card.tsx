import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { CopyButton } from '../../foundation/kit/copy-button.tsx';
import { type DotTone, StatusDot } from '../../foundation/kit/labels.tsx';
import styles from './tool-card.module.css';

/** More than one line can show. A command may carry a whole file, and the browser would measure all of it. */
const ARG_DRAWN_MAX = 400;

export const DisclosureChevron = ({ open = false }: { open?: boolean }) => (
  <ChevronRight size={12} className={classes(styles.chevron, open && styles.open)} aria-hidden="true" />
);

interface ToolCardProps {
  /** Without one the card has no dot. */
  tone?: Extract<DotTone, 'running' | 'ok' | 'error' | 'warn'>;
  name: string;
  arg?: string | null;
  /** The argument is words, not a command or a path. */
  inWords?: boolean;
  /** A link, in the argument's place. */
  argPath?: ReactNode;
  meta?: ReactNode;
  copyText?: string;
  expanded?: boolean;
  onToggle?: () => void;
  children?: ReactNode;
}

/** The frame of whatever an agent did: one line that says what it was, and below it what came of it. */
export function ToolCard({
  tone,
  name,
  arg,
  inWords,
  argPath,
  meta,
  copyText,
  expanded = false,
  onToggle,
  children,
}: ToolCardProps) {
  const summary = (
    <>
      {tone && <StatusDot tone={tone} />}
      <b className={styles.name}>{name}</b>
      {argPath ? (
        <span className={styles.arg}>{argPath}</span>
      ) : (
        <span className={classes(styles.arg, inWords && styles.words)} title={arg ?? undefined}>
          {arg?.slice(0, ARG_DRAWN_MAX)}
        </span>
      )}
      {meta && <span className={styles.meta}>{meta}</span>}
    </>
  );
  // A link can't lie in a button, so the line takes the click, also those of the buttons that open it.
  const line = onToggle && { onClick: onToggle, 'data-opens': expanded ? undefined : '' };
  const chevron = argPath
    ? {
        label: 'Show details',
        title: expanded ? 'Hide details' : 'Show details',
        ariaExpanded: expanded,
      }
    : { label: expanded ? 'Collapse' : 'Expand' };

  return (
    <div className={classes(styles.card, onToggle && !expanded && styles.closed)}>
      <div className={classes(styles.header, argPath && line ? styles.live : null)} {...line}>
        {argPath || !onToggle ? (
          summary
        ) : (
          <button type="button" className={styles.summary} aria-expanded={expanded}>
            {summary}
          </button>
        )}
        {copyText && <CopyButton text={copyText} className={styles.action} />}
        {onToggle && (
          <IconButton {...chevron} icon={<DisclosureChevron open={expanded} />} hook={styles.action} />
        )}
      </div>
      {children}
    </div>
  );
}
