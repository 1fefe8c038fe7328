/*
 * Checks how frames add up to a call's state, and the sample encoding in both directions. Each
 * table row replays its frames in order from a new call and compares only the fields it names.
 */
import { expect, test } from 'vitest';
import { changeBy, NEW_CALL } from './call-state.ts';
import { decodePcm, encodePcm } from './pcm.ts';

const state = (state: string) => ({ type: 'state', state });
const config = (alwaysListening: boolean) => ({ type: 'config', cto: { alwaysListening } });
const said = (role: string, delta: string) => ({ type: 'transcript', role, delta });

// The 'constructor' row guards the state lookup: on a plain object that name would find an
// inherited member.
test.each<[Record<string, unknown>[], object]>([
  [[config(false), config(true)], { listening: false }],
  [[config(true), config(false)], { listening: true }],
  [[state('reconnecting'), state('live')], { status: 'listening', error: null }],
  [[state('reconnecting'), state('dropped')], { status: 'dropped', error: 'Call dropped.' }],
  [[state('constructor')], { status: 'disconnected' }],
  [[{ type: 'dropped', reason: 'No credit' }], { status: 'dropped', error: 'No credit' }],
  [[{ type: 'cost', usd: 'much' }], { spend: 0 }],
  [
    [said('cto', 'a'), said('other', 'b'), said('user', 'c')],
    {
      transcript: [
        { role: 'cto', text: 'ab' },
        { role: 'user', text: 'c' },
      ],
    },
  ],
])('%j leads to %j', (frames, shown) => {
  // A copy, because Object.assign would otherwise write into the shared NEW_CALL. A null change is
  // ignored by it.
  const end = { ...NEW_CALL };
  for (const frame of frames) Object.assign(end, changeBy(frame, end));
  expect(end).toMatchObject(shown);
});

test('sound is clipped, travels little-endian, and loses a trailing odd byte', () => {
  expect(encodePcm(Float32Array.of(1, -2))).toBe(btoa('\xff\x7f\x00\x80'));
  // Bytes 00 40 make 0x4000, which is 16384 / 32768 = 0.5.
  expect([...decodePcm(btoa('\x00\x40\x01'))]).toEqual([0.5]);
});
