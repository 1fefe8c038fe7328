/*
 * Runs `writePreferences` on a temporary profile with an existing file, and reads back what the
 * merge and the renamed window place have made of it.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { BLANKS, writePreferences } from './preferences.ts';

test('an old profile loses its password manager and keeps the rest', () => {
  const profile = mkdtempSync(join(tmpdir(), 'brelo-profile-'));
  const path = join(profile, 'Default', 'Preferences');
  mkdirSync(join(profile, 'Default'));
  writeFileSync(
    path,
    JSON.stringify({
      credentials_enable_service: true,
      profile: { zoom: 2 },
      browser: { app_window_placement: { '_text/html,': { top: 20 } } },
    }),
  );
  writePreferences(profile);
  // Other settings that the call adds don't matter to `toMatchObject`. The place keeps its value
  // while 200 blanks enter its name after the underscore.
  expect(JSON.parse(readFileSync(path, 'utf8'))).toMatchObject({
    credentials_enable_service: false,
    profile: { zoom: 2 },
    browser: { app_window_placement: { [`_${BLANKS}text/html,`]: { top: 20 } } },
  });
  rmSync(profile, { recursive: true });
});
