import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import { routineIn, summaryIn } from '../answers.ts';
import { useSaving } from './saving.ts';

afterEach(() => vi.unstubAllGlobals());

const INPUT = { name: 'Watch', prompt: 'Look', cron: '0 9 * * *', directory: '/srv/shop' };
const LOST = new TypeError('Failed to fetch');

/** The first create gets no answer, and the box holds its like in `directory`. */
function mount(directory: string, lostUpdates = 0) {
  const held = { ...INPUT, id: 'held', directory };
  installFake({
    routinesSummary: async () => summaryIn({ routines: [held] }),
    async routinesUpdate(_, patch) {
      Object.assign(held, patch);
      if (lostUpdates-- > 0) throw LOST;
      return routineIn(held);
    },
  });
  const send = vi.fn(async () => routineIn({ ...INPUT, id: 'fresh' })).mockRejectedValueOnce(LOST);
  const onSaved = vi.fn();
  const { result } = renderHook(() =>
    useSaving({ open: true, isNew: true, what: 'save', send, savedText: String, onSaved, onTestRun() {} }),
  );
  const save = (name: string) => act(() => result.current.save.run({ ...INPUT, name, access: 'read' }));
  return { save, onSaved };
}

test.each([
  ['/srv/shop', 'held'],
  ['/srv/blog', 'fresh'],
])('after a lost create, with its like in %s, the %s routine is saved', async (directory, id) => {
  const { save, onSaved } = mount(directory);
  await save('Watch');
  await save('Watch');
  expect(onSaved.mock.calls).toMatchObject([[{ id }]]);
});

test('a second lost answer, to a save under another name, makes no twin either', async () => {
  const { save, onSaved } = mount('/srv/shop', 1);
  for (const name of ['Watch', 'Guard', 'Guard']) await save(name);
  expect(onSaved.mock.calls).toMatchObject([[{ id: 'held', name: 'Guard' }]]);
});
