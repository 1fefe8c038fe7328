/*
 * Checks the address filter through tables of inputs. Both openers parse an address and give back
 * its normal form or null, and the navigation check compares two such forms.
 */
import { expect, test } from 'vitest';
import { externalUrlOrNull, openableUrlOrNull, shouldAllowNavigation } from './outgoing-links.ts';

// `mailto:` is the one scheme on which the two results differ. `--version` and `example.com` have
// no scheme, so they don't parse at all.
test.each([
  ['https://Example.com', 'https://example.com/', 'https://example.com/'],
  ['http://10.0.0.1:8080/a b', 'http://10.0.0.1:8080/a%20b', 'http://10.0.0.1:8080/a%20b'],
  ['mailto:team@example.com', null, 'mailto:team@example.com'],
  ['file:///etc/passwd', null, null],
  ['smb://server/share', null, null],
  ['javascript:alert(1)', null, null],
  ['ms-settings:', null, null],
  ['--version', null, null],
  ['example.com', null, null],
  [undefined, null, null],
])('%s opens as a new window: %s, by a click: %s', (address, asWindow, byClick) => {
  expect(externalUrlOrNull(address)).toBe(asWindow);
  expect(openableUrlOrNull(address)).toBe(byClick);
});

// Normal forms are compared, so `LOCALHOST` and `/./` still match. Two empty addresses are equal
// as text, yet refused because neither parses.
test.each([
  ['http://localhost:1/index.html', 'http://localhost:1/index.html', true],
  ['http://localhost:1/index.html', 'http://LOCALHOST:1/./index.html', true],
  ['http://localhost:1/index.html', 'http://localhost:1/other.html', false],
  ['http://localhost:1/index.html', 'not an address', false],
  ['', '', false],
])('from %s to %s: %s', (current, target, allowed) => {
  expect(shouldAllowNavigation(current, target)).toBe(allowed);
});
