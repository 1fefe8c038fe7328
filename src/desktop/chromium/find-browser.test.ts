/*
 * Checks which browser is picked when several are installed, and whether the pick counts as a
 * snap. Each row builds a temporary folder of fake programs, which becomes the whole PATH handed
 * to findBrowser, so the browsers of the machine itself play no part. The pick then goes through
 * snapOf.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser, snapOf } from './find-browser.mjs';

/** A name with "→" is a link to the program of all snaps, one with "#" a script that hands over to one. */
test.each([
  ['google-chrome', 'google-chrome', undefined],
  ['chromium→ google-chrome', 'google-chrome', undefined],
  ['chromium-browser# microsoft-edge', 'microsoft-edge', undefined],
  ['chromium→', 'chromium', 'chromium'],
  ['chromium-browser#', 'chromium-browser', 'chromium'],
  ['', undefined, undefined],
])('of "%s" the browser is %s', (installed, wanted, snap) => {
  const folder = mkdtempSync(join(tmpdir(), 'brelo-browsers-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'usr'));
  // The name matters, not the content: snapOf resolves a link and compares the last part of its
  // target with "snap".
  writeFileSync(join(folder, 'usr/snap'), 'snap');
  for (const word of installed.split(' ').filter(Boolean)) {
    const path = join(folder, word.replace(/[→#]/, ''));
    if (word.endsWith('→')) symlinkSync(join(folder, 'usr/snap'), path);
    else writeFileSync(path, word.endsWith('#') ? '#!/bin/sh\nexec /snap/bin/chromium "$@"' : '#!/bin/sh');
    chmodSync(path, 0o755);
  }
  // For "chromium→ google-chrome" both are found, chromium first, but it leads to the snap, so
  // google-chrome wins.
  const found = findBrowser({ env: { PATH: folder }, platform: 'linux' });
  expect(found && basename(found)).toBe(wanted);
  expect(found && snapOf(found)).toBe(snap);
});
