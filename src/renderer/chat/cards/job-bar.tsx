/*
 * Draws a strip with a job's words, an error if there is one, and up to two buttons. It keeps no
 * state: what it shows and what the buttons do both come in with the watched job.
 */
import { ArrowLeft, Bot, Square } from 'lucide-react';
import { Button } from '../../foundation/kit/buttons.tsx';
import { MeasureColumn } from '../../foundation/kit/layout.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import type { WatchedJob } from '../background-jobs.ts';
import styles from './job-cards.module.css';

/** In the composer's place, where a background job's session is watched. */
export function ReadOnlyJobBar({ view, error, goToParent, stop, stopping }: WatchedJob) {
  // The parent and stoppable fields each decide whether their button is there at all,
  // independently of one another. While a stop is under way the button stays in its place, so the
  // strip does not shift: it is marked as disabled and reads "Stopping…" instead.
  const { headline, parentLine, statusLine, parent, stoppable } = view;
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
          <Button tone="default" title="Go to the parent session" onClick={goToParent}>
            <ArrowLeft size={14} />
            Go to parent
          </Button>
        )}
        {stoppable && (
          <Button
            tone="default"
            hook={styles.stop}
            title="Stop this job"
            ariaDisabled={stopping}
            onClick={stop}
          >
            <Square size={14} />
            {stopping ? 'Stopping…' : 'Stop'}
          </Button>
        )}
      </section>
    </MeasureColumn>
  );
}
