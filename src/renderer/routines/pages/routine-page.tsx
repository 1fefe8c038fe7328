/** One routine: its runs at the left, and beside them the one that is being read or what the routine is about. */
import { Pause, Pencil, Play } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import type { Routine, RoutineDetail, RoutinesSummary } from '../../../shared/routines.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { useBusy } from '../../foundation/use-busy.ts';
import {
  couldNot,
  FOLLOW_UP,
  routinesToast,
  setRoutineEnabled,
  startRun,
  useKeepRunInSidebar,
  useMoveBack,
} from '../actions.ts';
import type { MoveRequest } from '../editor/move-dialog.tsx';
import { ABOUT_ITEM, placesInLine } from '../runs.ts';
import { isInChat } from '../wording.ts';
import { AboutPane } from './about-pane.tsx';
import { FaintLine, PageLine, RoutinesPage } from './frame.tsx';
import styles from './routine-page.module.css';
import { RunList } from './run-list.tsx';
import { RunReading } from './run-reading.tsx';
import type { Ways } from './run-view.tsx';
import { useMarkRead } from './use-mark-read.ts';
import { type Revision, type RoutineRuns, useRoutineRuns, useSelectedRun } from './use-routine-runs.ts';

/**
 * How long "Already waiting in line" stays in sight, counted from the latest refusal.
 */
const ALREADY_QUEUED_MS = 4000;

/**
 * The page gets its ways out from its owner and takes the selection as a prop, so choosing a run
 * goes up through onOpenRoutine and comes back as selected.
 */
interface RoutinePageProps extends Ways {
  routineId: string;
  /** A run's id, or the item about the routine. Without one the page chooses. */
  selected?: string;
  revision: Revision;
  summary: RoutinesSummary | null;
  onEdit: (routine: Routine) => void;
  onMoveToChat: (request: MoveRequest) => void;
}

/**
 * Detail is tested before the error, so a failed reload does not replace a page that has already
 * loaded. The hooks of LoadedPage need a routine, which is why they live in a component of their
 * own.
 */
export function RoutinePage(props: RoutinePageProps) {
  const list = useRoutineRuns(props.routineId, props.revision);
  if (list.detail) return <LoadedPage {...props} list={list} detail={list.detail} />;
  return (
    <RoutinesPage path={[{ label: 'Routines', onClick: props.onBack }]}>
      <PageLine>{list.error ? couldNot('load the routine', list.error) : 'Loading…'}</PageLine>
    </RoutinesPage>
  );
}

interface LoadedPageProps extends RoutinePageProps {
  list: RoutineRuns;
  detail: RoutineDetail;
}

/**
 * What remains in ways still holds onEdit and onMoveToChat besides the screens' callbacks.
 */
function LoadedPage({ routineId, selected, summary, list, detail, onOpenRoutine, ...ways }: LoadedPageProps) {
  const { routine, memory, stats } = detail;
  // Kept stable because the list's rows are memoized and would render again with each new
  // function.
  const select = useCallback((item: string) => onOpenRoutine(routineId, item), [onOpenRoutine, routineId]);
  // Gets select as well, since without a selected item the page itself has to choose one.
  const run = useSelectedRun(routineId, list.runs, selected, select);
  // Tells the owner first, for its summary, then reloads this list. The promise is returned so
  // that a button which awaits it stays busy until the new data is here.
  const changed = () => {
    ways.onChanged();
    return list.reload();
  };
  useMarkRead(run, list.loads, changed);
  const moveBack = useMoveBack(routine, changed);
  const keep = useKeepRunInSidebar(ways.onClosePane, ways.onChanged);
  // Keyed by run id, as both the list and the reading pane look places up by run. Without a
  // summary the line counts as empty.
  const places = placesInLine(summary?.waiting ?? [], ({ id }) => id);
  const onEdit = () => ways.onEdit(routine);

  // The reading pane is keyed by the selected item, so another item mounts it afresh and no scroll
  // position or half-done state carries over. The newest number is withheld while quiet runs are
  // hidden, because the first row shown need not be the newest run then.
  return (
    <RoutinesPage
      path={[{ label: 'Routines', onClick: ways.onBack }, { label: routine.name }]}
      right={
        <RoutineControls
          routine={routine}
          lastSeq={list.findingsOnly ? undefined : list.runs?.[0]?.seq}
          onEdit={onEdit}
          moveBack={moveBack}
          changed={changed}
        />
      }
    >
      <div className={styles.panes}>
        <RunList detail={detail} list={list} places={places} selected={selected} onSelect={select} />
        <div key={selected} className={styles.reading} data-notices-on-left="">
          {selected === ABOUT_ITEM ? (
            <AboutPane
              detail={detail}
              runs={list.runs ?? detail.runs}
              chatName={
                summary?.followups.find(each => each.routineId === routineId)?.sessionName ?? 'a chat'
              }
              reload={list.reload}
              onEdit={onEdit}
              onMoveBack={() => void moveBack.run()}
              onMoveToChat={() => ways.onMoveToChat({ routine, memory, runCount: stats.runCount })}
            />
          ) : run ? (
            <RunReading
              run={run}
              icon={routine.icon}
              place={places.get(run.id)}
              onTranscript={() => ways.onOpenTranscript(run.id)}
              onSelect={select}
              onFollowUp={() => void keep.run(run.id, FOLLOW_UP)}
            />
          ) : (
            <FaintLine>Loading…</FaintLine>
          )}
        </div>
      </div>
    </RoutinesPage>
  );
}

/**
 * The move back is passed in rather than made here, because the pane about the routine offers it
 * too and both must share one busy state.
 */
interface RoutineControlsProps {
  routine: Routine;
  /** The newest run's. */
  lastSeq?: number;
  onEdit: () => void;
  moveBack: ReturnType<typeof useMoveBack>;
  changed: () => Promise<unknown>;
}

function RoutineControls({ routine, lastSeq, onEdit, moveBack, changed }: RoutineControlsProps) {
  const { id, name, enabled } = routine;
  // A count and not a flag: a second refusal has to change the value so that the effect runs
  // again. With refusals at 0 and 3 seconds, the text goes at 7 seconds, not at 4.
  const [refusals, setRefusals] = useState(0);
  useEffect(() => {
    // Zero means there is nothing to hide, both at the start and after the timer has reset the
    // count.
    if (refusals === 0) return;
    const timer = setTimeout(() => setRefusals(0), ALREADY_QUEUED_MS);
    // Stops the earlier timer when another refusal comes or the page goes, or it would hide the
    // newer message too soon.
    return () => clearTimeout(timer);
  }, [refusals]);

  // A start that yields nothing ends here without a toast or a reload. A run that was already
  // queued counts as a refusal, but the list is still reloaded.
  const runNow = useBusy(async () => {
    const started = await startRun(id, { lastSeq });
    if (!started) return;
    if (started.alreadyQueued) setRefusals(count => count + 1);
    else routinesToast('info', `${name} is queued`);
    // Awaited inside the busy action, so the button stays held until the list has been read again.
    await changed();
  });
  // Asks for the opposite of the state last rendered: an enabled routine sends false and is worded
  // as a pause. The reload follows only if the change succeeded.
  const toggle = useBusy(async () => {
    const what = enabled ? 'pause the routine' : 'resume the routine';
    if (await setRoutineEnabled(id, !enabled, what)) await changed();
  });

  // A routine that lives in a chat offers neither pausing nor running, only the way back. The
  // status element is there even when empty, so that screen readers announce the text once it
  // appears.
  return (
    <>
      <small role="status">{refusals > 0 && 'Already waiting in line'}</small>
      <Button tone="ghost" onClick={onEdit}>
        <Pencil size={16} />
        Edit
      </Button>
      {isInChat(routine) ? (
        <Button tone="default" loading={moveBack.busy} onClick={() => void moveBack.run()}>
          Move back to Routines
        </Button>
      ) : (
        <>
          <Button tone="ghost" ariaDisabled={toggle.busy} onClick={() => void toggle.run()}>
            {enabled ? <Pause size={16} /> : <Play size={16} />}
            {enabled ? 'Pause' : 'Resume'}
          </Button>
          <Button tone="primary" ariaDisabled={runNow.busy} onClick={() => void runNow.run()}>
            <Play size={16} />
            Run now
          </Button>
        </>
      )}
    </>
  );
}
