/*
 * Runs useAction on changes that succeed, are refused or reject, and follows the failure to where
 * it is told: the hook's own error while it is mounted, the store's toasts once it has gone.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { useStore } from './store/store.ts';
import { useAction } from './use-action.ts';

test.each<[string, () => Promise<unknown>, string | null]>([
  ['done', async () => ({ ok: true }), null],
  ['refused', async () => ({ ok: false, error: 'disk full' }), "Couldn't save: disk full"],
  [
    'unanswered',
    () => Promise.reject(new Error('Failed to fetch')),
    "Couldn't save: no answer from your box. It may have done it all the same.",
  ],
])('of two presses one goes out: %s', async (_, reply, error) => {
  const call = vi.fn(reply);
  const { result } = renderHook(() => useAction("Couldn't save", call));
  // Both presses come before busy can be drawn, so it is the ref in useBusy that turns the second
  // away with false.
  const done = await act(() => Promise.all([result.current.run(), result.current.run()]));
  expect([done, call.mock.calls.length]).toEqual([[error === null, false], 1]);
  expect(result.current).toMatchObject({ busy: false, error });
});

test('a failure whose control has gone is told in a toast', async () => {
  const { result, unmount } = renderHook(() =>
    useAction("Couldn't save", async () => ({ ok: false, error: 'no' })),
  );
  // Not awaited yet: the hook has to be gone before the reply is handled, so that isShown() gives
  // false.
  const done = result.current.run();
  unmount();
  await done;
  expect(useStore.getState().appToasts).toMatchObject([{ tone: 'error', message: "Couldn't save: no" }]);
});
