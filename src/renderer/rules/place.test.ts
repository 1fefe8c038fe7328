/*
 * Tries pin ids that parsePinId must split at the last slash or turn down as null.
 */
import { expect, test } from 'vitest';
import { parsePinId } from './place.ts';

test.each([
  ['a/b/3', { project: 'a/b', window: 3 }],
  ['/3', null],
  ['a/', null],
  ['a/-1', null],
  ['a/1.5', null],
])('the pin %s', (pinId, place) => expect(parsePinId(pinId)).toEqual(place));
