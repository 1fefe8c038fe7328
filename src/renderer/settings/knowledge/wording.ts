/** The knowledge card's sentences on its state, its changes and its failures. */
import type { ResolvedPath } from '../../../shared/box-calls.ts';
import type { KnowledgeChange, KnowledgeSettings } from '../../../shared/knowledge.ts';
import { failureText, messageOf } from '../../rules/failures.ts';
import { countOf } from '../../rules/format.ts';
import { isFiniteNum, textIn } from '../../rules/values.ts';

interface StatusLine {
  id: string;
  tone: 'warn' | 'info';
  text: string;
}

/**
 * The reason for being unavailable is listed even when knowledge is switched off; the other two
 * lines appear only when it is on. More than one can apply, in this order.
 */
export function statusLines(settings: KnowledgeSettings): StatusLine[] {
  const { unavailableReason, sessionsWithoutBriefingThisWeek: unbriefed } = settings;
  const lines: StatusLine[] = [];
  if (unavailableReason) {
    lines.push({
      id: 'unavailable',
      tone: 'warn',
      text: `Knowledge is off on this box: ${unavailableReason}`,
    });
  }
  if (!settings.enabled) return lines;
  if (settings.waitingForCapableModel === true) {
    const text = 'Waiting for a capable model. Rule and skill work is on hold until one is available.';
    lines.push({ id: 'waiting', tone: 'warn', text });
  }
  // Zero and missing differ: 0 gives the sentence that every session was briefed, while a value
  // that isn't a finite number gives no line.
  if (isFiniteNum(unbriefed)) {
    const text =
      unbriefed === 0
        ? 'Every session this week started with a briefing.'
        : `${countOf(unbriefed, 'session')} started without a briefing this week.`;
    lines.push({ id: 'briefing', tone: 'info', text });
  }
  return lines;
}

const AREA_LABEL = new Map([
  ['user', 'Your preferences'],
  ['commons', 'Shared how-tos'],
  ['repo-block', 'Repo rules'],
  ['global-block', 'Global preferences'],
]);

/** `names` has the projects' names by slug. */
export function changeWhere(
  { area, slug }: Pick<KnowledgeChange, 'area' | 'slug'>,
  names: ReadonlyMap<string, string>,
): string {
  // A slug without a known name is shown as it is. Without a slug the name stays falsy, and the
  // shorter wordings below are used.
  const name = slug && (names.get(slug) ?? slug);
  // With the name marketing, area `project` gives "Project: marketing" and `repo-block` gives
  // "Repo rules · marketing". With neither area nor slug it is "Knowledge".
  if (!area || area === 'project') return name ? `Project: ${name}` : area ? 'Project' : 'Knowledge';
  const label = AREA_LABEL.get(area) ?? area;
  return name ? `${label} · ${name}` : label;
}

/**
 * Runs of separators become one space, so `how_to--new` reads "how to new".
 */
export const kindLabel = (kind: unknown): string =>
  textIn(kind)
    .replace(/[-_.]+/g, ' ')
    .trim();

export function formatChangeTime(at: unknown, now: number): string {
  // Other types become an invalid date on purpose: `new Date(null)` would be a valid day in 1970.
  const date = new Date(typeof at === 'number' || typeof at === 'string' ? at : Number.NaN);
  if (Number.isNaN(date.getTime())) return '';
  // Each unit is rounded down, so 119 minutes read "1 h ago". A time ahead of `now` gives negative
  // minutes and reads "just now".
  const minutes = Math.floor((now - date.getTime()) / 60_000);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes} min ago`;
  if (hours < 24) return `${hours} h ago`;
  return days < 7 ? `${days} d ago` : date.toLocaleDateString('en-US', { month: 'short', day: 'numeric' });
}

export const reasonOf = (error: unknown): string =>
  messageOf(error).trim() ? failureText(error).trim() : 'Something went wrong.';

/** Fails again: in words where the box has only a code, else as it did. */
export function explainRejection(error: unknown): never {
  // The match ignores case, so "Invalid-Setting: sharing" is put into words. The `never` return
  // type lets this stand in a `catch` without changing the type of the reply.
  throw /invalid-setting/i.test(messageOf(error)) ? new Error('The box rejected that value.') : error;
}

export function describeUndoFailure({
  reason,
  conflictWith,
}: {
  reason?: string;
  conflictWith?: string;
}): string {
  // The full stop is added here, after the reason or its substitute.
  const refusal = `${textIn(reason).trim() || 'the box refused'}.`;
  return conflictWith
    ? `${refusal} A later change depends on it (${conflictWith}); undo that one first.`
    : refusal;
}

/** Why what the box has found can't be opened as the knowledge folder. */
export function describeFolderFailure(found: ResolvedPath | undefined): string {
  if (!found) return "The box didn't answer.";
  // The caller also passes entries that did resolve, when they turn out to be something other than
  // a folder.
  if (found.ok) return "The knowledge location isn't a folder.";
  return found.reason === 'missing'
    ? "The knowledge folder doesn't exist yet. It is created the first time something is learned."
    : `The knowledge folder couldn't be opened (${found.reason ?? 'unknown'}).`;
}
