/*
 * Checks that a refused clipboard write ends in an error toast.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { useStore } from '../../foundation/store/store.ts';
import { copyRef } from './telling.ts';

test('a ref that the clipboard refuses is not called copied', async () => {
  vi.stubGlobal('navigator', { clipboard: { writeText: () => Promise.reject(new Error('denied')) } });
  onTestFinished(() => void vi.unstubAllGlobals());
  await copyRef('infra#482');
  // Matching an array also checks its length, so a second toast, such as a success, would fail
  // here.
  expect(useStore.getState().appToasts).toMatchObject([
    { tone: 'error', message: "Couldn't copy the evidence ref: denied" },
  ]);
});
