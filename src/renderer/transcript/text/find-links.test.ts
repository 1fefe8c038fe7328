/*
 * Checks which web addresses are found in prose and in inline code, and that the search stays
 * quick on long input.
 */
import { expect, test } from 'vitest';
import { processorMs } from '../../../../test/support/processor-time.ts';
import { findLinks } from './find-links.ts';

// "io" needs a path behind it, so "github.io/guide" is a link and "socket.io" isn't.
test.each([
  ['see https://a.dev/x?y=1.', 'https://a.dev/x?y=1'],
  ['**https://a.dev** and `www.a.zw`', 'https://a.dev https://www.a.zw'],
  ['URL=https://a.dev|https://b.dev|', 'https://a.dev https://b.dev'],
  ['look at lumerant.com now', 'https://lumerant.com'],
  ['github.io/guide, but not socket.io nor user.id', 'https://github.io/guide'],
  ['http://<host>/ http://a.dev:<port> https://a.dev/x<id>', ''],
  ['me@a.com mailto:me@a.com ftp://a.com //a.com', ''],
  ['lib/a.com x.a.com.ts $a.com ~a.com a.com:80/x', ''],
  ['version 1.5.2 of main.rs, row.migratedAt, README.md', ''],
])('%s', (text, hrefs) => {
  const links = findLinks(text);
  expect(links.map(({ href }) => href).join(' ')).toBe(hrefs);
  // Wrappers are blanked one character for one space before the search, so the offsets must still
  // fit the original text.
  for (const link of links) expect(text.slice(link.start, link.end)).toBe(link.text);
});

// In code, an address without a scheme counts only when it is all there is.
test.each([
  [' a.com ', 'a.com'],
  ['curl a.com', ''],
  ['curl https://a.com', 'https://a.com'],
])('code %s', (text, found) => {
  expect(
    findLinks(text, 'whole')
      .map(link => link.text)
      .join(),
  ).toBe(found);
});

test('long runs of what may begin a link stay quick', () => {
  const runs = ['a.', 'a.a', 'www.', 'http://', 'https://a.dev/(', '`', '//a', 'a@b.', 'a.com/'];
  const start = processorMs();
  // Each run is cut to about 50,000 characters, whatever its length: "a.a" is repeated 16,666
  // times.
  for (const run of runs) findLinks(run.repeat(50_000 / run.length));
  expect(processorMs() - start).toBeLessThan(1000);
});
