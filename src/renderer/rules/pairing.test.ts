/*
 * Checks which links and which form entries are enough to reach a box. The tables of links share
 * one box id through a placeholder, so a row spells out an id only when the id itself is under
 * test.
 */
import { expect, test } from 'vitest';
import { canConnectSetup, parsePairPayload } from './pairing.ts';

const BOX = '0123456789abcdef0123456789abcdef';
const PAIRED = { boxId: BOX, code: '012345' };

const told = (link: string) => parsePairPayload(link.replace('BOX', `box=${BOX}`));

// The address parser turns "+" into a blank, and all but digits is then stripped, so "012+345"
// reads 012345. "code" wins over "token", and an empty "server" counts as none.
test.each([
  ' brelo://pair?BOX&code=012345 ',
  'BRELO://pair?BOX&code=012345',
  'brelo:pair?BOX&code=012345',
  'brelo:///pair?BOX&code=012345',
  'brelo-dev://pair?BOX&code=012345',
  'brelo-staging://pair?BOX&code=012345',
  'https://anywhere.example/m?BOX&code=012345',
  'http://anywhere.example/m/more?BOX&code=012345',
  'brelo://pair?BOX&token=012345',
  'brelo://pair?BOX&code=012+345&token=999999',
  'brelo://pair?BOX&code=012-345&server=&other=1',
])('%s is a pair link', link => expect(told(link)).toEqual(PAIRED));

// An empty "code" is still present, so "token" isn't consulted in the last row. The host after a
// custom scheme keeps its case, which is why "PAIR" fails.
test.each([
  'pair?BOX&code=012345',
  'other://pair?BOX&code=012345',
  'brelo://PAIR?BOX&code=012345',
  'brelo://open?BOX&code=012345',
  'https://anywhere.example/mx?BOX&code=012345',
  'https://anywhere.example/M?BOX&code=012345',
  'brelo://pair?code=012345',
  `brelo://pair?box=${BOX.toUpperCase()}&code=012345`,
  `brelo://pair?box=${BOX.slice(1)}&code=012345`,
  'brelo://pair?BOX',
  'brelo://pair?BOX&code=01234',
  'brelo://pair?BOX&code=0123456',
  'brelo://pair?BOX&code=&token=012345',
])('%s is none', link => expect(told(link)).toBeNull());

test.each([
  ['http://192.168.1.20:8080/', 'http://192.168.1.20:8080'],
  ['http://100.64.0.1', 'http://100.64.0.1'],
  ['https://localhost//', 'https://localhost'],
  ['http://172.32.0.1', null],
  ['https://box.example', null],
  ['http://[::1]', null],
  ['192.168.1.20', null],
  [' ', null],
])('a link to the server "%s" leads to %s', (server, serverUrl) =>
  expect(told(`brelo://pair?BOX&code=012345&server=${encodeURIComponent(server)}`)).toEqual(
    serverUrl && { ...PAIRED, serverUrl },
  ),
);

// Once an address is typed, the box's id is ignored: "no id" passes beside a good address, and a
// valid id can't rescue a bad one.
test.each([
  ['http://10.0.0.5/', '', '012345', true],
  [' https://box.example ', 'no id', '012345', true],
  [' ', ` ${BOX} `, '012345', true],
  ['', '', '012345', false],
  ['', BOX.slice(1), '012345', false],
  ['', BOX.toUpperCase(), '012345', false],
  ['10.0.0.5', BOX, '012345', false],
  ['https://', BOX, '012345', false],
  ['http://10.0.0.5', BOX, '01234', false],
])('the form with "%s", "%s" and "%s" may connect: %s', (serverUrl, boxId, code, may) => {
  expect(canConnectSetup({ serverUrl, boxId, code, submitting: false })).toBe(may);
  expect(canConnectSetup({ serverUrl, boxId, code, submitting: true })).toBe(false);
});
