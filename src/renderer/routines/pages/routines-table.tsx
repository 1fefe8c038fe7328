/*
 * Lists the routines as a table, one row each, with when they run, how the last run went and what
 * comes next. The table takes last runs and places in line from the summary and hands each row
 * only its own share, so that memoized rows can skip rendering. A row reads its state in a fixed
 * order: being in a chat outranks being paused, and both outrank the schedule. A switch changes
 * the routine on the box first and then asks the owner to reload, so the new state comes back
 * through the summary.
 */
import { memo } from 'react';
import type { Routine, RoutineRun, RoutinesSummary } from '../../../shared/routines.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { Toggle } from '../../foundation/kit/form.tsx';
import { useBusy } from '../../foundation/use-busy.ts';
import { setRoutineEnabled } from '../actions.ts';
import { useBoxZone } from '../box-zone.ts';
import { nextLabel } from '../dates.ts';
import { OutcomePill, RoutineGlyph, Ticking } from '../pieces.tsx';
import { IN_A_CHAT, lastRunDetail, outcomeView, placesInLine } from '../runs.ts';
import { cadenceText } from '../schedule-words.ts';
import { accessLine, isInChat, projectLabel } from '../wording.ts';
import styles from './home.module.css';

interface RoutinesTableProps {
  summary: RoutinesSummary;
  onOpen: (id: string) => void;
  reload: () => Promise<unknown>;
}

export function RoutinesTable({ summary, ...actions }: RoutinesTableProps) {
  // A Map answers undefined for an id without a run, and a key such as "constructor" cannot hit an
  // inherited property as it could on the plain object.
  const lastRuns = new Map(Object.entries(summary.lastRuns));
  // Keyed by routine here, since a row stands for a routine and not for one run.
  const places = placesInLine(summary.waiting, run => run.routineId);
  return (
    <div className={styles.table}>
      <div className={styles.tableHead}>
        <span>Routine</span>
        <span>When</span>
        <span>Last run</span>
        <span>Next</span>
      </div>
      <ul>
        {summary.routines.map(routine => (
          <RoutineRow
            key={routine.id}
            routine={routine}
            last={lastRuns.get(routine.id) ?? null}
            place={places.get(routine.id)}
            {...actions}
          />
        ))}
      </ul>
    </div>
  );
}

interface RoutineRowProps extends Omit<RoutinesTableProps, 'summary'> {
  routine: Routine;
  last: RoutineRun | null;
  place?: number;
}

/**
 * Memoized, which helps only as long as the owner passes the same onOpen and reload.
 */
const RoutineRow = memo(function RoutineRow({ routine, last, place, onOpen, reload }: RoutineRowProps) {
  const { id, name } = routine;
  const inChat = isInChat(routine);
  // A disabled routine in a chat is not called paused, so one row never claims both.
  const paused = !routine.enabled && !inChat;
  const cadence = cadenceText(routine.cron, useBoxZone());
  // For a paused routine this column says "Paused" and the line below keeps the schedule as "was
  // …", so it is still plain what resuming brings back.
  const when = inChat ? 'In a chat' : paused ? 'Paused' : cadence;
  const how = paused ? `was ${cadence}` : accessLine(routine);
  // No next time is given while the last run waits for an answer, even if the routine has one
  // planned.
  const next = inChat || paused || last?.status === 'needs_input' ? null : routine.nextRunAt;
  // A function of the time rather than a string, so that Ticking can refresh the wording without a
  // new render of the row.
  const lastText = (now: number) => {
    if (inChat) return 'Runs inside a chat';
    return last ? lastRunDetail(last, now) : 'Never run';
  };
  // The argument is the state asked for by the switch, not the one the routine has now.
  const enable = useBusy(async (enabled: boolean) => {
    const what = `${enabled ? 'enable' : 'pause'} ${name}`;
    if (await setRoutineEnabled(id, enabled, what)) await reload();
  });
  // The switch sits beside the opener and not inside it: buttons must not be nested, and a press
  // on it must not open the routine. It is fully disabled in a chat, but only marked as such while
  // busy, which lets it keep the focus.
  return (
    <li className={classes(styles.routine, (inChat || paused) && styles.resting)}>
      <button type="button" className={styles.opener} onClick={() => onOpen(id)}>
        <span className={styles.named}>
          <RoutineGlyph icon={routine.icon} />
          <span className={styles.lines}>
            <b title={name}>{name}</b>
            <code>{projectLabel(routine)}</code>
          </span>
        </span>
        <span className={styles.lines}>
          <b className={styles.when} title={when}>
            {when}
          </b>
          <small title={how}>{how}</small>
        </span>
        <span className={classes(styles.lines, styles.last)}>
          <OutcomePill view={inChat ? IN_A_CHAT : last && outcomeView(last, place)} />
          <small title={last?.error ?? undefined}>
            <Ticking text={lastText} />
          </small>
        </span>
        <span className={styles.next}>
          <Ticking text={now => nextLabel(next, now)} />
        </span>
      </button>
      <Toggle
        checked={routine.enabled}
        disabled={inChat}
        ariaDisabled={enable.busy}
        ariaLabel={`Enable ${name}`}
        onChange={enabled => void enable.run(enabled)}
      />
    </li>
  );
});
