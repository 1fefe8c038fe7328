/*
 * Checks that unsent writing outlasts its window, by loading the modules anew over the same
 * storage. Changes go in through a writing place or through the store's waiting prompts. They are
 * stored by `storeNow`, by a move, or by the timer alone, and are then read back by a second page
 * or looked up by key. Leaving the box must empty the storage.
 */
import { expect, test, vi } from 'vitest';
import type { PageStorage } from '../foundation/page-storage.ts';
import type { ComposerAttachment } from '../foundation/store/state.ts';

/** A page that starts over what the last one has stored. */
async function startPage(kept?: PageStorage) {
  // Forgets the loaded modules, so that the places and the store begin empty and only `storage`
  // links two pages.
  vi.resetModules();
  const { memoryStorage, replacePageStorage, storedKeys } = await import('../foundation/page-storage.ts');
  const storage = kept ?? memoryStorage();
  // Comes before any place is asked for, because `writingAt` reads the storage when it first makes
  // one.
  replacePageStorage(storage);
  const { storeNow } = await import('../foundation/unsent.ts');
  const { useStore } = await import('../foundation/store/store.ts');
  return { storage, storedKeys, storeNow, store: useStore.getState(), ...(await import('./writing.ts')) };
}

const file = (id: string, more: Partial<ComposerAttachment>): ComposerAttachment => ({
  id,
  filename: id,
  mime: 'text/plain',
  status: 'ready',
  ...more,
});

test('the next window finds what was written, also a first prompt that no chat has sent', async () => {
  const { storage, store, storeNow, writingAt, moveWriting } = await startPage();
  const arrived = file('arrived', { remotePath: '/up/arrived' });
  writingAt('cleared').setState({
    input: 'Half a thought',
    attachments: [file('lost', { status: 'uploading' })],
  });
  writingAt('sent').setState({ input: 'Sent' });
  // Nobody has opened a place for this key. The subscription in `writing.ts` makes one when the
  // prompt appears, and storing joins the prompt, the empty input and the seed into one text.
  store.setAutoSubmitPrompt('new', { text: 'Begin', attachments: [arrived] });
  store.setSeedPrompt('new', 'and then');
  storeNow();
  // The move stores the target and removes the old key by itself. The `storeNow` below is for the
  // emptied `sent`.
  moveWriting('cleared', 'fresh');
  writingAt('sent').setState({ input: '' });
  storeNow();

  const next = await startPage(storage);
  const found = (id: string) => next.writingAt(id).getState();
  expect(found('fresh')).toMatchObject({
    input: 'Half a thought',
    attachments: [{ id: 'lost', status: 'error' }],
  });
  expect(found('new')).toMatchObject({ input: 'Begin\n\nand then', attachments: [arrived] });
  expect([found('cleared'), found('sent')]).toEqual([next.NO_WRITING, next.NO_WRITING]);
});

test('nothing that was written to a box is stored once it is left, also what the typing had put off', async () => {
  const { store, storeNow, storedKeys, writingAt } = await startPage();
  const place = writingAt('s');
  place.setState({ input: 'Half a' });
  storeNow();
  // This change is still waiting to be stored when the pairing is cleared. The one after it comes
  // through a place obtained before that, and must not be stored either.
  place.setState({ input: 'Half a thought' });
  store.clearPairing();
  place.setState({ input: 'Half a thought more' });
  storeNow();
  expect(storedKeys()).toEqual([]);
});

test('what somebody types without a pause is stored on the way: a system that shuts down tells the page nothing', async () => {
  vi.useFakeTimers();
  const { storedKeys, writingAt } = await startPage();
  // Ten changes 100 ms apart, and no `storeNow`: a timer that each letter started afresh could put
  // the storing off for as long as the typing lasts.
  for (let letter = 1; letter <= 10; letter += 1) {
    writingAt('s').setState({ input: 'x'.repeat(letter) });
    await vi.advanceTimersByTimeAsync(100);
  }
  vi.useRealTimers();
  expect(storedKeys()).toEqual(['brelo:unsent:s']);
});
