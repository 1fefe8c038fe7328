/** What a session's row in the sidebar says of its state: the dot and its tooltip, and how long ago it spoke. */
import { useSyncExternalStore } from 'react';
import { AGE_TICK_MS, nowMs, subscribeTick } from '../../foundation/clock.ts';
import type { SessionDraft } from '../../foundation/store/state.ts';
import { useStore } from '../../foundation/store/store.ts';
import { classifyCacheAge, selectCacheTtlMs } from '../../header/context.ts';
import { countOf, formatAge } from '../../rules/format.ts';
import { shouldShowStoppedMarker, type WindowStatus } from '../../rules/rail.ts';

/**
 * Each name is also looked up as a class in rail.module.css by `SessionRow`, so a new variant
 * needs a style of the same name.
 */
export type DotVariant = 'default' | 'run' | 'att' | 'ok' | 'halted';

export interface Dot {
  variant: DotVariant;
  title?: string;
}

/**
 * The keys are typed `unknown` so that a kind this page has never heard of can be looked up too.
 * It finds nothing, and `dotFor` goes on as if no answer were awaited.
 */
const WAITS_FOR = new Map<unknown, string>([
  ['question', 'Waiting on a question — click to answer'],
  ['blocked', 'Blocked — needs a decision — click to view'],
  ['permission', 'Waiting on permission — click to approve or deny'],
]);

/**
 * The order decides: a known question beats running, and running beats plain attention. A running
 * session with attention "idle" therefore shows "run", and turns to "ok" once it stops.
 */
export function dotFor(status: WindowStatus | null | undefined): Dot {
  const waitsFor = status?.attention && WAITS_FOR.get(status.attentionKind);
  if (waitsFor) return { variant: 'att', title: waitsFor };
  if (status?.running) {
    const { progressLabel, subagents } = status;
    const below = subagents > 0 && countOf(subagents, 'subagent');
    // `trim` merely tests for a blank label; a label with text is shown as it came.
    const title = ['Running', progressLabel?.trim() && progressLabel, below].filter(Boolean).join(' · ');
    return { variant: 'run', title };
  }
  return status?.attention
    ? { variant: 'ok', title: 'Done — click to view' }
    : { variant: 'default', title: 'Idle' };
}

export function dotWhenHalted(dot: Dot, halted: boolean): Dot {
  return shouldShowStoppedMarker(halted, dot.variant === 'att')
    ? { variant: 'halted', title: 'Stopped by a provider limit' }
    : dot;
}

const subscribeAge = (redraw: () => void) => subscribeTick(AGE_TICK_MS, redraw);

/** Reads anew at every tick, and draws the row again only when the answer is another one. */
const useAtTick = <Value extends string | boolean | null>(read: () => Value): Value =>
  useSyncExternalStore(subscribeAge, read);

/** A session's age is stale once the provider has all but forgotten the conversation. */
export function useAge(status: WindowStatus | null | undefined): { age: string | null; ageStale: boolean } {
  const at = status?.running || status?.attention ? null : (status?.lastMessageAt ?? null);
  const age = useAtTick(() => (at === null ? null : formatAge(nowMs() - at)));
  // Kept apart from the age because a snapshot must compare equal between reads; one fresh object
  // holding both would look changed at every read. The lifetime is read without a subscription, so
  // a new setting shows at the next tick or redraw.
  const ageStale = useAtTick(() => {
    const lifetime = selectCacheTtlMs(useStore.getState().cacheTtl);
    return at !== null && classifyCacheAge(at, nowMs(), lifetime) === 'stale';
  });
  return { age, ageStale };
}

export function draftTitle({ mode, input }: Pick<SessionDraft, 'mode' | 'input'>): string {
  const target = mode === 'new-project' ? 'will create a new project' : `will open in "${mode.project}"`;
  // Trimmed before the cut, so leading blanks don't use up the 40 characters. Blank input gives ''
  // and the quoted part drops out.
  const words = input.trim().slice(0, 40);
  return `New session — ${words && `"${words}" · `}${target}`;
}
