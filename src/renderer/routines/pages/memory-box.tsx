/** The note that every run reads first, to read and to change. */
import { Pencil, TriangleAlert } from 'lucide-react';
import { type ReactNode, type Ref, useRef, useState } from 'react';
import type { RoutineDetail, RoutineRun } from '../../../shared/routines.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { Card } from '../../foundation/kit/layout.tsx';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import { useBusy } from '../../foundation/use-busy.ts';
import { useWriting } from '../../foundation/writing.ts';
import { routinesToast, runAction } from '../actions.ts';
import { detailIn } from '../answers.ts';
import { weekdayOf } from '../dates.ts';
import { MemoryWell, Notice } from '../pieces.tsx';
import { beginOf } from '../runs.ts';
import { memoryLines } from '../wording.ts';
import styles from './routine-page.module.css';

/**
 * What the draft store holds for one routine: the words in the field together with the note they
 * started from, so that a later change of the note can be told apart from the user's own typing.
 */
interface MemoryText {
  text: string;
  /** The note from which it was written. */
  from: string;
}

/** An untouched field follows the note. What is typed stays until it is saved or cancelled. */
function useMemoryEdit(routineId: string, memory: string, reload: () => Promise<unknown>) {
  // The draft is keyed by routine, so each routine has its own. While nothing has been typed, its
  // value is the current note for both text and from.
  const writing = useWriting<MemoryText>(`routine ${routineId}, memory`, { text: memory, from: memory });
  const [isOpen, setOpen] = useState(false);
  // The text of the last successful save. It keeps our own save from being taken for somebody
  // else's change when more was typed meanwhile.
  const [saved, setSaved] = useState<string | null>(null);
  const { text, from } = writing.value;
  // Text equal to the note counts as saved without a call to the box. Otherwise the last callback
  // reads the note back and answers {} only if the box now holds exactly this text.
  const save = useBusy(async () => {
    const isSaved =
      text === memory ||
      (await runAction(
        'save the memory',
        () => boxApi().routinesMemorySet(routineId, text),
        async () => (detailIn(await boxApi().routinesGet(routineId, {})).memory === text ? {} : undefined),
      ));
    // A failed save leaves the draft and the open field as they are, so nothing typed is lost.
    if (!isSaved) return;
    setSaved(text);
    routinesToast('info', 'Memory saved');
    // The new note must be here before the draft is dropped, or the box would briefly show the old
    // one.
    await reload();
    // What was typed while the note was on its way is still to be saved.
    writing.forget(writing.value);
    // This drops only the request to be open. If words are left in the draft, isChanged still
    // holds the field open.
    setOpen(false);
  });
  // Example for isOvertaken: typing began from "A" and the field says "B". If the note becomes
  // "C", it is none of "A", "B" or the saved text, so the warning shows. After saving "B" and
  // typing on to "BD", the note "B" matches saved and no warning shows.
  return {
    isOpen: isOpen || writing.isChanged,
    isAskedFor: isOpen,
    text,
    /** A run or somebody else has written to the note since: saving takes the place of that. */
    isOvertaken: ![from, text, saved].includes(memory),
    /** Changed words stay in sight until they are saved or cancelled. */
    toggle: () => setOpen(!isOpen),
    // Carries from along unchanged, so the first keystroke pins the note that the draft started
    // from.
    change: (next: string) => writing.change({ text: next, from }),
    // Both steps are needed: a changed draft or the open flag alone would keep the field in sight.
    cancel() {
      writing.forget();
      setOpen(false);
    },
    save,
  };
}

interface EditableCardProps {
  title: string;
  editLabel: string;
  onEdit: () => void;
  buttonRef?: Ref<HTMLButtonElement>;
  children: ReactNode;
}

/**
 * The pencil's ref is handed out so that the owner can send the focus back to it when the card's
 * content changes.
 */
export const EditableCard = ({ title, editLabel, onEdit, buttonRef, children }: EditableCardProps) => (
  <Card>
    <div className={styles.cardHead}>
      <h2>{title}</h2>
      <IconButton label={editLabel} icon={<Pencil />} buttonRef={buttonRef} onClick={onEdit} />
    </div>
    {children}
  </Card>
);

interface MemoryBoxProps {
  detail: RoutineDetail;
  runs: RoutineRun[];
  reload: () => Promise<unknown>;
}

export function MemoryBox({ detail: { routine, memory }, runs, reload }: MemoryBoxProps) {
  const edit = useMemoryEdit(routine.id, memory, reload);
  const pencil = useRef<HTMLButtonElement>(null);
  // Undefined when no run has changed the note, or when that run is not among those passed in. The
  // line then says "a recent run" and no added lines are marked.
  const changer = runs.find(({ id }) => id === routine.memoryUpdatedByRunId);
  const changedBy = changer ? `${weekdayOf(beginOf(changer))}'s run` : 'a recent run';
  /** The pressed button goes, and the focus would go with it. */
  const leaving = (act: () => unknown) => () => {
    // The focus moves before the act, while the pressed button still exists. It stays on the
    // pencil even if a save then fails and the field remains.
    pencil.current?.focus();
    act();
  };
  return (
    <EditableCard title="What it remembers" editLabel="Edit memory" buttonRef={pencil} onEdit={edit.toggle}>
      <div className={styles.blocks}>
        <small className={styles.help}>
          Every run reads this first and updates it at the end.
          {routine.memoryUpdatedByRunId && ` Last changed by ${changedBy}.`}
        </small>
        {!edit.isOpen ? (
          <MemoryWell
            clampAt={6}
            lines={memoryLines(
              memory.trim() ? memory : '(nothing yet — the first run will write it)',
              changer?.memoryDiff?.added ?? [],
            )}
          />
        ) : (
          <>
            <Field
              ariaLabel="Memory"
              multiline
              rows={12}
              inputRef={edit.isAskedFor ? takeFocus : undefined}
              value={edit.text}
              onChange={event => edit.change(event.target.value)}
            />
            {edit.isOvertaken && (
              <Notice icon={TriangleAlert}>
                The memory has changed since you began. Saving puts your text in its place.
              </Notice>
            )}
            <div className={styles.memoryButtons}>
              <Button tone="danger" onClick={() => edit.change('')}>
                Clear
              </Button>
              <Button tone="ghost" onClick={leaving(edit.cancel)}>
                Cancel
              </Button>
              <Button tone="primary" loading={edit.save.busy} onClick={leaving(edit.save.run)}>
                Save
              </Button>
            </div>
          </>
        )}
      </div>
    </EditableCard>
  );
}
