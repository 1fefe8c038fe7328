/*
 * Checks a routine draft on its way from typing to saving: which messages a faulty draft gets,
 * what a typed time does to the cron, and how schedule and time text carry over when the kind
 * changes. Each case patches a valid base draft and reads the result through draftErrors,
 * canSaveDraft or draftToInput.
 */
import { expect, test } from 'vitest';
import { cronToSchedule, type RoutineSchedule } from '../schedule.ts';
import {
  canSaveDraft,
  draftErrors,
  draftToInput,
  emptyDraft,
  type RoutineDraft,
  withKind,
  withTimeText,
} from './draft.ts';

const NOW = Date.now();
const draft = (more: Partial<RoutineDraft> = {}): RoutineDraft => ({
  ...emptyDraft('/srv'),
  name: 'Digest',
  prompt: 'Look.',
  ...more,
});
const scheduled = (cron: string, more: Partial<RoutineSchedule> = {}) => ({
  schedule: { ...cronToSchedule(cron), ...more },
});

// The first name has 82 characters but 80 once trimmed, so it passes, while 81 fails.
test.each([
  [{ name: ` ${'n'.repeat(80)} ` }, []],
  [
    { name: 'n'.repeat(81), prompt: ' ', directory: '' },
    ['At most 80 characters', 'Say what it should do each time', 'Pick a folder'],
  ],
  [scheduled('0 9 * * 1', { days: [] }), ['Pick at least one day']],
  [scheduled('0 9 1 * *', { dom: 32 }), ['Day of month must be 1–31']],
  [scheduled('0 9 * *'), ['A cron has five fields: minute hour day month weekday']],
  [scheduled('0 0 31 2 *'), ['That cron never fires']],
])('what is wrong with draft %#', (more, messages) => {
  expect(Object.values(draftErrors(draft(more), NOW)).filter(Boolean)).toEqual(messages);
});

// An empty time leaves the schedule at 09:00 and can be saved; a malformed one leaves it there too
// but blocks saving.
test.each([
  ['7:05', '5 7 * * *', true],
  ['', '0 9 * * *', true],
  ['9:5', '0 9 * * *', false],
  ['24:00', '0 9 * * *', false],
])('the time "%s" gives %s', (text, cron, canSave) => {
  const typed = draft(withTimeText(draft(), text));
  expect([draftToInput(typed).cron, canSaveDraft(typed, NOW)]).toEqual([cron, canSave]);
});

test.each([
  ['30 7 * * 1,3', 'custom', '30 7 * * 1,3', '09:00'],
  ['*/15 * * * *', 'daily', '0 9 * * *', '09:00'],
  ['45 * * * *', 'daily', '45 9 * * *', '09:45'],
] as const)('%s made %s is %s', (cron, kind, saved, timeText) => {
  const changed = draft(withKind(draft(scheduled(cron)), kind));
  expect([draftToInput(changed).cron, changed.timeText]).toEqual([saved, timeText]);
});
