/*
 * Feeds frames to the media and widget reducers and checks the entries that come out, then the
 * dispatcher, the aspect ratio, the tile count and the filter for media already shown. Entries are
 * mostly matched in part, so fields that a row doesn't name go unchecked.
 */
import { expect, test } from 'vitest';
import type { CanonicalMediaEntry } from '../../shared/transcript.ts';
import {
  applyMediaEvent,
  applyWidgetEvent,
  canonicalMediaToDraw,
  dispatchMedia,
  mediaGrid,
  resolveMediaAspect,
} from './media.ts';

/**
 * Begins at 5, while the rows below pass 9 as the time, so a beganAt of 5 shows that it was
 * carried over.
 */
const begun = applyMediaEvent(
  null,
  { action: 'begin', handle: 'h', kind: 'video', width: 1280, height: 720, aspectRatio: 1.5, title: 'Clip' },
  5,
);

test.each([
  [
    'what was announced a film turns out a picture',
    begun,
    { action: 'show', mime: 'image/png', path: '/a.png', title: '  ' },
    {
      handle: 'h',
      state: 'ready',
      beganAt: 5,
      meta: { kind: 'image', path: '/a.png', width: null, height: null, aspectRatio: 1.5, title: 'Clip' },
    },
  ],
  [
    'a failure without a beginning',
    null,
    { action: 'fail' },
    { handle: null, state: 'failed', beganAt: null, meta: { kind: 'image' } },
  ],
  [
    'a second beginning forgets the first',
    begun,
    { action: 'begin' },
    { handle: null, meta: { title: null } },
  ],
])('%s', (_, previous, frame, entry) => expect(applyMediaEvent(previous, frame, 9)).toMatchObject(entry));

test('an unknown frame leaves an entry as it is', () => {
  expect(applyMediaEvent(begun, { action: 'later' })).toBe(begun);
});

test('a widget that failed can show after all', () => {
  const failed = applyWidgetEvent(null, { action: 'fail' });
  const shown = applyWidgetEvent(failed, { action: 'show', id: 'w', url: 'https://box/w' });
  expect(shown).toMatchObject({ state: 'ready', meta: { id: 'w', url: 'https://box/w', width: null } });
});

// "toString" exists on every plain object by inheritance, so this frame would find a function if
// the lookup didn't ask for own keys.
test('a frame reaches the handler of its action and nothing else', () => {
  const seen: unknown[] = [];
  const handlers = { show: (payload: unknown) => seen.push(payload) };
  for (const frame of [{ action: 'show' }, { action: 'toString' }, { action: 'fail' }, null, 'show']) {
    dispatchMedia(frame, handlers);
  }
  expect(seen).toEqual([{ action: 'show' }]);
});

// A real size wins over the stated ratio: 200 by 100 gives 2 and not 3. A zero side makes the size
// useless, and the ratio counts.
test.each([
  [{ width: 200, height: 100, aspectRatio: 3 }, 2],
  [{ width: 0, height: 100, aspectRatio: 3 }, 3],
  [{ width: 0, height: 100, aspectRatio: null }, 16 / 9],
])('the place for %o', (meta, aspect) => expect(resolveMediaAspect(meta)).toBe(aspect));

test('a set shows four tiles and counts the rest', () => {
  expect([undefined, 1, 2.9, 4, 7].map(mediaGrid)).toEqual([
    { tiles: 1, overflow: 0 },
    { tiles: 1, overflow: 0 },
    { tiles: 2, overflow: 0 },
    { tiles: 4, overflow: 0 },
    { tiles: 4, overflow: 3 },
  ]);
});

test('media that was shown live is not drawn twice', () => {
  const items = [{ handle: 'a' }, { handle: 'b' }, { handle: null }] as CanonicalMediaEntry[];
  // The entry without a handle stays, since nothing can tell that it was shown live.
  expect(canonicalMediaToDraw(items, new Set(['a']))).toEqual([items[1], items[2]]);
});
