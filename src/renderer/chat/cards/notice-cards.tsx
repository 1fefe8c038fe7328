/** What the agent is going through. There is nothing to answer on these cards. */

import type { ProgressRecord } from '../../../shared/box-services.ts';
import { openableUrlOrNull } from '../../../shared/outgoing-links.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { StatusDot } from '../../foundation/kit/labels.tsx';
import { Card } from '../../foundation/kit/layout.tsx';
import { MarkdownBody } from '../../foundation/markdown/markdown.tsx';
import { shortReason } from '../../rules/text.ts';
import type { CompactionState, RetryInfo } from '../../stream/live-fields.ts';
import styles from './notice-cards.module.css';

/** The provider failed, and the box tries again. */
export function RetryCard({ info }: { info: RetryInfo }) {
  const { headline, caption, body, message, action } = info;
  const text = body || message;
  const link = openableUrlOrNull(action?.link);
  return (
    <section className={styles.card}>
      <p>
        <span className={styles.sign}>↻</span> {headline || 'Retrying…'}
        {caption && <span className={styles.faint}> · {caption}</span>}
      </p>
      {text && <p className={styles.text}>{shortReason(text)}</p>}
      {link && (
        <Button tone="default" size="sm" onClick={() => void boxApi().openExternal(link)}>
          {action?.label || 'Open'}
        </Button>
      )}
    </section>
  );
}

/** The box sums the conversation up, so that there is room for more. */
export function CompactionCard({ state: { phase, reason, text, firstLine } }: { state: CompactionState }) {
  const isRunning = phase === 'running';
  const summary = isRunning ? text : firstLine;
  return (
    <section className={styles.card}>
      <p>
        <span className={classes(styles.sign, isRunning && styles.pulsing)}>✻</span>{' '}
        {isRunning ? 'Compacting…' : 'Compacted'}
        {reason && <span className={styles.faint}> · {reason}</span>}
      </p>
      {summary && <p className={styles.summary}>{summary}</p>}
    </section>
  );
}

/** The agent has noted that it can't go on by itself. */
export const BlockedProgressCard = ({ progress: { detail } }: { progress: ProgressRecord }) => (
  <Card
    warn
    header={
      <span className={styles.blocked}>
        <StatusDot tone="warn" />
        Blocked — needs a decision
      </span>
    }
  >
    {detail && <MarkdownBody text={detail} />}
  </Card>
);
