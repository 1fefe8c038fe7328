/** What an agent did with routines, as a card in any chat. */
import { Play } from 'lucide-react';
import { use } from 'react';
import type { ToolPart } from '../../../shared/transcript.ts';
import { boxApi } from '../../foundation/api.ts';
import { nowMs } from '../../foundation/clock.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { StatusDot } from '../../foundation/kit/labels.tsx';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { useBusy } from '../../foundation/use-busy.ts';
import { useRead } from '../../foundation/use-read.ts';
import { countOf } from '../../rules/format.ts';
import { routineToolKind } from '../../rules/parts.ts';
import { recordOf, strOrNull, textIn } from '../../rules/values.ts';
import { couldNot, routinesToast, startRun } from '../actions.ts';
import { routineIn } from '../answers.ts';
import { useBoxZone } from '../box-zone.ts';
import { nextCronRun } from '../cron.ts';
import { nextDayWord } from '../dates.ts';
import { Facts, RoutineGlyph } from '../pieces.tsx';
import { dotted } from '../runs.ts';
import { cadenceText } from '../schedule-words.ts';
import { isInChat, memoryLineCount, tellMeLabel, tildePath } from '../wording.ts';
import { RoutineRunContext } from './binding.ts';
import styles from './cards.module.css';
import { ReportBody, RoutineCard } from './report-card.tsx';
import { routineIdOfToolPart } from './routine-id.ts';

export function RoutineToolCard({ part }: { part: ToolPart }) {
  const kind = routineToolKind(part);
  // Whatever isn't a report is drawn as a routine that was created or updated, and only the kind
  // `create` counts as new.
  if (kind !== 'report') return <RoutineCreatedCard part={part} isNew={kind === 'create'} />;
  // Unlike other hooks, `use` may follow an early return. In a run's own chat the report has its
  // place at the end, so a line that points there will do; elsewhere there is no such end, and the
  // card shows the report itself.
  return use(RoutineRunContext) ? <ReportFiledLine /> : <ReportToolFallback part={part} />;
}

const ReportFiledLine = () => (
  <p className={styles.filed}>
    <StatusDot tone="ok" />
    Filed its report — it's at the end of this run ↓
  </p>
);

/**
 * Draws on what the agent passed to the tool, as there is no run at hand to read the report from.
 */
function ReportToolFallback({ part }: { part: ToolPart }) {
  const { title, body } = recordOf(part.state.input);
  return (
    <RoutineCard>
      <h2>{strOrNull(title) ?? 'Report filed'}</h2>
      <ReportBody text={textIn(body)} />
    </RoutineCard>
  );
}

/**
 * With `next` null only the cadence has something to say, since the second part is then false.
 */
function whenText(cron: string, zone: string | undefined, next: number | null, isNew: boolean): string {
  return dotted(
    cadenceText(cron, zone, 'at'),
    next !== null && `${isNew ? 'first' : 'next'} run ${nextDayWord(next, nowMs())}`,
  );
}

/** Shows what the agent asked for until the box has told what became of it. */
function RoutineCreatedCard({ part, isNew }: { part: ToolPart; isNew: boolean }) {
  const id = routineIdOfToolPart(part);
  // Without an id the key is null as well. The `!` in the reader counts on no read being made in
  // that case.
  const { data: routine } = useRead(
    id && `routines:card:${id}`,
    async () => routineIn((await boxApi().routinesGet(id!)).routine),
    { remember: true },
  );
  const input = recordOf(part.state.input);
  // Name, cron and notify follow one rule: the box's answer first, then the agent's input. The
  // card thus has something to show before the answer is there, or when no id was found.
  const name = routine?.name ?? strOrNull(input.name) ?? 'Routine';
  const cron = routine?.cron ?? strOrNull(input.cron);
  const zone = useBoxZone();
  // A routine that isn't loaded doesn't count as paused, nor does one that runs inside a chat,
  // even with `enabled` off.
  const isPaused = routine !== null && !routine.enabled && !isInChat(routine);
  // The box's own time goes before the one worked out here from cron, clock and zone, which fills
  // in while the box has given none. A paused routine, or one without a cron, has no next run.
  const next = isPaused || !cron ? null : (routine?.nextRunAt ?? nextCronRun(cron, nowMs(), zone));
  // Counted from the input of this call and not from the routine, because the row tells what this
  // chat handed over.
  const known = memoryLineCount(textIn(input.memory));

  // Both buttons stay usable without an id; pressing one then says why it can't work.
  const open = () =>
    id
      ? raisePageEvent('brelo-open-routine', { id })
      : routinesToast('error', couldNot('open the routine', "its id wasn't in the tool result"));
  const runNow = useBusy(async () => {
    if (!id)
      return routinesToast('error', couldNot('start the run', "the routine id wasn't in the tool result"));
    // Nothing is announced here when `startRun` gives no result. Otherwise `alreadyQueued` tells a
    // run that was in line before from one that has just joined it.
    const started = await startRun(id);
    if (started)
      routinesToast('info', `${name} is ${started.alreadyQueued ? 'already waiting in line' : 'queued'}`);
  });

  const folder = routine?.directory && (
    <>
      <code>{tildePath(routine.directory)}</code>
      {routine.access === 'read' && ' · read-only'}
    </>
  );
  const buttons = (
    <>
      <Button tone="default" onClick={open}>
        Open routine
      </Button>
      <Button tone="ghost" ariaDisabled={runNow.busy} onClick={() => void runNow.run()}>
        <Play size={16} />
        Run now
      </Button>
    </>
  );
  return (
    <RoutineCard glyph={<RoutineGlyph size="md" />} footer={buttons}>
      <small>{isNew ? 'Routine created' : 'Routine updated'}</small>
      <h2 className={styles.name} title={name}>
        {name}
      </h2>
      <Facts
        rows={[
          ['When', cron ? whenText(cron, zone, next, isNew) : '—'],
          ['Folder', folder],
          ['Tell you', tellMeLabel(routine?.notify ?? textIn(input.notify))],
          ['Starts knowing', known > 0 && `The baselines from this chat (${countOf(known, 'line')})`],
        ]}
      />
    </RoutineCard>
  );
}
