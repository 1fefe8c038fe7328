/** What a routine is: its settings, what it remembers and what it is told. */
import { ChevronDown, Clock, Eye, Folder, Pencil } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import type { RoutineDetail, RoutineRun, RoutineStats } from '../../../shared/routines.ts';
import { Chip } from '../../foundation/kit/chips.tsx';
import { useModelCatalog } from '../../foundation/model-catalog.ts';
import { countOf, formatTokenCount } from '../../rules/format.ts';
import { useBoxZone } from '../box-zone.ts';
import { dayAndMonth, nextRunPhrase } from '../dates.ts';
import { ChoiceMenu } from '../editor/choice-menu.tsx';
import { Facts, Instructions, Notice, RoutineGlyph, Ticking } from '../pieces.tsx';
import { dotted } from '../runs.ts';
import { cadenceText } from '../schedule-words.ts';
import { isInChat, modelText, notifyLabel, rollUpLabel, tildePath } from '../wording.ts';
import { EditableCard, MemoryBox } from './memory-box.tsx';
import styles from './routine-page.module.css';

/**
 * A routine without a first run gets no "since", and one without an average no token figure. The
 * average is rounded before it is formatted, so 1234.6 goes in as 1235.
 */
const statsText = ({ runCount, firstRunAt, avgTokens }: RoutineStats): string =>
  dotted(
    countOf(runCount, 'run') + (firstRunAt === null ? '' : ` since ${dayAndMonth(firstRunAt)}`),
    avgTokens !== null && `about ${formatTokenCount(Math.round(avgTokens))} tokens a run`,
  );

/**
 * Passed through `AboutPane` untouched to the chip that says where the routine runs. `chatName` is
 * put into words only for a routine that runs inside a chat.
 */
interface DestinationProps {
  chatName: string;
  onMoveBack: () => void;
  onMoveToChat: () => void;
}

interface AboutPaneProps extends DestinationProps {
  detail: RoutineDetail;
  runs: RoutineRun[];
  /**
   * Goes to the memory box alone. The other settings are changed by way of `onEdit` or the two
   * moves.
   */
  reload: () => Promise<unknown>;
  onEdit: () => void;
}

/**
 * Shows the settings as chips that don't edit in place: they lead to `onEdit`, except for the
 * last, which opens a menu of its own. A routine inside a chat gets a notice that names the chat,
 * and loses the line about its next run and the row about unread reports, while its triggers are
 * worded differently.
 */
export function AboutPane({ detail, runs, reload, onEdit, ...destination }: AboutPaneProps) {
  const { routine, stats } = detail;
  const { cron, catchUpHours } = routine;
  const { models } = useModelCatalog();
  const zone = useBoxZone();
  const inChat = isInChat(routine);
  // A plain function and not a component, so that it can use `onEdit` from here and its chips
  // aren't mounted anew with each render, as those of a component defined in this place would be.
  const setting = (text: ReactNode, icon?: ReactNode) => (
    <Chip title="Change in Edit" onClick={onEdit}>
      {icon}
      {text}
    </Chip>
  );
  // The next run is told only for an enabled routine that starts its own sessions. Its phrase is a
  // function of the time, for `Ticking` to call with its clock. In the facts, a `catchUpHours` of
  // 0 reads "Never catch up", and 6 reads "Run once on catch-up, up to 6h late".
  return (
    <div className={styles.sections}>
      <div className={styles.blocks}>
        <div className={styles.title}>
          <RoutineGlyph icon={routine.icon} size="lg" />
          <h1>{routine.name}</h1>
        </div>
        <div className={styles.chips}>
          {setting(cadenceText(cron, zone, 'at'), <Clock size={14} />)}
          {setting(<code>{tildePath(routine.directory)}</code>, <Folder size={14} />)}
          {routine.access === 'edit'
            ? setting('Can make changes', <Pencil size={14} />)
            : setting('Read-only', <Eye size={14} />)}
          {setting(modelText(routine.model, models))}
          {setting(notifyLabel(routine.notify))}
          <Destination inChat={inChat} {...destination} />
        </div>
        {inChat && (
          <Notice>
            Runs inside {destination.chatName} every {cadenceText(cron, zone)}.
          </Notice>
        )}
        <p className={styles.figures}>
          {routine.enabled && !inChat && (
            <>
              Next run{' '}
              <b>
                <Ticking text={now => nextRunPhrase(routine.nextRunAt, now)} />
              </b>
              {' · '}
            </>
          )}
          {statsText(stats)}
        </p>
      </div>
      <div className={styles.blocks}>
        <MemoryBox detail={detail} runs={runs} reload={reload} />
        <EditableCard title="Instructions" editLabel="Edit instructions" onEdit={onEdit}>
          <div className={styles.instructions}>
            <Instructions prompt={routine.prompt} />
          </div>
        </EditableCard>
      </div>
      <Facts
        rows={[
          ['Triggers', inChat ? 'Inside a chat' : 'Schedule · Run now'],
          [
            'Missed runs',
            catchUpHours > 0 ? `Run once on catch-up, up to ${catchUpHours}h late` : 'Never catch up',
          ],
          ['Unread reports', !inChat && rollUpLabel(routine.rollUp)],
          ['Keeps', '30 days of runs; unread runs are never deleted'],
        ]}
      />
    </div>
  );
}

/**
 * Offers the two places where a routine can run, its own sessions or a chat, and shows the current
 * one on the chip. The choice isn't held here: `inChat` comes from the routine, so the chip
 * changes only once a move has reached the data.
 */
function Destination({ inChat, chatName, onMoveBack, onMoveToChat }: DestinationProps & { inChat: boolean }) {
  const anchor = useRef<HTMLSpanElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Only the place that isn't in use has an `onSelect`, so choosing the current one can't start a
  // move. With `inChat` false, the first option is selected and has no handler, and the second
  // calls `onMoveToChat`.
  const options = [
    {
      label: 'New session each run',
      sub: 'Each run starts fresh and lands on the Routines page',
      selected: !inChat,
      onSelect: inChat ? onMoveBack : undefined,
    },
    {
      label: 'Inside a chat…',
      sub: 'Runs post into an existing or new chat',
      selected: inChat,
      onSelect: inChat ? undefined : onMoveToChat,
    },
  ];
  // The menu is mounted only while it is open, so it begins afresh each time.
  return (
    <span ref={anchor}>
      <Chip on title="Change where it runs" onClick={() => setOpen(!isOpen)}>
        {inChat ? `Inside ${chatName}` : 'New session each run'}
        <ChevronDown size={12} />
      </Chip>
      {isOpen && (
        <ChoiceMenu
          label="Where it runs"
          anchorRef={anchor}
          options={options}
          onClose={() => setOpen(false)}
        />
      )}
    </span>
  );
}
