/** A handoff as a card: its prompt, and the ways to start from it. */
import { ArrowLeftRight, X } from 'lucide-react';
import { memo, useState } from 'react';
import type { HandoffDisposition, HandoffHow, HandoffRecord } from '../../../shared/handoff.ts';
import type { ToolPart } from '../../../shared/transcript.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Pill } from '../../foundation/kit/labels.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { READ_FIRST } from '../../foundation/kit/stray-presses.ts';
import { ClampedMarkdown } from '../../transcript/tools/clamped-markdown.tsx';
import styles from './card.module.css';
import { dismissHandoff, startHandoff } from './card-actions.ts';
import { FailedActions, StartActions, usePresses } from './card-buttons.tsx';
import {
  describeHandoffSource,
  describeHandoffWriter,
  handoffActionsEnabled,
  handoffBadge,
  handoffCanDismiss,
  handoffIdOfPart,
} from './card-words.ts';
import { useHandoffRecord } from './records.ts';

const BODY_LINES = 6;

const Line = ({ children }: { children: string }) => <p className={styles.line}>{children}</p>;

/**
 * The hooks stand above the return for dismissed records, because React needs the same hooks in
 * each render and a record can become dismissed while its card is mounted.
 */
const HandoffCardView = memo(function HandoffCardView({ record }: { record: HandoffRecord }) {
  const { id, state, text, reason, writer } = record;
  const presses = usePresses(id);
  const [isChoosing, setChoosing] = useState(false);
  if (state === 'dismissed') return <Line>Handoff dismissed</Line>;

  const { press, notice } = presses;
  const isBusy = presses.running !== null;
  const isReady = handoffActionsEnabled(record);
  // While the handoff is being written the row of actions is left out entirely, but text that is
  // already there is shown.
  const isWriting = state === 'requested' || state === 'generating';
  const hasFailed = state === 'failed';
  // A state with an empty name gives an empty label, and then no pill is drawn. The `danger` tone
  // is turned into the pill's `warn` below.
  const badge = handoffBadge(state);
  // Falsy unless the handoff is ready and was written from a trimmed transcript. The reason
  // appears as a warning only beside this note; in a failed card it appears as an error instead.
  const writerNote = isReady && describeHandoffWriter(writer);
  // Both the direct starts and the "Edit in" choice end here. The key tells them apart: `clear`
  // with `send` runs as `clear`, and with `draft` as `edit-clear`.
  const start = (how: HandoffHow, disposition: HandoffDisposition) => {
    // Closed before the start, so the choice doesn't linger while the action runs or come back by
    // itself after a failure.
    setChoosing(false);
    press(disposition === 'draft' ? `edit-${how}` : how, () => startHandoff(record, how, disposition));
  };

  return (
    <article
      {...READ_FIRST}
      className={classes(styles.card, hasFailed && styles.failed)}
      aria-label="Handoff prompt"
    >
      <header className={styles.header}>
        <span className={styles.sign}>
          <ArrowLeftRight size={16} />
        </span>
        <div className={styles.words}>
          <b>Handoff prompt</b>
          <p>from {describeHandoffSource(record)}</p>
        </div>
        {badge.label && (
          <span className={styles.state}>
            <Pill tone={badge.tone === 'danger' ? 'warn' : badge.tone} border={badge.tone === 'neutral'}>
              {badge.label}
            </Pill>
          </span>
        )}
        {handoffCanDismiss(record) && (
          <IconButton
            label="Dismiss handoff"
            title="Dismiss — don't suggest a handoff again in this session"
            icon={<X size={14} />}
            disabled={isBusy}
            onClick={() => press('dismiss', () => dismissHandoff(id))}
          />
        )}
      </header>
      <div className={styles.body}>
        {text ? (
          <ClampedMarkdown text={text} lines={BODY_LINES} bodyClass={styles.prompt} />
        ) : (
          <Line>{isWriting ? 'Writing the handoff…' : 'No text.'}</Line>
        )}
        {writerNote && <p className={styles.note}>{writerNote}</p>}
        {writerNote && reason && (
          <p role="status" className={styles.warning}>
            {reason}
          </p>
        )}
        {hasFailed && reason && <ErrorLine message={reason} />}
        {isChoosing && isReady && (
          <div className={styles.choice}>
            Edit in:
            <Button tone="default" size="sm" disabled={isBusy} onClick={() => start('clear', 'draft')}>
              This window (clear)
            </Button>
            <Button tone="default" size="sm" disabled={isBusy} onClick={() => start('new-session', 'draft')}>
              New session
            </Button>
            <Button tone="ghost" size="sm" onClick={() => setChoosing(false)}>
              Cancel
            </Button>
          </div>
        )}
        {notice && !(hasFailed && notice === reason) && <ErrorLine message={notice} />}
      </div>
      {!isWriting && (
        <div className={styles.actions}>
          {hasFailed ? (
            <FailedActions record={record} presses={presses} />
          ) : (
            <StartActions
              record={record}
              presses={presses}
              isChoosing={isChoosing}
              onStart={how => start(how, 'send')}
              onEdit={() => setChoosing(!isChoosing)}
            />
          )}
        </div>
      )}
    </article>
  );
});

/**
 * A record in hand wins over the status, so a card already drawn stays while it is loaded again or
 * when that load fails. The other lines appear only when there is no record at all.
 */
const HandoffCardById = memo(function HandoffCardById({ id }: { id: string }) {
  const { status, record, error } = useHandoffRecord(id);
  if (record) return <HandoffCardView record={record} />;
  if (status === 'loading') return <Line>Loading handoff…</Line>;
  if (status === 'expired') return <Line>This handoff has expired</Line>;
  return (
    <div className={styles.line}>
      <ErrorLine message={`Couldn't load this handoff${error ? `: ${error}` : ''}`} />
    </div>
  );
});

/** Where the agent itself has asked for a handoff. */
export const HandoffToolCard = memo(function HandoffToolCard({ part }: { part: ToolPart }) {
  // The id is found in the tool's output, so until that holds the marker the card can only say
  // that it is preparing. An id also wins over an error status: the record then tells what has
  // become of the handoff.
  const id = handoffIdOfPart(part);
  if (id) return <HandoffCardById id={id} />;
  return <Line>{part.state?.status === 'error' ? 'The handoff tool failed.' : 'Preparing handoff…'}</Line>;
});

/**
 * Keyed by the record's id, so that a running action, a notice or an open choice stays with its
 * own handoff when another one joins or leaves the list.
 */
export const HandoffTailCards = memo(function HandoffTailCards({ records }: { records: HandoffRecord[] }) {
  return (
    <div className={styles.stack}>
      {records.map(record => (
        <HandoffCardView key={record.id} record={record} />
      ))}
    </div>
  );
});
