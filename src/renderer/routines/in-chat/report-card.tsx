/** What a run found, on the routine's page and at the end of the run's transcript. */
import { Bell } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import type { RoutineRun } from '../../../shared/routines.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { countOf } from '../../rules/format.ts';
import { renderMarkdown } from '../../transcript/text/markdown.tsx';
import { clockHM } from '../dates.ts';
import { Disclosure, MemoryWell, RoutineGlyph } from '../pieces.tsx';
import { hasFailed, isResolvedUpdate, outcomeView } from '../runs.ts';
import styles from './cards.module.css';

interface RoutineCardProps {
  glyph?: ReactNode;
  footer?: ReactNode;
  children: ReactNode;
}

/** A tile, a text beside it, and a zone for the buttons. */
export const RoutineCard = ({ glyph, footer, children }: RoutineCardProps) => (
  <div className={styles.card}>
    <div className={styles.text}>
      {glyph}
      <div className={styles.lines}>{children}</div>
    </div>
    {footer && <div className={styles.footer}>{footer}</div>}
  </div>
);

/**
 * Memoized on the text, so that a new render of the card doesn't turn the same Markdown into
 * elements again. Text of nothing but whitespace draws no box at all.
 */
export const ReportBody = memo(function ReportBody({ text }: { text: string }) {
  return text.trim() !== '' && <div className={styles.body}>{renderMarkdown(text)}</div>;
});

/**
 * The resolved update is asked for first and so wins over a failure. A run that is neither gives
 * false, which React draws as nothing.
 */
function KindLabel({ run }: { run: RoutineRun }) {
  if (isResolvedUpdate(run)) return <span className={styles.caps}>Resolved</span>;
  return hasFailed(run) && <span className={styles.failed}>{outcomeView(run)?.label}</span>;
}

export const NotifiedLine = ({ run: { notifiedAt } }: { run: RoutineRun }) => (
  <span className={styles.notified}>
    <Bell size={14} />
    {notifiedAt === null ? 'Filed quietly' : `Notified you at ${clockHM(notifiedAt)}`}
  </span>
);

interface ReportCardProps {
  run: RoutineRun;
  icon: string;
  /** Without it the card has no footer. */
  onFollowUp?: () => void;
}

export function ReportCard({ run, icon, onFollowUp }: ReportCardProps) {
  // A run may have no report, or one with parts left out. Empty strings stand in for those, so
  // that the trimming below needs no checks.
  const { title = '', summary = '', body = '' } = run.report ?? {};
  const footer = onFollowUp && (
    <>
      <NotifiedLine run={run} />
      <Button tone="default" onClick={onFollowUp}>
        Follow up
      </Button>
    </>
  );
  // The heading falls back step by step: the report's title, the run's error, then whether there
  // is a report at all. An untitled report without an error reads "Report filed". The summary is
  // dropped when it equals the body apart from the whitespace around it, so that a short report
  // isn't shown twice.
  return (
    <RoutineCard glyph={<RoutineGlyph icon={icon} size="md" />} footer={footer}>
      <KindLabel run={run} />
      <h2>{title || run.error || (run.report ? 'Report filed' : 'The run did not finish')}</h2>
      {summary.trim() && summary.trim() !== body.trim() && <p>{summary.trim()}</p>}
      <ReportBody text={body} />
    </RoutineCard>
  );
}

/**
 * Goes by the added lines alone: without a diff, or with nothing added, it draws nothing.
 */
export function MemoryUpdatedLine({ run }: { run: RoutineRun }) {
  const added = run.memoryDiff?.added ?? [];
  if (added.length === 0) return null;
  return (
    <div className={styles.updated}>
      <Disclosure label={`Memory updated · +${countOf(added.length, 'line')}`}>
        <MemoryWell lines={added.map(text => ({ text, kind: 'added' }))} />
      </Disclosure>
    </div>
  );
}
