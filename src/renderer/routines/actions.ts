/** What several screens ask of the box. A failure is told in a toast and leaves the screen as it was. */

import type { Routine, RoutineRun } from '../../shared/routines.ts';
import { boxApi } from '../foundation/api.ts';
import { carryOut } from '../foundation/carry-out.ts';
import { beginLanding } from '../foundation/landing.ts';
import { useStore } from '../foundation/store/store.ts';
import { useBusy } from '../foundation/use-busy.ts';
import { useIsShown } from '../foundation/use-is-shown.ts';
import { failureText, isUnanswered } from '../rules/failures.ts';
import { resolveSessionOwner } from '../rules/place.ts';
import { isObj } from '../rules/values.ts';
import { detailIn, runDetailIn, runIn } from './answers.ts';
import { isInChat } from './wording.ts';

export const routinesToast = (tone: 'info' | 'error', message: string): void =>
  useStore.getState().pushAppToast({ tone, message });

const couldNotText = (what: string, reason: string): string => `Couldn't ${what} — ${reason}`;

export const couldNot = (what: string, error: unknown): string => couldNotText(what, failureText(error));

/**
 * The call's result, or null once its failure has been told. When the answer was lost, `find` looks on the box for
 * what was asked: it answers that, or undefined when it isn't there.
 */
export async function runAction<T extends object>(
  what: string,
  call: () => Promise<T>,
  find?: () => Promise<T | undefined>,
): Promise<T | null> {
  let result: T | undefined;
  let isLost = false;
  const ending = await carryOut(
    async () => {
      try {
        const reply = await call();
        if (!isObj(reply)) throw new Error("Your box didn't confirm it");
        result = reply;
        return reply;
      } catch (error) {
        isLost = isUnanswered(error);
        throw error;
      }
    },
    {
      reload: async () => (isLost && find ? { found: await find() } : null),
      isDone({ found }) {
        result = found;
        return found !== undefined;
      },
    },
  );
  if (ending.done) return result!;
  if (ending.message) routinesToast('error', couldNotText(what, ending.message));
  return null;
}

/** The routine as the box has it now, if it is as wished. */
export const findRoutine = (id: string, isWished: (routine: Routine) => boolean) => async () => {
  const { routine } = detailIn(await boxApi().routinesGet(id, {}));
  return isWished(routine) ? routine : undefined;
};

export const setRoutineEnabled = (id: string, enabled: boolean, what: string) =>
  runAction(
    what,
    () => boxApi().routinesUpdate(id, { enabled }),
    findRoutine(id, routine => routine.enabled === enabled),
  );

interface StartedRun {
  run: RoutineRun;
  alreadyQueued: boolean;
}

/**
 * A routine that has a run in line or running gets no second one: the box answers with that run. `lastSeq` is the
 * newest run's so far, where it is known: after a lost answer it tells a new run that is already over from an old one.
 */
export const startRun = (
  routineId: string,
  { what = 'start the run', lastSeq = Number.POSITIVE_INFINITY } = {},
) =>
  runAction<StartedRun>(
    what,
    async () => {
      const reply = await boxApi().routinesRunNow(routineId);
      return { run: runIn(reply?.run), alreadyQueued: reply.alreadyQueued === true };
    },
    async () => {
      const { runs } = detailIn(await boxApi().routinesGet(routineId, {}));
      const run = runs.find(
        ({ status, seq }) => status === 'queued' || status === 'running' || seq > lastSeq,
      );
      return run && { run, alreadyQueued: false };
    },
  );

export const useMoveBack = ({ id, name }: Routine, onMoved: () => Promise<unknown>) =>
  useBusy(async () => {
    const moved = await runAction(
      'move the routine back',
      () => boxApi().routinesMoveBack(id),
      findRoutine(id, routine => !isInChat(routine)),
    );
    if (!moved) return;
    routinesToast('info', `${name} is back in Routines`);
    await onMoved();
  });

export const FOLLOW_UP = 'open the run as a session';

/** The window that shows a run's session, once it has one. */
async function findWindowOf(runId: string) {
  const { sessionID } = runDetailIn(await boxApi().routinesRunGet(runId)).run;
  await useStore.getState().refresh();
  const owner = sessionID && resolveSessionOwner(useStore.getState().projects, sessionID);
  return owner ? { tmuxSession: owner.project, windowIndex: owner.window, sessionID } : undefined;
}

/** Makes a run's session an ordinary chat and goes there. */
export function useKeepRunInSidebar(onClosePane: () => void, onChanged: () => void) {
  const isShown = useIsShown();
  return useBusy(async (runId: string, what: string = 'keep the run in the sidebar') => {
    const land = beginLanding();
    const kept = await runAction(
      what,
      () => boxApi().routinesKeepInSidebar(runId),
      () => findWindowOf(runId),
    );
    if (!kept) return;
    onChanged();
    if (isShown() && land({ project: kept.tmuxSession, window: kept.windowIndex })) onClosePane();
  });
}
