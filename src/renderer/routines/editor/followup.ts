/** A chat's scheduled prompt on its way to becoming a routine. */
import type { RoutineFollowup, ScheduledJob } from '../../../shared/routines.ts';
import { NAME_MAX } from './draft.ts';

export const followupFromJob = (
  job: ScheduledJob,
  sessionID: string,
  sessionName: string | null,
): RoutineFollowup => ({
  id: job.id,
  prompt: job.prompt,
  label: job.label ?? '',
  cron: job.cron,
  recurring: job.recurring,
  sessionID,
  sessionName,
  nextFireAt: null,
  routineId: job.routineId ?? null,
});

/**
 * The label wins over the prompt, and only the first line counts. Trimming before the split keeps
 * leading blank lines from giving an empty name.
 */
export function nameFrom({ label, prompt }: RoutineFollowup): string {
  const name = (label.trim() || prompt.trim()).split('\n')[0]!.trim();
  // A longer name becomes 77 characters and an ellipsis, 78 in all, which stays within NAME_MAX.
  return name.length > NAME_MAX ? `${name.slice(0, NAME_MAX - 3)}…` : name;
}
