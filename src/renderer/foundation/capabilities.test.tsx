/*
 * Replaces the `api` global with a mock on fake timers, then watches when the box is asked, from
 * mounted views and through direct refreshes. The store, the retry timer and the attempt count
 * live at module level and outlast a test, so `beforeEach` sets them back.
 */
import { act, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { boxVersion } from '../../../test/support/fake-api.ts';
import type { BoxVersion } from '../../shared/box-services.ts';
import { refreshBoxCapabilities, resetBoxCapabilities, useBoxCapability } from './capabilities.ts';
import type { ConnectionState } from './store/state.ts';
import { useStore } from './store/store.ts';

const apiVersion = vi.fn<() => Promise<BoxVersion>>();

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('api', { apiVersion });
  apiVersion.mockReset();
  useStore.setState(useStore.getInitialState(), true);
  resetBoxCapabilities();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function Answer() {
  return String(useBoxCapability('chat-cards-1'));
}

test('ten views ask once, know nothing until the box has told, and keep the answer through a failure', async () => {
  apiVersion.mockResolvedValueOnce(boxVersion('chat-cards-1'));
  const view = render(Array.from({ length: 10 }, (_, index) => <Answer key={index} />));
  expect(view.container.textContent).toBe('null'.repeat(10));
  await act(() => vi.advanceTimersByTimeAsync(0));
  expect(apiVersion).toHaveBeenCalledTimes(1);
  expect(view.container.textContent).toBe('true'.repeat(10));

  // The refresh uses up the rejection, and the retry 1000 ms later gets the second reply. The
  // failure keeps `loadedOnce` and `ids`, so the views go on showing true until that reply lists
  // another id.
  apiVersion.mockRejectedValueOnce(new Error('away')).mockResolvedValueOnce(boxVersion('chat-cards-2'));
  await act(refreshBoxCapabilities);
  expect(view.container.textContent).toBe('true'.repeat(10));
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(view.container.textContent).toBe('false'.repeat(10));
  act(resetBoxCapabilities);
  expect(view.container.textContent).toBe('null'.repeat(10));
  view.unmount();
});

// The waits are gaps between asks. The last delay repeats once the list is used up, and 1 + 2 + 5
// + 10 + 10 seconds fill the 28 seconds below exactly.
test.each([
  { error: new Error('away'), state: 'idle', waits: [1000, 2000, 5000, 10_000, 10_000] },
  { error: new Error('away'), state: 'reconnecting', waits: [] },
  { error: Object.assign(new Error('no'), { status: 401 }), state: 'idle', waits: [] },
])('after "$error.message" while $state it asks again after $waits ms', async ({ error, state, waits }) => {
  apiVersion.mockRejectedValue(error);
  await refreshBoxCapabilities();
  // Set after the first failure, because reachability is looked up when the timer fires. While
  // reconnecting, that one timer asks nothing and starts no successor.
  useStore.setState({ connectionState: { state } as ConnectionState });
  const start = Date.now();
  const times: number[] = [];
  apiVersion.mockImplementation(async () => {
    times.push(Date.now() - start);
    throw error;
  });
  await vi.advanceTimersByTimeAsync(28_000);
  expect(times.map((time, index) => time - (times[index - 1] ?? 0))).toEqual(waits);
});
