/*
 * Draws the part of a form that says when a routine runs, as a controlled view of a draft that its
 * parent holds. The chosen kind decides which controls follow: a time, a minute, days of the week,
 * a day of the month or a cron line. A change goes up through `onChange` as a whole new draft, and
 * the help text is worked out again from the schedule that comes back. The one state kept here is
 * whether a number field stands empty.
 */
import { useState } from 'react';
import { nowMs } from '../../foundation/clock.ts';
import { Chip, ChipGroup } from '../../foundation/kit/chips.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Field } from '../../foundation/kit/form.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { type RoutineSchedule, SCHEDULE_KINDS, scheduleToCron, WEEK_DAYS } from '../schedule.ts';
import { cadenceText, scheduleHelp } from '../schedule-words.ts';
import styles from './dialog.module.css';
import { LabelledBlock } from './dialog.tsx';
import { isTimeMalformed, type ScheduleDraft, withKind, withTimeText } from './draft.ts';

interface WhenBlockProps {
  draft: ScheduleDraft;
  /** The box's. */
  tz: string;
  /**
   * Null when there is nothing to complain about. Otherwise it also marks the cron field as
   * invalid and takes away the cadence text under it.
   */
  error: string | null;
  onChange: (draft: ScheduleDraft) => void;
}

export function WhenBlock({ draft, tz, error, onChange }: WhenBlockProps) {
  const { schedule, timeText } = draft;
  const { kind, days } = schedule;
  // Changes the schedule alone and passes `timeText` on as it was typed, so a half-typed time
  // outlives a click on a day or a new minute.
  const set = (patch: Partial<RoutineSchedule>) =>
    onChange({ timeText, schedule: { ...schedule, ...patch } });
  const isMalformed = isTimeMalformed(timeText);
  // One element for the four kinds that run at a time of day: daily, weekdays, weekly and monthly.
  // Hourly and custom leave it out.
  const time = (
    <div className={styles.short}>
      <Field
        ariaLabel="Time"
        placeholder="HH:MM"
        mono={false}
        value={timeText}
        invalid={isMalformed}
        onChange={event => onChange(withTimeText(draft, event.target.value))}
      />
    </div>
  );
  return (
    <LabelledBlock label="When" error={error} help={scheduleHelp(scheduleToCron(schedule), tz, nowMs())}>
      <div className={styles.controls}>
        <ChipGroup
          label="Schedule"
          value={kind}
          options={SCHEDULE_KINDS}
          onChange={next => onChange(withKind(draft, next))}
        />
        {(kind === 'daily' || kind === 'weekdays') && time}
        {kind === 'hourly' && (
          <div className={styles.line}>
            at :
            <NumberField
              label="Minute"
              min={0}
              max={59}
              value={schedule.minute}
              onChange={typed => set({ minute: Math.min(59, Math.max(0, typed)) })}
            />
          </div>
        )}
        {kind === 'weekly' && (
          <div className={classes(styles.line, styles.wide)}>
            <div className={styles.days}>
              {WEEK_DAYS.map(({ day, label }) => {
                const on = days.includes(day);
                // A pressed day goes to the end, so `days` keeps the order of the clicks: from [1,
                // 3], pressing 2 gives [1, 3, 2], and pressing 1 gives [3]. Releasing the last one
                // passes on an empty list.
                const others = days.filter(each => each !== day);
                return (
                  <Chip
                    key={day}
                    on={on}
                    pressed={on}
                    onClick={() => set({ days: on ? others : [...others, day] })}
                  >
                    {label}
                  </Chip>
                );
              })}
            </div>
            {time}
          </div>
        )}
        {kind === 'monthly' && (
          <div className={classes(styles.line, styles.wide)}>
            <span aria-hidden="true">Day of month&nbsp;</span>
            <NumberField
              label="Day of month"
              min={1}
              max={31}
              value={schedule.dom}
              onChange={dom => set({ dom })}
            />
            {time}
          </div>
        )}
        {kind === 'custom' && (
          <Field
            ariaLabel="Cron"
            placeholder="0 9 * * 1-5"
            value={schedule.cron}
            invalid={error !== null}
            help={!error && cadenceText(schedule.cron, tz)}
            onChange={event => set({ cron: event.target.value })}
          />
        )}
      </div>
      {isMalformed && <ErrorLine message="Time must look like 09:00" />}
    </LabelledBlock>
  );
}

interface NumberFieldProps {
  label: string;
  min: number;
  max: number;
  value: number;
  /** What is no number counts as 0. */
  onChange: (value: number) => void;
}

/** May stand empty while it has the focus: a 0 that comes back by itself would be in the way of the next digit. */
function NumberField({ label, value, onChange, ...bounds }: NumberFieldProps) {
  const [isEmptied, setEmptied] = useState(false);
  return (
    <div className={styles.short}>
      <Field
        type="number"
        ariaLabel={label}
        mono={false}
        {...bounds}
        value={isEmptied ? '' : String(value)}
        onChange={({ target }) => {
          // The parent can't tell an emptied field from a typed 0, as both reach it as 0, so the
          // difference is held here. Leaving the field drops it, and the number from the parent
          // shows again.
          setEmptied(target.value === '');
          // Cuts 7.9 to 7 and turns NaN into 0. The bounds go to the input only; the minute is
          // clamped by its own handler, where 75 becomes 59.
          onChange(Math.trunc(Number(target.value)) || 0);
        }}
        onBlur={() => setEmptied(false)}
      />
    </div>
  );
}
