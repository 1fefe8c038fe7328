/*
 * Tests saving against a fake box whose answers can get lost. Most cases fail a first create and
 * then save again through makeRoutine, to see whether the routine already on the box is taken over
 * or a new one is made; the id tells which, "held" or "fresh". The last one checks that
 * changeRoutine sends only the changed fields.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import { keepWriting, writtenAt } from '../../foundation/writing.ts';
import { routineIn, summaryIn } from '../answers.ts';
import { draftFromRoutine, draftToInput } from './draft.ts';
import { changeRoutine, forgetMaking, makeRoutine, settleMaking } from './saving.ts';

// The record of an unanswered create lives at module level under its place, so it would leak into
// the next test.
afterEach(() => {
  vi.unstubAllGlobals();
  forgetMaking('here');
});

const INPUT = { name: 'Watch', prompt: 'Look', cron: '0 9 * * *', directory: '/srv/shop' };
const LOST = new TypeError('Failed to fetch');

/** The first create gets no answer, nor does the look for it, and the box holds its like in `directory`. */
function mount(directory: string, lostUpdates = 0) {
  const held = { ...INPUT, id: 'held', directory };
  // Summary reads that are still to fail: one by default, two when an update is to be lost as
  // well.
  let lostReads = 1 + lostUpdates;
  installFake({
    async routinesSummary() {
      if (lostReads-- > 0) throw LOST;
      return summaryIn({ routines: [held] });
    },
    async routinesUpdate(_, patch) {
      // The patch is stored before the throw: only the answer is lost, not the change.
      Object.assign(held, patch);
      if (lostUpdates-- > 0) throw LOST;
      return routineIn(held);
    },
  });
  const make = vi.fn(async () => routineIn({ ...INPUT, id: 'fresh' })).mockRejectedValueOnce(LOST);
  // Made anew for every save, as by a dialog that was closed and opened again.
  return (name: string, prompt = INPUT.prompt) =>
    makeRoutine('here', 'save', make)({ ...INPUT, name, prompt, access: 'read' });
}

// The folder is one of the four fields compared, so a like routine in another folder is no match
// and the create runs again.
test.each([
  ['/srv/shop', 'held'],
  ['/srv/blog', 'fresh'],
])('after a lost create, with its like in %s, the %s routine is saved', async (directory, id) => {
  const save = mount(directory);
  expect(await save('Watch')).toBeNull();
  expect(await save('Watch')).toMatchObject({ id });
});

// The prompt stays the same, which is enough for "Guard" to count as the routine first sent as
// "Watch".
test('a second lost answer, to a save under another name, makes no twin either', async () => {
  const save = mount('/srv/shop', 1);
  for (const name of ['Watch', 'Guard']) expect(await save(name)).toBeNull();
  expect(await save('Guard')).toMatchObject({ id: 'held', name: 'Guard' });
});

// Here both name and prompt differ, so the lost create isn't looked up.
test('another routine that is written after a lost create leaves that one alone', async () => {
  const save = mount('/srv/shop');
  expect(await save('Watch')).toBeNull();
  expect(await save('Mailer', 'Write')).toMatchObject({ id: 'fresh' });
});

test('a save while the first is still unanswered makes no twin', async () => {
  const make = vi.fn(() => new Promise<never>(() => {}));
  installFake({
    routinesSummary: async () => summaryIn({ routines: [{ ...INPUT, id: 'held' }] }),
    routinesUpdate: async id => routineIn({ ...INPUT, id }),
  });
  const save = () => makeRoutine('here', 'save', make)({ ...INPUT, access: 'read' });
  // Not awaited, since it never settles. The second save still finds its record because that is
  // set before the call.
  void save();
  expect(await save()).toMatchObject({ id: 'held' });
  expect(make).toHaveBeenCalledOnce();
});

// The kept prompt has a trailing space and matches only once trimmed. "Guard" has the same prompt
// as the lost input, so getting "fresh" shows that the record is gone.
test('a lost create whose routine shows later is done, and so are its words', async () => {
  const save = mount('/srv/shop');
  keepWriting('here', { name: 'Watch', prompt: 'Look ' });
  expect(await save('Watch')).toBeNull();
  settleMaking('here', [routineIn({ ...INPUT, id: 'held' })]);
  expect(writtenAt('here')).toBeUndefined();
  expect(await save('Guard')).toMatchObject({ id: 'fresh' });
});

test('only what was changed in the editor is sent', async () => {
  const opened = routineIn({
    ...INPUT,
    id: 'held',
    model: { providerID: 'a', modelID: 'b' },
    notify: 'rarely',
  });
  const update = vi.fn(async () => opened);
  installFake({ routinesUpdate: update });
  const save = changeRoutine(opened);
  const input = draftToInput(draftFromRoutine(opened));
  // Nothing differs here, so no call is made; the single call expected below comes from the second
  // save.
  await save(input);
  await save({ ...input, cron: '0 8 * * *', model: null });
  expect(update.mock.calls).toEqual([['held', { cron: '0 8 * * *', model: null }]]);
});
