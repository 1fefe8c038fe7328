/** How a dialog's routine gets onto the box: as it is, or paused and with a test run. */
import { useRef } from 'react';
import type { Routine, RoutineInput } from '../../../shared/routines.ts';
import { boxApi } from '../../foundation/api.ts';
import { useAction } from '../../foundation/use-action.ts';
import { isUnanswered } from '../../rules/failures.ts';
import { routinesToast, runAction, startRun, useIsShown } from '../actions.ts';
import { routineIn, summaryIn } from '../answers.ts';

export interface SavingResults {
  onSaved: (routine: Routine) => void;
  onTestRun: (runId: string) => void;
}

interface Saving extends SavingResults {
  open: boolean;
  /** Saving makes a routine that wasn't there. */
  isNew: boolean;
  /** As in "Couldn't …". */
  what: string;
  send: (input: RoutineInput) => Promise<Routine>;
  savedText: (name: string) => string;
}

/** A call whose answer was lost may have made the routine. Then that one takes the input, and no twin is made. */
async function findMade(lost: RoutineInput): Promise<string | undefined> {
  return summaryIn(await boxApi().routinesSummary()).routines.findLast(routine =>
    (['name', 'prompt', 'cron', 'directory'] as const).every(field => routine[field] === lost[field]),
  )?.id;
}

async function amend(id: string, { memory, ...input }: RoutineInput): Promise<Routine> {
  if (memory !== undefined) await boxApi().routinesMemorySet(id, memory);
  return boxApi().routinesUpdate(id, { enabled: true, ...input });
}

export function useSaving({ open, isNew, what, send, savedText, onSaved, onTestRun }: Saving) {
  const isShown = useIsShown(open);
  const lost = useRef<RoutineInput | null>(null);
  /** Kept once found: amended, the routine no longer looks like the lost input. */
  const madeId = useRef<string>(undefined);
  const store = (input: RoutineInput) =>
    runAction(what, async () => {
      if (lost.current) madeId.current ??= await findMade(lost.current);
      try {
        return routineIn(await (madeId.current ? amend(madeId.current, input) : send(input)));
      } catch (error) {
        if (isNew && isUnanswered(error)) lost.current = input;
        throw error;
      }
    });

  const save = useAction(null, async (input: RoutineInput) => {
    const saved = await store(input);
    if (!saved) return;
    routinesToast('info', savedText(saved.name));
    if (isShown()) onSaved(saved);
  });
  const test = useAction(null, async (input: RoutineInput) => {
    const saved = await store(isNew ? { ...input, enabled: false } : input);
    if (!saved) return;
    const started = await startRun(saved.id, 'start the test run');
    if (!isShown()) return;
    if (started) onTestRun(started.run.id);
    else onSaved(saved);
  });
  return { save, test };
}
