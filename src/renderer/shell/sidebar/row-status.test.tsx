/*
 * Pins down the wording and thresholds of the row state helpers. Tables of partial statuses are
 * laid over an idle one and passed to the dot functions, while the age cases run the hook against
 * a clock value held in the store. Draft titles are checked as plain strings.
 */
import { renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { useStore } from '../../foundation/store/store.ts';
import type { WindowStatus } from '../../rules/rail.ts';
import { dotFor, dotWhenHalted, draftTitle, useAge } from './row-status.ts';

const idle: WindowStatus = { running: false, subagents: 0, attention: false };
/**
 * Called without a kind, it leaves `attentionKind` undefined, which is the finished case: "ok" and
 * not "att".
 */
const asks = (attentionKind?: string) => ({ attention: true, attentionKind });

test.each<[Partial<WindowStatus> | null, string, string]>([
  [null, 'default', 'Idle'],
  [{}, 'default', 'Idle'],
  [{ running: true, progressLabel: ' ' }, 'run', 'Running'],
  [{ running: true, progressLabel: 'tests', subagents: 2 }, 'run', 'Running · tests · 2 subagents'],
  [{ running: true, subagents: 1 }, 'run', 'Running · 1 subagent'],
  [{ running: true, ...asks('question') }, 'att', 'Waiting on a question — click to answer'],
  [{ running: true, ...asks('idle') }, 'run', 'Running'],
  [{ running: true, ...asks('of a newer box') }, 'run', 'Running'],
  [asks(), 'ok', 'Done — click to view'],
])('%o is drawn as "%s": %s', (status, variant, title) => {
  // `status &&` lets null through untouched, so the first case reaches `dotFor` without any
  // status.
  expect(dotFor(status && { ...idle, ...status })).toEqual({ variant, title });
});

test('a limit shows unless the user is needed', () => {
  const variants = [asks('permission'), {}].map(
    status => dotWhenHalted(dotFor({ ...idle, ...status }), true).variant,
  );
  expect(variants).toEqual(['att', 'halted']);
});

const SECOND = 1000;
const MINUTE = 60 * SECOND;

// Both lifetimes turn stale at nine tenths: 4m30s of 5m, and 54m of 1h. Brackets mark a stale age.
test.each<[number, '5m' | '1h', string]>([
  [-MINUTE, '5m', 'now'],
  [59 * SECOND, '5m', 'now'],
  [4 * MINUTE + 29 * SECOND, '5m', '4m'],
  [4 * MINUTE + 30 * SECOND, '5m', '(4m)'],
  [53 * MINUTE, '1h', '53m'],
  [54 * MINUTE, '1h', '(54m)'],
  [24 * 60 * MINUTE, '1h', '(1d)'],
])('%i ms after its last word, with a cache of %s, a session shows %s', (elapsed, cacheTtl, shown) => {
  // The clock and `lastMessageAt` start from the same 10 ** 9, so the difference is exactly
  // `elapsed`.
  useStore.setState({ videoRenderNow: 10 ** 9, cacheTtl });
  const ageOf = (status: Partial<WindowStatus>) =>
    renderHook(() => useAge({ ...idle, lastMessageAt: 10 ** 9 - elapsed, ...status })).result.current;
  const { age, ageStale } = ageOf({});
  expect(ageStale ? `(${age})` : age).toBe(shown);
  expect(ageOf({ running: true })).toEqual({ age: null, ageStale: false });
});

test.each([
  ['', 'New session — will open in "app"'],
  ['  fix it ', 'New session — "fix it" · will open in "app"'],
  ['x'.repeat(50), `New session — "${'x'.repeat(40)}" · will open in "app"`],
])('a draft that holds "%s"', (input, title) => {
  expect(draftTitle({ mode: { project: 'app' }, input })).toBe(title);
});
