/*
 * Checks that a session's choice is put together from two places: a flag in this device's storage
 * for Auto, and the box's record for a named model. A fake box supplies the replies, which change
 * from one read to the next. Mounting the hook starts the first read; the later ones come from
 * explicit refreshes.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';

let choices: typeof import('./session-choice.ts');
// The store and the shared read live in the module, so without a fresh import one test's
// selections would reach the next.
beforeEach(async () => {
  vi.resetModules();
  choices = await import('./session-choice.ts');
});
afterEach(() => {
  localStorage.clear();
  vi.unstubAllGlobals();
});

const model = { providerID: 'p', modelID: 'm' };

test('the flag for Auto wins over the box’s model, and each half follows its own place', async () => {
  let sessions: Record<string, unknown> = {
    s: { ...model, variant: '', usedAt: 1 },
    broken: { providerID: 'p' },
  };
  const modelPrefsSet = vi.fn(async () => undefined);
  installFake({
    modelPrefsGet: async () => ({ sessions }) as never,
    modelPrefsSet,
  });
  const { result, rerender } = renderHook(() => choices.useSessionModelChoice('s'));
  await waitFor(() => expect(result.current).toEqual({ kind: 'model', model }));
  expect(choices.sessionBoxSelection('broken')).toBeNull();

  // The box repeats itself: whoever depends on the choice can rest.
  const held = result.current;
  // The usedAt differs and the empty variant is gone, but neither is part of the selection, so
  // both replies give an equal one.
  sessions = { s: { ...model, usedAt: 2 } };
  await act(() => choices.refreshSessionChoices());
  expect(result.current).toBe(held);

  choices.setSessionChoice('s', { kind: 'auto' });
  // Nothing subscribes to the flag in storage, so the hook has to be drawn again to see it.
  rerender();
  expect(result.current).toEqual({ kind: 'auto' });

  choices.setSessionChoice('s', { kind: 'server-default' });
  sessions = {};
  await act(() => choices.refreshSessionChoices());
  expect(result.current).toEqual({ kind: 'server-default' });
  // Neither choice names a model, so the box is told null both times.
  expect(modelPrefsSet.mock.calls).toEqual([
    [{ sessionId: 's', selection: null }],
    [{ sessionId: 's', selection: null }],
  ]);
});

test('a box that can’t tell leaves what was known', async () => {
  const modelPrefsGet = vi.fn().mockResolvedValueOnce({ sessions: { s: model } });
  modelPrefsGet.mockRejectedValueOnce(new Error('away')).mockResolvedValueOnce(null);
  installFake({ modelPrefsGet });
  const { result } = renderHook(() => choices.useSessionModelChoice('s'));
  await waitFor(() => expect(result.current.kind).toBe('model'));
  await act(() => choices.refreshSessionChoices());
  await act(() => choices.refreshSessionChoices());
  expect(modelPrefsGet).toHaveBeenCalledTimes(3);
  expect(result.current).toEqual({ kind: 'model', model });
});
