import { ArrowLeft, Bot, Square } from 'lucide-react';
import { memo } from 'react';
import type { DelegateJobForSession } from '../../../shared/box-services.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { MeasureColumn } from '../../foundation/kit/layout.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import styles from './job-cards.module.css';

interface ReadOnlyJobBarProps {
  view: NonNullable<DelegateJobForSession['job']>;
  error: string | null;
  onGoToParent: () => void;
  onStop: () => void;
}

/** In the composer's place, where a background job's session is watched. */
export const ReadOnlyJobBar = memo(function ReadOnlyJobBar({
  view: { headline, parentLine, statusLine, parent, stoppable },
  error,
  onGoToParent,
  onStop,
}: ReadOnlyJobBarProps) {
  return (
    <MeasureColumn>
      <section className={styles.bar} aria-label="Background job">
        <Bot size={16} />
        <div className={styles.words}>
          <p className={styles.cut}>
            <b>{headline}</b> <span className={styles.faint}>{parentLine}</span>
          </p>
          <p className={styles.faint}>{statusLine}</p>
          {error && <ErrorLine message={error} />}
        </div>
        {parent && (
          <Button tone="default" title="Go to the parent session" onClick={onGoToParent}>
            <ArrowLeft size={14} />
            Go to parent
          </Button>
        )}
        {stoppable && (
          <Button tone="default" hook={styles.stop} title="Stop this job" onClick={onStop}>
            <Square size={14} />
            Stop
          </Button>
        )}
      </section>
    </MeasureColumn>
  );
});
