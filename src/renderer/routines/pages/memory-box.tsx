/** The note that every run reads first, to read and to change. */
import { Pencil } from 'lucide-react';
import { type ReactNode, type Ref, useRef, useState } from 'react';
import type { RoutineDetail, RoutineRun } from '../../../shared/routines.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { Card } from '../../foundation/kit/layout.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { routinesToast, runAction } from '../actions.ts';
import { weekdayOf } from '../dates.ts';
import { MemoryWell } from '../pieces.tsx';
import { beginOf } from '../runs.ts';
import { memoryLines } from '../wording.ts';
import styles from './routine-page.module.css';

/** The page holds it, so that a look at a run loses nothing that was typed. */
export function useMemoryEdit(routineId: string, reload: () => Promise<unknown>) {
  const [text, setText] = useState<string | null>(null);
  const save = useAction(null, async (sent: string) => {
    if (!(await runAction('save the memory', () => boxApi().routinesMemorySet(routineId, sent)))) return;
    routinesToast('info', 'Memory saved');
    await reload();
    // What was typed while the note was on its way is still to be saved.
    setText(typed => (typed === sent ? null : typed));
  });
  return { text, setText, save };
}

export type MemoryEdit = ReturnType<typeof useMemoryEdit>;

interface EditableCardProps {
  title: string;
  editLabel: string;
  onEdit: () => void;
  buttonRef?: Ref<HTMLButtonElement>;
  children: ReactNode;
}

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
  edit: MemoryEdit;
}

export function MemoryBox({
  detail: { routine, memory },
  runs,
  edit: { text, setText, save },
}: MemoryBoxProps) {
  const pencil = useRef<HTMLButtonElement>(null);
  const changer = runs.find(({ id }) => id === routine.memoryUpdatedByRunId);
  const changedBy = changer ? `${weekdayOf(beginOf(changer))}'s run` : 'a recent run';
  /** The pressed button goes, and the focus would go with it. */
  const leaving = (act: () => unknown) => () => {
    pencil.current?.focus();
    act();
  };
  return (
    <EditableCard
      title="What it remembers"
      editLabel="Edit memory"
      buttonRef={pencil}
      onEdit={() => setText(text === null ? memory : null)}
    >
      <div className={styles.blocks}>
        <small className={styles.help}>
          Every run reads this first and updates it at the end.
          {routine.memoryUpdatedByRunId && ` Last changed by ${changedBy}.`}
        </small>
        {text === null ? (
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
              value={text}
              onChange={event => setText(event.target.value)}
            />
            <div className={styles.memoryButtons}>
              <Button tone="danger" onClick={() => setText('')}>
                Clear
              </Button>
              <Button tone="ghost" onClick={leaving(() => setText(null))}>
                Cancel
              </Button>
              <Button tone="primary" loading={save.busy} onClick={leaving(() => save.run(text))}>
                Save
              </Button>
            </div>
          </>
        )}
      </div>
    </EditableCard>
  );
}
