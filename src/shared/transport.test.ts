/*
 * Checks how a box is reached and paired: which server addresses count as private, when a stored
 * pairing is complete enough to start from, and how a claim's answer and a typed code are read.
 */
import { expect, test } from 'vitest';
import { classifyClaimResult, normalizeCode } from './claim.ts';
import { desktopHttpClientSeed, isPrivateServerUrl, resolveTransportMode } from './transport.ts';

const TOKEN = '0123456789abcdef0123456789abcdef';

test.each([
  ['http://localhost:8080', true],
  ['https://10.1.2.3', true],
  ['http://172.31.0.1', true],
  ['http://172.32.0.1', false],
  ['http://100.64.0.1', true],
  ['http://100.128.0.1', false],
  ['http://box.tail1234.ts.net', true],
  ['http://notreallyts.net', false],
  ['http://[::1]/', false],
  ['ftp://10.0.0.1', false],
  ['10.0.0.1', false],
  ['', false],
])('%s is private: %s', (url, expected) => {
  expect(isPrivateServerUrl(url)).toBe(expected);
});

test('a pairing seeds the client only when both address and token are sound', () => {
  expect(desktopHttpClientSeed({ serverUrl: ' https://box.example/// ', boxToken: TOKEN })).toEqual({
    brelo_server: 'https://box.example',
    brelo_token: TOKEN,
  });
  expect(desktopHttpClientSeed({ serverUrl: '  ', boxToken: TOKEN })).toBeNull();
  expect(desktopHttpClientSeed({ serverUrl: 'https://b', boxToken: TOKEN.toUpperCase() })).toBeNull();
  // The mode depends on the token alone, so no address is needed here.
  expect(resolveTransportMode({ boxToken: TOKEN })).toBe('http');
  expect(resolveTransportMode(null)).toBe('onboarding');
});

// A 200 counts only with both token and id in its body.
test.each([
  [200, { box_token: TOKEN, box_id: TOKEN }, 'ok'],
  [200, { box_token: TOKEN }, 'invalid_response'],
  [200, null, 'invalid_response'],
  [400, null, 'wrong_code'],
  [403, null, 'wrong_code'],
  [401, null, 'server_error'],
  [429, null, 'rate_limited'],
  [502, null, 'server_error'],
])('a claim answered %i with %j is %s', (status, body, expected) => {
  const outcome = classifyClaimResult(status, body);
  expect(outcome.ok ? 'ok' : outcome.kind).toBe(expected);
});

test('a pasted code keeps its first six digits', () => {
  // Separators go first, which leaves 1234567; then the seventh digit is cut.
  expect(normalizeCode(' 12-34 567')).toBe('123456');
  expect(normalizeCode(undefined)).toBe('');
});
