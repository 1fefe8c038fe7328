/*
 * Holds the words for the connection's state in place: the rounding of waits, the banner's text
 * and the one-line description. It also checks which errors count as a passing network failure
 * when they end an update call. One table of states feeds both the banner and `describe`, so a new
 * state needs both wordings in its row.
 */
import { render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { ConnectionState } from '../foundation/store/state.ts';
import { isTransientUpdateNetworkError } from '../rules/failures.ts';
import { describe, formatBackoff, ReconnectingBanner } from './connection.tsx';

afterEach(() => vi.useRealTimers());

test.each([
  [437, '437ms'],
  [5000, '5.0s'],
  [9960, '10.0s'],
  [15_000, '15s'],
  [150_000, '3m'],
])('a wait of %d ms reads %s', (ms, text) => {
  // 9960 is still under ten seconds and keeps one decimal, so 9.96 becomes 10.0s; 150,000 is 2.5
  // minutes and rounds up to 3m.
  expect(formatBackoff(ms)).toBe(text);
});

const SINCE = Date.UTC(2026, 0, 2, 3, 4, 5, 6);

test.each<[ConnectionState, string, string]>([
  [{ state: 'connected' }, '', 'connected'],
  [{ state: 'connecting', attempt: 1 }, 'Connecting… (attempt 1)', 'connecting (attempt 1)'],
  [
    { state: 'stalled', since: SINCE },
    'Connection dropped, retrying… · 4.2s ago',
    'stalled since 2026-01-02T03:04:05.006Z',
  ],
  [
    { state: 'reconnecting', attempt: 2, backoffMs: 5000 },
    'Reconnecting… attempt 2 · next try in 5.0s',
    'reconnecting (attempt 2, backoff 5000ms)',
  ],
  [
    { state: 'closed', reason: 'reconnect window exceeded' },
    'Connection lost — stopped retrying. Click Retry now to try again.',
    'closed (reconnect window exceeded)',
  ],
  [
    { state: 'closed', reason: 'no server configured' },
    'Disconnected (no server configured)',
    'closed (no server configured)',
  ],
])('%o', (state, bar, line) => {
  // Set before rendering, since the age is worked out then: 4200 ms after `SINCE` reads 4.2s ago.
  vi.useFakeTimers({ now: SINCE + 4200 });
  render(<ReconnectingBanner state={state} onRetryNow={() => {}} />);
  // The words come right after the bar's sign; while connected there is no bar at all, and the
  // fallback applies.
  expect(screen.queryByRole('status')?.firstChild?.nextSibling?.textContent ?? '').toBe(bar);
  expect(describe(state)).toBe(line);
});

test.each([
  [new Error('HTTP 503'), true],
  [new Error('self-update: HTTP 503'), false],
  [new Error('HTTP 500'), false],
  [new Error('HTTP 5030'), false],
  [new TypeError('Failed to fetch'), true],
  [new DOMException('signal is aborted without reason', 'AbortError'), true],
  ['', false],
  [null, false],
])('the box may simply be restarting when its update’s call ends with %s: %s', (error, expected) => {
  // The status has to match as a whole: with a prefix, or with a further digit as in 5030, the
  // error no longer counts as a 503.
  expect(isTransientUpdateNetworkError(error)).toBe(expected);
});
