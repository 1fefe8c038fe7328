/*
 * Pins how codes are read out of instructions, how ids are made from provider names, and when a
 * poll counts as expired.
 */
import { expect, test } from 'vitest';
import { deviceCodeFallback, isPollExpired, parseDeviceCode, slugifyProviderId } from './sign-in.ts';

test.each([
  ['Enter CODE: AbCd-12x4 there', 'AbCd-12x4'],
  ['Your code  ab-cd-ef', 'ab-cd'],
  ['barcode: ab-cd', null],
  ['code: 123456', null],
  [undefined, null],
])('in "%s" stands the code %s', (text, code) => {
  expect(parseDeviceCode(text)).toBe(code);
  // The fallback has to show exactly when there is text but no code in it, so `undefined` gives
  // null from both functions.
  expect(deviceCodeFallback(text) !== null).toBe(Boolean(text) && code === null);
});

test.each([
  [' My own — Server (2) ', 'my-own-server-2'],
  ['—', ''],
  [7, ''],
])('%j gets the id "%s"', (name, id) => expect(slugifyProviderId(name)).toBe(id));

test('a poll ends at its limit, and never when its start is unknown', () => {
  expect([isPollExpired(0, 9, 10), isPollExpired(0, 10, 10), isPollExpired(null, 10, 10)]).toEqual([
    false,
    true,
    false,
  ]);
});
