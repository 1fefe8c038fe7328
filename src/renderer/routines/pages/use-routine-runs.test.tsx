/*
 * Runs `useRoutineRuns` against a fake box that gives two runs a page, newest first, and follows
 * what the list shows through "Show older" and a reload.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { RoutineQuery } from '../../../shared/routines.ts';
import { detailIn } from '../answers.ts';
import { useRoutineRuns } from './use-routine-runs.ts';

test('older runs stay in the list, and as new as the rest, however often it is read', async () => {
  const runs = [5, 4, 3, 2, 1].map(seq => ({ id: `run${seq}`, seq, readAt: null as number | null }));
  installFake({
    async routinesGet(id, { beforeSeq = 99 }: RoutineQuery = {}) {
      const left = runs.filter(({ seq }) => seq < beforeSeq);
      return detailIn({ routine: { id }, runs: left.slice(0, 2), hasMore: left.length > 2 });
    },
  });
  const { result } = renderHook(() => useRoutineRuns('r1', { version: 0 }));
  const shown = () => result.current.runs?.map(({ seq, readAt }) => `${seq}${readAt ? ' read' : ''}`).join();
  await act(async () => {});
  expect(shown()).toBe('5,4');
  await act(async () => result.current.showOlder());
  expect([shown(), result.current.hasMore]).toEqual(['5,4,3,2', true]);

  // Run 3 lies on the older page, so its new state shows only if that is read again. With run 6 on
  // top the pages are 6,5 then 4,3 then 2,1: reading goes on until run 2, the lowest shown before,
  // is reached.
  runs[2]!.readAt = 1;
  runs.unshift({ id: 'run6', seq: 6, readAt: null });
  await act(() => result.current.reload());
  expect([shown(), result.current.hasMore]).toEqual(['6,5,4,3 read,2,1', false]);
});
