/** The reports that nobody has read yet, of all routines. */
import { Check } from 'lucide-react';
import { memo, useState } from 'react';
import type { RoutineRun, RoutinesSummary } from '../../../shared/routines.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Pill } from '../../foundation/kit/labels.tsx';
import { useBusy } from '../../foundation/use-busy.ts';
import { countOf } from '../../rules/format.ts';
import { numOrNull } from '../../rules/values.ts';
import { routinesToast, runAction } from '../actions.ts';
import { runDetailIn, summaryIn } from '../answers.ts';
import { inboxTimeLabel } from '../dates.ts';
import { routineIcon, TextLink, Ticking } from '../pieces.tsx';
import { dotted, momentOf, outcomeView } from '../runs.ts';
import { Section, UnreadDot } from './frame.tsx';
import styles from './home.module.css';

/**
 * Six unread reports show five and the link "Show all 6"; with five or fewer there is no such
 * link.
 */
const FINDINGS_COLLAPSED = 5;

interface UnreadSectionProps {
  summary: RoutinesSummary;
  onOpen: (run: RoutineRun) => void;
  reload: () => Promise<unknown>;
}

/**
 * Whatever is not the summary, here `onOpen` and `reload`, is gathered in `actions` and handed on
 * to each row as it came.
 */
export function UnreadSection({ summary: { findings, unread, routines }, ...actions }: UnreadSectionProps) {
  const [showAllFindings, setShowAll] = useState(false);
  const markAllRead = useBusy(async () => {
    // The last function asks the box for a fresh summary. Only when nothing is unread there does
    // it give a reply of its own, with the count this render had; otherwise undefined, which is no
    // success.
    const reply = await runAction(
      'mark the reports read',
      () => boxApi().routinesMarkRead('all'),
      async () =>
        summaryIn(await boxApi().routinesSummary()).unread === 0 ? { updated: unread } : undefined,
    );
    // Without a reply nothing is announced or read again, and the list stands as it was.
    if (!reply) return;
    // A reply whose count can't be read as a number is put as 0 reports.
    routinesToast('info', `Marked ${countOf(numOrNull(reply.updated) ?? 0, 'report')} read`);
    await actions.reload();
  });
  // Stands below the hooks, as React needs the same ones on each render, also when the list is
  // empty.
  if (findings.length === 0) return null;
  // A row looks its icon up by the run's `routineId`. Where that routine isn't in the summary the
  // icon is undefined, and `routineIcon` falls back to the calendar.
  const icons = new Map(routines.map(({ id, icon }) => [id, icon]));

  const links = (
    <>
      {findings.length > FINDINGS_COLLAPSED && (
        <TextLink onClick={() => setShowAll(!showAllFindings)}>
          {showAllFindings ? 'Show fewer' : `Show all ${findings.length}`}
        </TextLink>
      )}
      <TextLink onClick={() => void markAllRead.run()}>Mark all read</TextLink>
    </>
  );
  // The count is the summary's own `unread`, not the length of the list. An undefined end makes
  // `slice` take the whole list.
  return (
    <Section title="Unread" count={unread} right={links}>
      <ul className={styles.list}>
        {findings.slice(0, showAllFindings ? undefined : FINDINGS_COLLAPSED).map(run => (
          <FindingRow key={run.id} run={run} icon={icons.get(run.routineId)} {...actions} />
        ))}
      </ul>
    </Section>
  );
}

interface FindingRowProps extends Omit<UnreadSectionProps, 'summary'> {
  run: RoutineRun;
  icon?: string;
}

/**
 * `memo` spares a row only while `run`, `icon`, `onOpen` and `reload` stay the same values, so a
 * callback made anew on each render above would undo it.
 */
const FindingRow = memo(function FindingRow({ run, icon, onOpen, reload }: FindingRowProps) {
  // `outcomeView` gives null for a done run, which then shows its report's title and summary. Any
  // other status is put as a failure: its label is the pill, and also the title if the run has no
  // error text.
  const failure = outcomeView(run)?.label;
  const title = failure ? (run.error ?? failure) : run.report?.title;
  const summary = failure ? '' : run.report?.summary;
  const Icon = routineIcon(icon);
  const markRead = useBusy(async () => {
    // Only whether there is an answer matters here, so the check against the box gives an empty
    // object once `readAt` is set, and undefined while it is still null.
    const isRead = await runAction<object>(
      'mark the report read',
      () => boxApi().routinesMarkRead([run.id]),
      async () => (runDetailIn(await boxApi().routinesRunGet(run.id)).run.readAt === null ? undefined : {}),
    );
    // The row doesn't take itself away; it goes when the summary read anew no longer has it.
    if (isRead) await reload();
  });
  return (
    <li className={styles.finding}>
      <button type="button" className={styles.opener} onClick={() => onOpen(run)}>
        <UnreadDot on={run.readAt === null} />
        <span className={styles.lines}>
          <strong title={title}>{title}</strong>
          {summary && <span title={summary}>{summary}</span>}
          <small className={styles.source}>
            <Icon size={12} />
            <span className={styles.origin}>{dotted(run.routineName, run.projectName)}</span>
            {failure && <Pill tone="danger">{failure}</Pill>}
          </small>
        </span>
      </button>
      <div className={styles.end}>
        <time>
          <Ticking text={now => inboxTimeLabel(momentOf(run), now)} />
        </time>
        <div>
          <Button tone="ghost" size="sm" onClick={() => void markRead.run()}>
            <Check size={12} />
            Mark read
          </Button>
          <Button tone="default" size="sm" onClick={() => onOpen(run)}>
            Open
          </Button>
        </div>
      </div>
    </li>
  );
});
