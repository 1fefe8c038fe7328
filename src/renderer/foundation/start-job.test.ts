/*
 * Runs startJob against a stubbed api to see which troubles with the list of jobs keep a job from
 * starting. A list that fails or stays silent doesn't, while a box that was left does.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { InstalledApi } from '../../shared/api.ts';
import { BoxLeftError, doubtText } from '../rules/failures.ts';
import { startJob } from './start-job.ts';

const WISH = { prompt: 'Sort the imports', sessionID: 's', directory: '/app' };
const delegateStart = vi.fn<NonNullable<InstalledApi['delegateStart']>>();
const listing = (delegateList: InstalledApi['delegateList']) =>
  vi.stubGlobal('api', { delegateList, delegateStart } satisfies InstalledApi);

// The mock's methods return the mock, and Vitest would run a returned function as cleanup; void
// prevents that.
beforeEach(() => void delegateStart.mockReset().mockResolvedValue({ ok: true }));

test.each([
  ['fails', () => Promise.reject(new Error('locked'))],
  ['never comes', () => new Promise<never>(() => {})],
])(
  'a job starts also when the list of the others %s, and only a lost answer is in doubt',
  async (_, list) => {
    vi.useFakeTimers();
    listing(list);
    const endings = Promise.allSettled([startJob(WISH), startJob(WISH)]);
    // Set in time, since both calls still wait for the list: the first start loses its answer, the
    // second gets through.
    delegateStart.mockRejectedValueOnce(new TypeError('Failed to fetch'));
    // Reaches the 2000 ms after which startJob gives up on a silent list.
    await vi.advanceTimersByTimeAsync(2000);
    vi.useRealTimers();
    expect(await endings).toEqual([
      { status: 'rejected', reason: new Error(doubtText()) },
      { status: 'fulfilled', value: undefined },
    ]);
    expect(delegateStart).toHaveBeenCalledTimes(2);
  },
);

test('what was asked of a box that is left meanwhile doesn’t start on the next one', async () => {
  listing(() => Promise.reject(new BoxLeftError()));
  await expect(startJob(WISH)).rejects.toThrow(BoxLeftError);
  expect(delegateStart).not.toHaveBeenCalled();
});
