/** A routine while it is being written: nothing of it reaches the box before it is saved. */
import type { Routine, RoutineInput } from '../../../shared/routines.ts';
import {
  cronToSchedule,
  DEFAULT_SCHEDULE,
  formatTimeInput,
  parseTimeInput,
  type RoutineSchedule,
  scheduleError,
  scheduleToCron,
} from '../schedule.ts';

export const NAME_MAX = 80;
const PROMPT_MAX = 8000;

/** A schedule with its time as typed, which the schedule follows only where it is one. */
export interface ScheduleDraft {
  schedule: RoutineSchedule;
  timeText: string;
}

export interface RoutineDraft
  extends ScheduleDraft,
    Pick<Routine, 'name' | 'prompt' | 'icon' | 'directory' | 'model' | 'access' | 'notify' | 'rollUp'> {}

/** What of a draft outlasts its dialog. Rights, times and other choices are made anew in each. */
export interface RoutineWords extends Partial<Pick<RoutineDraft, 'name' | 'prompt'>> {
  /** The instructions that stood there when somebody began to change them. */
  promptBefore?: string;
}

export const scheduleDraft = (schedule: RoutineSchedule): ScheduleDraft => ({
  schedule,
  timeText: formatTimeInput(schedule.hour, schedule.minute),
});

export const emptyDraft = (directory = ''): RoutineDraft => ({
  name: '',
  prompt: '',
  icon: 'calendar-clock',
  directory,
  model: null,
  access: 'read',
  notify: 'findings',
  rollUp: true,
  ...scheduleDraft(DEFAULT_SCHEDULE),
});

export function draftFromRoutine(routine: Routine): RoutineDraft {
  const { name, prompt, icon, directory, model, access, notify, rollUp, cron } = routine;
  return {
    name,
    prompt,
    icon,
    directory,
    model,
    access,
    notify,
    rollUp,
    ...scheduleDraft(cronToSchedule(cron)),
  };
}

/** A custom schedule begins as what was shown before it, and hands its time on to what follows. */
export function withKind(
  { schedule, timeText }: ScheduleDraft,
  kind: RoutineSchedule['kind'],
): ScheduleDraft {
  if (kind === 'custom') return { timeText, schedule: { ...schedule, kind, cron: scheduleToCron(schedule) } };
  if (schedule.kind === 'custom') {
    const { minute, hour } = cronToSchedule(schedule.cron);
    return scheduleDraft({ ...schedule, kind, minute, hour });
  }
  // The hourly minute has a field of its own: the time that shows must be the one that is saved.
  const isStale = schedule.kind === 'hourly' && !isTimeMalformed(timeText);
  return isStale ? scheduleDraft({ ...schedule, kind }) : { timeText, schedule: { ...schedule, kind } };
}

export const withTimeText = ({ schedule }: ScheduleDraft, timeText: string): ScheduleDraft => ({
  timeText,
  schedule: { ...schedule, ...parseTimeInput(timeText) },
});

export const isTimeMalformed = (timeText: string): boolean => timeText !== '' && !parseTimeInput(timeText);

function textError(text: string, whenEmpty: string, max = Number.POSITIVE_INFINITY): string | null {
  const { length } = text.trim();
  if (length === 0) return whenEmpty;
  return length > max ? `At most ${max} characters` : null;
}

export const draftErrors = (draft: RoutineDraft, now: number) => ({
  name: textError(draft.name, 'Give it a name', NAME_MAX),
  prompt: textError(draft.prompt, 'Say what it should do each time', PROMPT_MAX),
  directory: textError(draft.directory, 'Pick a folder'),
  schedule: scheduleError(draft.schedule, now),
});

export const canSaveDraft = (draft: RoutineDraft, now: number): boolean =>
  !isTimeMalformed(draft.timeText) && !Object.values(draftErrors(draft, now)).some(Boolean);

export const draftToInput = ({ schedule, timeText: _, ...draft }: RoutineDraft): RoutineInput => ({
  ...draft,
  name: draft.name.trim(),
  prompt: draft.prompt.trim(),
  directory: draft.directory.trim(),
  cron: scheduleToCron(schedule),
});
