/** Turns a chat's recurring prompt into a routine. It lives for one opening. */
import { Clock, Eye, MessageSquare, Pencil } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { RoutineAccess, RoutineFollowup } from '../../../shared/routines.ts';
import { boxApi } from '../../foundation/api.ts';
import { nowMs } from '../../foundation/clock.ts';
import { Field } from '../../foundation/kit/form.tsx';
import { OldWords } from '../../foundation/kit/notes.tsx';
import { BreloLoader } from '../../foundation/kit/progress.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { useWriting } from '../../foundation/writing.ts';
import { failureText } from '../../rules/failures.ts';
import { isEqual } from '../../rules/keep-same.ts';
import { resolveSessionOwner } from '../../rules/place.ts';
import { strOrNull, textIn } from '../../rules/values.ts';
import { useBoxZone } from '../box-zone.ts';
import { nextCronRun } from '../cron.ts';
import { clockHM, weekdayOf } from '../dates.ts';
import { cadenceText } from '../schedule-words.ts';
import styles from './dialog.module.css';
import {
  CheckLine,
  FIELD_LIKE,
  FolderButton,
  LabelledBlock,
  MoveStrip,
  RoutineModal,
  SideBySide,
} from './dialog.tsx';
import { nameFrom } from './followup.ts';
import { forgetMaking, makeRoutine, type SavingResults, useSaving } from './saving.ts';

interface Words {
  instructions: string;
  memory: string;
  /**
   * False when the box sent no instructions or said that it hadn't rewritten them; the help line
   * then warns. It stays true when the request failed, so that the warning isn't shown twice, as
   * `failure` has its own line.
   */
  rewritten: boolean;
  failure?: string;
}

/** The box's proposal, and from the first change on what the user makes of it: then it isn't asked for again. */
function useProposal({ id, prompt }: RoutineFollowup, place: string) {
  // What the user has changed, kept under `place`; null as long as the proposal stands as it came.
  const writing = useWriting<Words | null>(place, null);
  const [proposed, setProposed] = useState<Words | null>(null);
  // Only the first render decides this: with changes left from an earlier opening the box isn't
  // asked. Typing later doesn't alter it, which is how `isOld` tells old words from those written
  // just now.
  const [asks, ask] = useState(!writing.isChanged);
  useEffect(() => {
    if (!asks) return;
    boxApi()
      .routinesConvertPreview(id)
      .then(
        reply => {
          // Without instructions in the reply, the chat's own prompt is offered for editing.
          const instructions = strOrNull(reply?.instructions);
          // Instructions that aren't null prove that there is a reply, so the second read needs no
          // `?.`. A reply that leaves `rewritten` out counts as rewritten.
          const rewritten = instructions !== null && reply.rewritten !== false;
          setProposed({ instructions: instructions ?? prompt, memory: textIn(reply?.memory), rewritten });
        },
        error =>
          setProposed({ instructions: prompt, memory: '', rewritten: true, failure: failureText(error) }),
      );
  }, [id, prompt, asks]);
  // The user's words go before the proposal. Null means that neither is there yet: the dialog
  // shows "Rewriting…" and keeps the memory field disabled.
  const words = writing.value ?? proposed;
  function edit(patch: Partial<Words>): void {
    if (!words) return;
    // Always stores both texts, so a change to the memory alone keeps the instructions that were
    // shown with it.
    const next = { ...words, ...patch };
    // Typing back to exactly what was proposed drops the draft, so it no longer counts as changed.
    // Where old words were restored, `proposed` is still null and can't be equal.
    if (isEqual(next, proposed)) writing.forget();
    else writing.change(next);
  }
  // Both steps are needed: forgetting uncovers the proposal, which is still null when old words
  // were restored, and asking starts the effect that fills it.
  const startAfresh = () => {
    writing.forget();
    ask(true);
  };
  return { words, edit, writing, isOld: !asks && writing.isChanged, startAfresh };
}

interface ConvertToRoutineModalProps extends SavingResults {
  open: boolean;
  followup: RoutineFollowup;
  onClose: () => void;
}

export function ConvertToRoutineModal({ open, followup, onClose, ...results }: ConvertToRoutineModalProps) {
  const { id, cron, sessionID, sessionName } = followup;
  // Contains the schedule's id, so that drafts of different schedules stay apart. The draft,
  // `makeRoutine` and `forgetMaking` must all get this same text.
  const place = `schedule ${id} as a routine`;
  const { words, edit, writing, isOld, startAfresh } = useProposal(followup, place);
  // Looked up once, on the first render and without subscribing to the store, so a later change to
  // the projects can't replace a folder the user has picked. If no owner is found it is empty, and
  // the user has to choose one.
  const [folder, setFolder] = useState(
    () => resolveSessionOwner(useStore.getState().projects, sessionID)?.cwd ?? '',
  );
  // Starts with the narrower access; making changes has to be chosen.
  const [access, setAccess] = useState<RoutineAccess>('read');
  const make = makeRoutine(place, 'make it a routine', input => boxApi().routinesConvertCommit(id, input));
  // Saving and the test run are both given the same `input`, and each button is disabled while the
  // other's work is under way.
  const { save, test } = useSaving({
    open,
    isNew: true,
    store: make,
    savedText: name => `${name} is now a routine`,
    forget: () => writing.forget(writing.value),
    ...results,
  });

  const name = nameFrom(followup);
  const memory = words?.memory ?? '';
  // Empty while the words are still awaited, which by way of `isIncomplete` keeps both buttons
  // disabled until a proposal or its fallback is there.
  const input = {
    name,
    prompt: words?.instructions.trim() ?? '',
    directory: folder.trim(),
    cron,
    access,
    memory,
  };
  // The memory may be empty: a routine can start out knowing nothing.
  const isIncomplete = !input.prompt || !input.directory;
  const zone = useBoxZone();
  // Reckoned in the box's zone but shown by `weekdayOf` and `clockHM` in this machine's: 9:00 on a
  // box in UTC reads as 11:00 in Paris in summer. Null when the cron is invalid or has no match
  // within 366 days; the sentence below then leaves the time out.
  const next = nextCronRun(cron, nowMs(), zone);
  const cadence = cadenceText(cron, zone);
  // Compared with false exactly, since `words` is null during the wait and the warning would
  // otherwise show before there is an answer.
  const help =
    words?.rewritten === false ? (
      <span className={styles.warn}>Couldn't rewrite automatically — edit it so it stands alone.</span>
    ) : (
      "A fresh session can't see the chat, so “this week” and “billing” are spelled out. Edit freely."
    );

  return (
    <RoutineModal
      open={open}
      title="Make it a routine"
      onClose={onClose}
      onCancel={() => {
        // Only Cancel clears the draft and what is held for `place`. Closing in another way leaves
        // both, so the next opening can bring the words back.
        writing.forget();
        forgetMaking(place);
        onClose();
      }}
      confirm={{
        label: 'Make it a routine',
        busy: save.busy,
        disabled: isIncomplete || test.busy,
        onClick: () => void save.run(input),
      }}
      testRun={{ busy: test.busy, disabled: isIncomplete || save.busy, onClick: () => void test.run(input) }}
    >
      {isOld && <OldWords onStartAfresh={startAfresh} />}
      <MoveStrip
        icon={MessageSquare}
        name={name}
        from={`${cadence} · runs inside “${sessionName || 'its chat'}”`}
        to="New session each run"
      />
      <LabelledBlock label="Instructions, rewritten to make sense without the chat" help={help}>
        <div className={styles.rewrite}>
          <del>{followup.prompt}</del>
          {words ? (
            <Field
              ariaLabel="Instructions"
              multiline
              rows={4}
              mono={false}
              value={words.instructions}
              onChange={event => edit({ instructions: event.target.value })}
            />
          ) : (
            <p role="status" className={styles.rewriting}>
              <BreloLoader />
              Rewriting…
            </p>
          )}
        </div>
        {words?.failure && (
          <p role="alert" className={styles.warn}>
            Couldn't rewrite automatically — {words.failure}
          </p>
        )}
      </LabelledBlock>
      <LabelledBlock
        label="It will start out knowing"
        help="Taken from the chat. This becomes the routine's memory, and every run reads and updates it."
      >
        <Field
          ariaLabel="Starting memory"
          multiline
          rows={4}
          disabled={!words}
          value={memory}
          onChange={event => edit({ memory: event.target.value })}
        />
      </LabelledBlock>
      <SideBySide>
        <LabelledBlock label="Folder">
          <FolderButton folder={folder} placeholder="Choose…" onChange={setFolder} />
        </LabelledBlock>
        <LabelledBlock label="When">
          <div className={FIELD_LIKE} title={cadence}>
            <Clock size={14} />
            <span>{cadence}</span>
          </div>
        </LabelledBlock>
        <LabelledBlock label="Allowed to">
          <button
            type="button"
            className={FIELD_LIKE}
            title="Click to switch"
            onClick={() => setAccess(access === 'read' ? 'edit' : 'read')}
          >
            {access === 'read' ? <Eye size={14} /> : <Pencil size={14} />}
            <span>{access === 'read' ? 'Read and report' : 'Make changes'}</span>
          </button>
        </LabelledBlock>
      </SideBySide>
      <div className={styles.stack}>
        <CheckLine>
          The chat keeps the write-ups it already received. It just stops getting new ones.
        </CheckLine>
        <CheckLine>
          Same schedule, so the next run is still{' '}
          <b>{next !== null && `${weekdayOf(next)} at ${clockHM(next)}`}</b>, now on the Routines page.
        </CheckLine>
        <CheckLine>You can move it back into a chat later from the routine's page.</CheckLine>
      </div>
    </RoutineModal>
  );
}
