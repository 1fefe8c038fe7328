/** The selected run beside the list: its report, or how far it is. */
import { Fragment } from 'react';
import type { RoutineRun } from '../../../shared/routines.ts';
import { Button, type ButtonTone, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { MemoryUpdatedLine, NotifiedLine, ReportCard } from '../in-chat/report-card.tsx';
import { Notice, Ticking } from '../pieces.tsx';
import {
  dotted,
  hasReportView,
  replacesRefs,
  runElapsed,
  runFigures,
  runSentence,
  startedText,
  triggerLabel,
  WAITING_FOR_ANSWER,
} from '../runs.ts';
import styles from './routine-page.module.css';

/**
 * The place in line matters only for a queued run, and onSelect leads to another run of the same
 * routine.
 */
interface RunReadingProps {
  run: RoutineRun;
  icon: string;
  place?: number;
  onTranscript: () => void;
  onSelect: (runId: string) => void;
  onFollowUp: () => void;
}

/**
 * A run with a report view goes to the report whatever its status. Only the others are told apart
 * by status below.
 */
export function RunReading(props: RunReadingProps) {
  const { run, place, onTranscript } = props;
  if (hasReportView(run)) return <ReportReading {...props} />;
  // Yields nothing without a session, as there is no transcript to open yet. Each state gives its
  // own label to the same action.
  const transcript = (label: string, tone: ButtonTone = 'default') =>
    run.sessionID && (
      <Button tone={tone} onClick={onTranscript}>
        {label}
      </Button>
    );
  switch (run.status) {
    case 'running':
      return (
        <div className={styles.state}>
          <p>
            <Ticking text={now => dotted(`Running for ${runElapsed(run, now)}`, startedText(run))} />
          </p>
          {transcript('Watch transcript')}
        </div>
      );
    // Answering happens in the transcript, so that button is the primary one here. A run without a
    // question of its own gets the general wording.
    case 'needs_input':
      return (
        <div className={styles.state}>
          <b>{run.question ?? WAITING_FOR_ANSWER}</b>
          {transcript('Answer', 'primary')}
        </div>
      );
    // With place 2 this reads "Waiting in line — #2". Without a known place the number is left
    // out.
    case 'queued':
      return <p className={styles.state}>Waiting in line{place && ` — #${place}`}</p>;
    // Every other status without a report view ends here, described in one sentence.
    default:
      return (
        <div className={styles.state}>
          <p>{runSentence(run)}</p>
          {transcript('See transcript')}
        </div>
      );
  }
}

/**
 * Following up and the transcript both need a session, so the two buttons come and go together.
 */
function ReportReading({ run, icon, onTranscript, onSelect, onFollowUp }: RunReadingProps) {
  // Shown holds the runs to link by number and more counts the rest. With #7 and #6 shown and 3
  // more, the line reads "Replaces #7, #6 and 3 more you hadn't read". With none shown the whole
  // line is absent.
  const { shown, more } = replacesRefs(run);
  const { foldedInto } = run;
  // Opens the other run through the same selection as the list, so the list marks it too.
  const link = (runId: string, text: string) => (
    <button type="button" className={LINK_BTN} onClick={() => onSelect(runId)}>
      {text}
    </button>
  );
  // A folded run still shows its own report, but the notice above it sends the reader on to the
  // run that took it in.
  return (
    <div className={styles.blocks}>
      <div className={styles.readingHead}>
        <div>
          <p className={styles.runFacts}>
            {dotted(triggerLabel(run.trigger), startedText(run), runFigures(run))} ·<NotifiedLine run={run} />
          </p>
          {shown.length > 0 && (
            <p>
              Replaces{' '}
              {shown.map(({ id, seq }, at) => (
                <Fragment key={id}>
                  {at > 0 && ', '}
                  {link(id, `#${seq}`)}
                </Fragment>
              ))}
              {more > 0 && ` and ${more} more`} you hadn't read
            </p>
          )}
        </div>
        {run.sessionID && (
          <div className={styles.buttons}>
            <Button tone="default" onClick={onTranscript}>
              See transcript
            </Button>
            <Button tone="primary" onClick={onFollowUp}>
              Follow up
            </Button>
          </div>
        )}
      </div>
      {foldedInto && (
        <Notice>
          Folded into run #{foldedInto.seq} — read that one for the current picture.{' '}
          {link(foldedInto.id, `Open #${foldedInto.seq}`)}
        </Notice>
      )}
      <ReportCard run={run} icon={icon} />
      <MemoryUpdatedLine run={run} />
    </div>
  );
}
