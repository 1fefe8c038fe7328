/** The dialog that makes a routine or changes one. It lives for one opening, and words written in it until they are saved. */
import { NotebookText, Sparkles } from 'lucide-react';
import { type ChangeEvent, useId, useMemo, useRef, useState } from 'react';
import type { ModelSelection, ProviderModel } from '../../../shared/chat.ts';
import type { Routine } from '../../../shared/routines.ts';
import { boxApi } from '../../foundation/api.ts';
import { nowMs } from '../../foundation/clock.ts';
import { ChipGroup } from '../../foundation/kit/chips.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { OldWords } from '../../foundation/kit/notes.tsx';
import { RadioCards } from '../../foundation/kit/radio-card.tsx';
import { isModel } from '../../foundation/model-catalog.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useRead } from '../../foundation/use-read.ts';
import { useWriting } from '../../foundation/writing.ts';
import { ModelMenu } from '../../models/model-menu.tsx';
import { changesTo, isEmpty, isEqual } from '../../rules/keep-same.ts';
import type { ModelGroups } from '../../rules/models.ts';
import { listOf } from '../../rules/values.ts';
import { Notice } from '../pieces.tsx';
import { modelLabel, NOTIFY_OPTIONS } from '../wording.ts';
import styles from './dialog.module.css';
import { FolderButton, LabelledBlock, PickerButton, RoutineModal, SideBySide } from './dialog.tsx';
import {
  canSaveDraft,
  draftErrors,
  draftFromRoutine,
  draftToInput,
  emptyDraft,
  type RoutineDraft,
  type RoutineWords,
  scheduleDraft,
} from './draft.ts';
import {
  changeRoutine,
  forgetMaking,
  makeRoutine,
  NEW_ROUTINE,
  type SavingResults,
  useSaving,
} from './saving.ts';
import { WhenBlock } from './when-block.tsx';

const ACCESS_OPTIONS = [
  {
    value: 'read',
    title: 'Read and report',
    sub: 'Can read files, run commands and use your connectors. Its edit tools are off; commands still run in your folder.',
  },
  { value: 'edit', title: 'Make changes', sub: 'Works on its own branch each run and can open a draft PR.' },
] as const;

/**
 * The draft holds rollUp as a boolean: "update" stands for true and "new" for false.
 */
const ROLL_UP_OPTIONS = [
  { value: 'update', label: 'Update it' },
  { value: 'new', label: 'Add a new one' },
] as const;

/**
 * The order matters: after a test run is refused, the first of these with an error is the one to
 * get the focus.
 */
const CHECKED_FIELDS = ['name', 'prompt', 'directory', 'schedule'] as const;
type CheckedField = (typeof CHECKED_FIELDS)[number];

/**
 * One shared object, so that the empty default keeps its identity from render to render.
 */
const NOTHING = {};

interface RoutineEditorProps extends SavingResults {
  open: boolean;
  /** Null for a new one. */
  routine: Routine | null;
  /** The same as the box last told of it. */
  latest?: Routine;
  tz: string;
  onClose: () => void;
}

/** What was given, until the box tells of a change. Just after a save it may still tell of the routine as it was. */
function useFollowed(given: Routine | null, latest: Routine | undefined): Routine | null {
  // Without a setter this stays what the box told at opening. As long as the latest equals it, the
  // given routine wins; once it differs, the latest does.
  const [atOpening] = useState(latest);
  return latest && !isEqual(latest, atOpening) ? latest : given;
}

/**
 * Edits in two layers over the routine as the box has it. Name and prompt go through useWriting
 * under a place key and outlast the dialog; all other choices live in component state and end with
 * it. Both layers hold only what differs from the untouched draft, so an unedited field follows
 * the box when the routine changes meanwhile.
 */
export function RoutineEditor({ open, routine: given, latest, tz, onClose, ...results }: RoutineEditorProps) {
  const routine = useFollowed(given, latest);
  // Computed once per opening: a change in the list of projects must not swap the folder of a new
  // routine while it is being written.
  const [empty] = useState(() => emptyDraft(useStore.getState().projects[0]?.defaultCwd));
  const untouched = useMemo(() => (routine ? draftFromRoutine(routine) : empty), [routine, empty]);
  // Each routine has its own key, so words written for one don't turn up in another. New routines
  // share a single key, which also marks an unanswered create in makeRoutine.
  const place = routine ? `routine ${routine.id}` : NEW_ROUTINE;
  const writing = useWriting<RoutineWords>(place, NOTHING);
  const { promptBefore, ...written } = writing.value;
  const words = changesTo<RoutineWords>(untouched, written);
  // True only if words were left from before this opening. It drives the OldWords notice, which
  // must not appear for words typed just now.
  const [foundWords, setFoundWords] = useState(!isEmpty(words));
  const [choices, setChoices] = useState<Partial<RoutineDraft>>(NOTHING);
  // A schedule that was chosen here shows its own time, and not another device's.
  const chosenTime = choices.schedule && scheduleDraft(choices.schedule);
  // Later spreads win: the routine as it was, then the time of a chosen schedule, then the
  // choices, then the words. A time text typed here is among the choices and so overrides the one
  // formatted from the schedule.
  const draft = { ...untouched, ...chosenTime, ...choices, ...words };
  // Somebody else has changed the prompt if it is neither what stood there at the start nor what
  // is written now. Begun on A and rewritten to B, the draft is overtaken once the box tells of C.
  const isOvertaken = words.prompt !== undefined && ![promptBefore, words.prompt].includes(untouched.prompt);
  // Fields whose errors may show. A field can be in it twice after several blurs, which does no
  // harm since it is only asked whether it includes one.
  const [touched, setTouched] = useState<readonly CheckedField[]>([]);
  // Compares the merged choices with the untouched draft, so a choice that is put back to its old
  // value drops out and follows the box again.
  const set = (patch: Partial<RoutineDraft>) => setChoices(changesTo(untouched, { ...choices, ...patch }));
  // Keeps the name and prompt as they are typed. While no changed prompt is held, promptBefore is
  // taken from the untouched draft; from the first change on it stays as it was, or isOvertaken
  // would have nothing to compare with.
  function write(patch: RoutineWords): void {
    // With no words left, whatever comes now is fresh, so the notice about old words must not come
    // back.
    if (isEmpty(words)) setFoundWords(false);
    const next = changesTo<RoutineWords>(untouched, { ...words, ...patch });
    // Typed back to what it was, nothing is left to keep.
    if (isEmpty(next)) writing.forget();
    else
      writing.change({ ...next, promptBefore: words.prompt === undefined ? untouched.prompt : promptBefore });
  }
  // Made anew on each render, which is fine because the record of an unanswered create is kept
  // outside, by place.
  const make = makeRoutine(place, 'create the routine', input => boxApi().routinesCreate(input));
  const { save, test } = useSaving({
    open,
    isNew: !routine,
    store: routine ? changeRoutine(routine) : make,
    savedText: name => `${routine ? 'Saved' : 'Created'} ${name}`,
    forget: () => writing.forget(writing.value),
    ...results,
  });

  const errors = draftErrors(draft, nowMs());
  const canSave = canSaveDraft(draft, nowMs());
  // Errors count for canSave at once but are shown only after the field was left or a test run was
  // tried.
  const shownError = (field: CheckedField) => (touched.includes(field) ? errors[field] : null);
  // A day of the month that is only being retyped is no mistake yet.
  const tellsAtOnce = draft.schedule.kind !== 'monthly' || draft.schedule.dom > 0;
  // Prefixes the field ids, so that labels and the focus after a refused test run reach this
  // dialog's own fields.
  const id = useId();
  const textField = (field: 'name' | 'prompt') => ({
    id: `${id}-${field}`,
    mono: false,
    value: draft[field],
    invalid: shownError(field) !== null,
    onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      write({ [field]: event.target.value }),
    // The name has the focus at first, and whoever begins elsewhere has made no mistake.
    onBlur: () => words[field] !== undefined && setTouched(held => [...held, field]),
  });

  return (
    <RoutineModal
      open={open}
      title={routine ? 'Edit routine' : 'New routine'}
      onClose={onClose}
      onCancel={() => {
        // Cancel drops the words and the record of an unanswered create. Closing through onClose
        // alone keeps both, so the next opening finds them again.
        writing.forget();
        forgetMaking(place);
        onClose();
      }}
      confirm={{
        label: routine ? 'Save' : 'Create routine',
        busy: save.busy,
        disabled: !canSave || test.busy,
        onClick: () => void save.run(draftToInput(draft)),
      }}
      testRun={{
        busy: test.busy,
        disabled: save.busy,
        // This button isn't disabled by an incomplete draft, unlike the confirm button: pressing
        // it is how all missing fields get to show their errors.
        onClick() {
          setTouched(CHECKED_FIELDS);
          if (canSave) return void test.run(draftToInput(draft));
          // The first thing that is missing may be scrolled out of sight.
          const wrong = CHECKED_FIELDS.find(field => errors[field]);
          document.getElementById(`${id}-${wrong}`)?.focus();
        },
      }}
    >
      {foundWords && !isEmpty(words) && (
        <OldWords
          onStartAfresh={() => {
            // Drops the words and the unanswered create but leaves the dialog open, with the other
            // choices as they are.
            writing.forget();
            forgetMaking(place);
          }}
        />
      )}
      <LabelledBlock label="Name" htmlFor={`${id}-name`} error={shownError('name')}>
        <Field placeholder="Daily analytics digest" autoComplete="off" {...textField('name')} />
      </LabelledBlock>
      <LabelledBlock
        label="What should it do each time?"
        htmlFor={`${id}-prompt`}
        help={
          isOvertaken ? (
            <span className={styles.warn}>
              The instructions have changed since you began. Saving puts yours in their place.
            </span>
          ) : (
            'Write it for someone starting fresh each time. Tip: try it once in a normal chat first.'
          )
        }
        error={shownError('prompt')}
      >
        <Field multiline rows={4} {...textField('prompt')} />
      </LabelledBlock>
      <SideBySide>
        <LabelledBlock label="Folder" error={shownError('directory')}>
          <FolderButton
            folder={draft.directory}
            placeholder="Choose a folder…"
            onChange={directory => set({ directory })}
          />
        </LabelledBlock>
        <LabelledBlock label="Model">
          <ModelButton model={draft.model} onChange={model => set({ model })} />
        </LabelledBlock>
      </SideBySide>
      <WhenBlock
        draft={draft}
        tz={tz}
        error={tellsAtOnce ? errors.schedule : shownError('schedule')}
        onChange={set}
      />
      <LabelledBlock label="What it's allowed to do">
        <RadioCards
          label="Access"
          className={styles.sides}
          options={ACCESS_OPTIONS}
          value={draft.access}
          onChange={access => set({ access })}
        />
      </LabelledBlock>
      <LabelledBlock label="Tell me">
        <ChipGroup
          label="Notify"
          value={draft.notify}
          options={NOTIFY_OPTIONS}
          onChange={notify => set({ notify })}
        />
      </LabelledBlock>
      <LabelledBlock
        label="If the last report is still unread"
        help="Updating keeps one up-to-date report until you read it — the next run folds in what you haven't seen."
      >
        <ChipGroup
          label="Unread reports"
          value={draft.rollUp ? 'update' : 'new'}
          options={ROLL_UP_OPTIONS}
          onChange={value => set({ rollUp: value === 'update' })}
        />
      </LabelledBlock>
      <Notice icon={NotebookText}>
        Each run starts fresh but reads <b>what the routine remembers</b> from earlier runs, then updates it.
        You can read and edit that on the routine's page.
      </Notice>
    </RoutineModal>
  );
}

/**
 * Groups the models by provider, in the order in which each provider first appears. Only an
 * explicit false leaves a model out; one without the flag counts as enabled.
 */
function groupModels(models: readonly ProviderModel[]): ModelGroups {
  const groups = new Map<string, ProviderModel[]>();
  for (const model of models) {
    if (model.enabled !== false)
      groups.set(model.providerID, [...(groups.get(model.providerID) ?? []), model]);
  }
  return [...groups];
}

interface ModelButtonProps {
  model: ModelSelection | null;
  onChange: (model: ModelSelection | null) => void;
}

/**
 * A null model means the default row, where opencode picks.
 */
function ModelButton({ model, onChange }: ModelButtonProps) {
  const anchor = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const { data: models, loading } = useRead('models', async () =>
    listOf(await boxApi().opencodeModels()).filter(isModel),
  );
  // Null while loading and an empty list afterwards, so the menu can tell "not yet" from "none".
  const groups = useMemo(() => (loading ? null : groupModels(models ?? [])), [loading, models]);
  return (
    <>
      <PickerButton
        label="Model"
        icon={Sparkles}
        text={modelLabel(model, models)}
        buttonRef={anchor}
        onClick={() => setOpen(!isOpen)}
      />
      {isOpen && (
        <ModelMenu
          open
          anchorRef={anchor}
          groups={groups}
          modelOverride={model}
          defaultModel={null}
          defaultRow={{ label: 'Default', sub: 'Whatever opencode picks' }}
          onSelect={chosen => onChange(chosen && { providerID: chosen.providerID, modelID: chosen.modelID })}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}
