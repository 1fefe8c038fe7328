/** How a session's artifacts are sorted into tabs and days, and the words around the list. */
import type { ArtifactItem, ArtifactKind, ArtifactsList } from '../../../shared/box-services.ts';
import { failureText } from '../../rules/failures.ts';
import { expiryLabel } from '../../rules/format.ts';
import { listOf, numOrNull, strOrNull } from '../../rules/values.ts';

export const TABS = ['link', 'image', 'file', 'plan'] as const;
export const TAB_LABEL = { link: 'Links', image: 'Images', file: 'Files', plan: 'Plans' };

type Counts = ArtifactsList['counts'];

/**
 * Goes through TABS, so a new kind must be added there to get a count as well as a tab.
 */
const countEach = (count: (kind: ArtifactKind) => number) =>
  Object.fromEntries(TABS.map(kind => [kind, count(kind)])) as Counts;

export const NO_COUNTS = countEach(() => 0);

/** What can be drawn of the box's answer. */
export function readArtifacts(reply: ArtifactsList, sessionId: string) {
  // An answer for another session is refused rather than drawn under this one. loadErrorText knows
  // this message again by its exact text.
  if (reply?.sessionId !== sessionId) throw new Error(BOX_READ_FAILED);
  // An item without a text for label or address is dropped here, because matching lowercases both.
  const items = listOf(reply.items)
    .filter(item => typeof item?.label === 'string' && typeof item.href === 'string')
    .map(item => ({ ...item, mime: strOrNull(item.mime), context: strOrNull(item.context) }));
  return {
    items,
    counts: countEach(kind => numOrNull(reply.counts?.[kind]) ?? 0),
    degraded: listOf(reply.degraded),
  };
}

/**
 * An empty query keeps the whole kind. Otherwise a part of the label or address is enough, in
 * capitals or not.
 */
export function matching(items: readonly ArtifactItem[], kind: ArtifactKind, query: string): ArtifactItem[] {
  const wanted = query.toLowerCase();
  const holds = (text: string) => !wanted || text.toLowerCase().includes(wanted);
  return items.filter(item => item.kind === kind && (holds(item.label) || holds(item.href)));
}

/** The search is for links and files, so it counts no images. */
export const badgeCounts = (items: readonly ArtifactItem[], counts: Counts, query: string): Counts =>
  query ? countEach(kind => (kind === 'image' ? 0 : matching(items, kind, query).length)) : counts;

const DAY_MS = 86_400_000;
const GROUP_DAY_FMT = new Intl.DateTimeFormat(undefined, {
  weekday: 'short',
  day: 'numeric',
  month: 'short',
});

/**
 * The number of the local day, not the UTC one. At UTC+2 the offset is -120, so 22:30 UTC on day
 * 100 becomes 00:30 and gives 101. The offset is asked for that very time, as summer time may
 * change it.
 */
const dayIndex = (time: number): number =>
  Math.floor((time - new Date(time).getTimezoneOffset() * 60_000) / DAY_MS);

function groupLabel(day: number, today: number, time: number): string {
  if (day === today) return 'Today';
  return day === today - 1 ? 'Yesterday' : GROUP_DAY_FMT.format(time);
}

/** Newest first. */
export function groupByDay(items: readonly ArtifactItem[], now: number) {
  // A missing or unreadable date counts as 0, which puts the item at the end instead of upsetting
  // the sort with NaN.
  const timeOf = ({ at }: ArtifactItem) => new Date(at ?? 0).getTime() || 0;
  const groups: { day: number; label: string; items: ArtifactItem[] }[] = [];
  // toSorted leaves the caller's list as it is. The order matters below: a day is compared with
  // the last group alone, so days 12, 12, 10 give two groups, while 12, 10, 12 would give three.
  for (const item of items.toSorted((a, b) => timeOf(b) - timeOf(a))) {
    const day = dayIndex(timeOf(item));
    const last = groups.at(-1);
    if (last?.day === day) last.items.push(item);
    else groups.push({ day, label: groupLabel(day, dayIndex(now), timeOf(item)), items: [item] });
  }
  return groups;
}

/**
 * The state 'expired' wins without a look at the clock. For the other states an empty label also
 * ends as 'expired'.
 */
export function expiryText({ state, expiresAt }: NonNullable<ArtifactItem['expiry']>, now: number): string {
  if (state === 'never') return 'no expiry';
  return (state !== 'expired' && expiryLabel(expiresAt, now)) || 'expired';
}

export function fileGlyphTone(mime: string | null | undefined): 'muted' | 'danger' | 'ok' | 'accent' {
  if (!mime) return 'muted';
  if (mime === 'application/pdf') return 'danger';
  return mime.startsWith('text/') || mime.includes('csv') ? 'ok' : 'accent';
}

export const emptyBig = (kind: ArtifactKind): string => `No ${kind}s yet`;

export const emptySub = (kind: ArtifactKind, counts: Counts): string =>
  TABS.filter(other => other !== kind)
    .map(other => `${counts[other]} ${other}s`)
    .join(', ');

/**
 * Both sentences can appear together, joined by a space. Without reasons the text is empty, and
 * the list draws no footnote.
 */
export const degradedFootnote = (reasons: readonly string[]): string =>
  [
    reasons.includes('public-address') && 'Published pages are hidden — this box has no public address.',
    reasons.some(reason => reason !== 'public-address') && "Some items couldn't be loaded.",
  ]
    .filter(Boolean)
    .join(' ');

const BOX_READ_FAILED = "Couldn't read this conversation's artifacts";

export const loadErrorText = (message: string): string =>
  message === BOX_READ_FAILED ? message : `Couldn't load artifacts. ${failureText(message)}`;

export const planPageProblem = (plan: ArtifactItem['plan']): string =>
  plan?.pageUrlReason === 'other-session'
    ? "Couldn't open the plan page. Another conversation's page uses this address."
    : "Couldn't open the plan page.";
