/** One run, read and answered as a chat. */
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import type { ModelSelection } from '../../../shared/chat.ts';
import { boxApi, installedApi } from '../../foundation/api.ts';
import { readSessionAuto, sessionBoxSelection, setSessionChoice } from '../../models/session-choice.ts';
import { recordOf } from '../../rules/values.ts';
import { couldNot, FOLLOW_UP, useKeepRunInSidebar } from '../actions.ts';
import { runDetailIn } from '../answers.ts';
import { runCrumbLabel } from '../dates.ts';
import { type RoutineRunBinding, RoutineRunContext, type RunChat } from '../in-chat/binding.ts';
import { CloseRunButton, routineRunFrame } from '../in-chat/run-frame.tsx';
import { useRoutinesRefetch } from '../use-routines-summary.ts';
import { projectLabel } from '../wording.ts';
import { PageLine, RoutinesPage } from './frame.tsx';
import { useMarkRead } from './use-mark-read.ts';

/**
 * Handed to the refetch hook as its interval, 15 seconds, so that a waiting or running run moves
 * on without a reload by hand.
 */
const RUN_POLL_MS = 15_000;

/** Where the routines' screens can lead. */
export interface Ways {
  /**
   * The run's id is optional when a routine is opened. With it, the routine's page shows that run
   * selected.
   */
  onBack: () => void;
  onOpenRoutine: (id: string, runId?: string) => void;
  onOpenTranscript: (runId: string) => void;
  onClosePane: () => void;
  /** Something changed on the box that the summary tells of. */
  onChanged: () => void;
}

/** Replies go to the model that the run used, unless somebody has chosen another for its session. */
async function seedModel(sessionId: string, model: ModelSelection): Promise<void> {
  // The method may be absent on the installed side. Without preferences it cannot be known whether
  // somebody has chosen, so nothing is set.
  const prefs = await installedApi().modelPrefsGet?.();
  // An entry for the session counts as a choice whatever its value is, hence the test for the key
  // and not for the value.
  if (!prefs || Object.hasOwn(recordOf(prefs.sessions), sessionId)) return;
  // A choice can also be held outside those preferences, as a model on the box or as the automatic
  // mode. Either one is left alone.
  if (sessionBoxSelection(sessionId) || readSessionAuto(sessionId)) return;
  setSessionChoice(sessionId, { kind: 'model', model });
}

interface RoutineRunViewProps extends Ways {
  runId: string;
  renderChat: (chat: RunChat) => ReactNode;
}

/**
 * The chat itself is drawn by the caller through renderChat. This view loads the run, decides
 * whether there is a session to show and supplies what surrounds it.
 */
export function RoutineRunView({ runId, renderChat, onBack, ...ways }: RoutineRunViewProps) {
  // Counts the loads that succeeded. It goes to useMarkRead together with the run, so that a fresh
  // load can be told from a mere render.
  const [loads, setLoads] = useState(0);
  const load = async () => {
    const detail = runDetailIn(await boxApi().routinesRunGet(runId));
    // Raised only after the answer has been read, so a failed request does not count.
    setLoads(count => count + 1);
    return detail;
  };
  const { data, error } = useRoutinesRefetch(runId, load, RUN_POLL_MS);
  const keep = useKeepRunInSidebar(ways.onClosePane, ways.onChanged);
  useMarkRead(data?.run, loads, ways.onChanged);

  // Null until the run has loaded, and also when the routine names no model or the run has no
  // session.
  const toSeed = data?.routine.model ? data.run.sessionID : null;
  // Reads the latest data without making it a dependency. The assertions hold because toSeed is
  // set only when the data and its model are there. A failure is swallowed, as the chat works
  // without the seed.
  const seed = useEffectEvent((sessionId: string) =>
    seedModel(sessionId, data!.routine.model!).catch(() => {}),
  );
  // Depends on the session's id alone, so the new data object of each poll does not seed again.
  useEffect(() => {
    if (toSeed) void seed(toSeed);
  }, [toSeed]);

  const home = { label: 'Routines', onClick: onBack };
  if (!data) {
    return (
      <RoutinesPage path={[home]} right={<CloseRunButton backTo="Routines" onClick={onBack} />}>
        <PageLine>{error ? couldNot('load the run', error) : 'Loading…'}</PageLine>
      </RoutinesPage>
    );
  }

  const { run, routine } = data;
  // Passes this run along, so that going up to the routine lands on the run just read.
  const onOpenRoutine = () => ways.onOpenRoutine(routine.id, runId);
  // A queued run gets the waiting page even if it has a session id. A run that ended without a
  // session shows its error, if it has one. Below this point the session id is certain.
  if (!run.sessionID || run.status === 'queued') {
    return (
      <RoutinesPage
        path={[home, { label: routine.name, onClick: onOpenRoutine }, { label: runCrumbLabel(run.queuedAt) }]}
        right={<CloseRunButton backTo="the routine" onClick={onOpenRoutine} />}
      >
        <PageLine>
          {run.status === 'queued'
            ? 'This run is waiting in line. Its session starts as soon as a slot is free.'
            : (run.error ?? 'This run never started a session.')}
        </PageLine>
      </RoutinesPage>
    );
  }

  // The same object feeds the context and the frame, so both act on the same run and callbacks.
  const binding: RoutineRunBinding = {
    ...data,
    onNavigate: ways.onOpenTranscript,
    onBack,
    onOpenRoutine,
    // Keeping and following up share one busy action and differ only in the second argument.
    onKeep: () => void keep.run(runId),
    onFollowUp: () => void keep.run(runId, FOLLOW_UP),
  };
  // Keyed by session: another session mounts the chat afresh, while a poll of the same one leaves
  // it and its typed text in place.
  return (
    <RoutineRunContext key={run.sessionID} value={binding}>
      {renderChat({
        sessionId: run.sessionID,
        cwd: routine.directory,
        project: projectLabel(routine),
        winName: routine.name,
        frame: routineRunFrame(binding),
      })}
    </RoutineRunContext>
  );
}
