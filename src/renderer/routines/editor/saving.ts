/** How a dialog's routine gets onto the box: as it is, or with a test run, for which a new one is paused. */

import { flushSync } from 'react-dom';
import type { Routine, RoutineInput } from '../../../shared/routines.ts';
import { boxApi } from '../../foundation/api.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { useBusy } from '../../foundation/use-busy.ts';
import { useIsShown } from '../../foundation/use-is-shown.ts';
import { forgetWriting, writtenAt } from '../../foundation/writing.ts';
import { isUnanswered } from '../../rules/failures.ts';
import { changesTo, isEmpty } from '../../rules/keep-same.ts';
import { findRoutine, routinesToast, runAction, startRun } from '../actions.ts';
import { routineIn, summaryIn } from '../answers.ts';
import { draftFromRoutine, draftToInput, type RoutineWords } from './draft.ts';

/** Null once a failure has been told. */
type Store = (input: RoutineInput) => Promise<Routine | null>;

/** Sends only what differs from the routine as the editor knew it: an agent may have changed the rest since. */
export const changeRoutine =
  (known: Routine): Store =>
  async input => {
    const changes = changesTo(draftToInput(draftFromRoutine(known)), input);
    if (isEmpty(changes)) return known;
    return runAction(
      'save the routine',
      async () => routineIn(await boxApi().routinesUpdate(known.id, changes)),
      findRoutine(known.id, held => isEmpty(changesTo<Partial<RoutineInput>>(held, changes))),
    );
  };

const madeAmong = (routines: readonly Routine[], asked: RoutineInput): Routine | undefined =>
  routines.findLast(routine =>
    (['name', 'prompt', 'cron', 'directory'] as const).every(field => routine[field] === asked[field]),
  );

const findMade = async (asked: RoutineInput): Promise<Routine | undefined> =>
  madeAmong(summaryIn(await boxApi().routinesSummary()).routines, asked);

async function amend(id: string, { memory, ...input }: RoutineInput): Promise<Routine> {
  if (memory !== undefined) await boxApi().routinesMemorySet(id, memory);
  return boxApi().routinesUpdate(id, { enabled: true, ...input });
}

/** The place where a routine is written that isn't there yet. */
export const NEW_ROUTINE = 'new routine';

interface UnansweredMaking {
  input: RoutineInput;
  /** Kept once found: amended, the routine no longer looks like the lost input. */
  madeId?: string;
}

/** By the place where the routine is written, since its dialog may be closed and opened again meanwhile. */
const unansweredMakings = ofBox(new Map<string, UnansweredMaking>());

/** What is written there from now on is another routine. */
export const forgetMaking = (place: string): void => void unansweredMakings.delete(place);

/** Once `routines` has what an unanswered call was to make, that is done: what is written next is another routine. */
export function settleMaking(place: string, routines: readonly Routine[]): void {
  const asked = unansweredMakings.get(place)?.input;
  if (!asked || !madeAmong(routines, asked)) return;
  forgetMaking(place);
  const { name, prompt } = writtenAt<RoutineWords>(place) ?? {};
  if (name?.trim() === asked.name && prompt?.trim() === asked.prompt) forgetWriting(place);
}

/** A call that nobody could look up may have made the routine. Then that one takes the input, and no twin is made. */
export const makeRoutine =
  (place: string, what: string, make: (input: RoutineInput) => Promise<Routine>): Store =>
  async input => {
    const made = await runAction(
      what,
      async () => {
        const held = unansweredMakings.get(place);
        // With another name and another text it is another routine.
        const isIt = held?.input.name === input.name || held?.input.prompt === input.prompt;
        const lost = isIt ? held : undefined;
        if (lost) lost.madeId ??= (await findMade(lost.input))?.id;
        // Its dialog may be closed and opened again before the answer comes.
        unansweredMakings.set(place, { ...lost, input });
        try {
          return routineIn(await (lost?.madeId ? amend(lost.madeId, input) : make(input)));
        } catch (error) {
          if (!isUnanswered(error)) {
            forgetMaking(place);
            if (held) unansweredMakings.set(place, held);
          }
          throw error;
        }
      },
      () => findMade(input),
    );
    if (made) forgetMaking(place);
    return made;
  };

export interface SavingResults {
  onSaved: (routine: Routine) => void;
  onTestRun: (runId: string) => void;
}

interface Saving extends SavingResults {
  open: boolean;
  /** Saving makes a routine that wasn't there. */
  isNew: boolean;
  store: Store;
  savedText: (name: string) => string;
  /** The box has what was written, whether or not anybody is still looking. */
  forget: () => void;
}

export function useSaving({ open, isNew, store, savedText, forget, onSaved, onTestRun }: Saving) {
  const isShown = useIsShown(open);
  /** The dialog closes first, so that it fades with the words in it. */
  const end = (close: () => void) => {
    if (isShown()) flushSync(close);
    forget();
  };
  const save = useBusy(async (input: RoutineInput) => {
    const saved = await store(input);
    if (!saved) return;
    routinesToast('info', savedText(saved.name));
    end(() => onSaved(saved));
  });
  const test = useBusy(async (input: RoutineInput) => {
    const saved = await store(isNew ? { ...input, enabled: false } : input);
    if (!saved) return;
    if (isNew) routinesToast('info', `${saved.name} is paused until you resume it`);
    const started = await startRun(saved.id, { what: 'start the test run', ...(isNew && { lastSeq: 0 }) });
    end(() => (started ? onTestRun(started.run.id) : onSaved(saved)));
  });
  return { save, test };
}
