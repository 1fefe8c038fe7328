/** What the browser must not do in our window, written into its profile before every start. */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isObj, recordOf } from '../../shared/records.ts';

/** Otherwise it offers to keep the keys that the user types into our settings, and to translate us. */
const PREFERENCES = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  profile: { password_manager_leak_detection: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // A widget would reach servers by asking for connections that it may need.
  net: { network_prediction_options: 2 },
  // Its menu would offer a link to a page that nobody else can open.
  scroll_to_text_fragment_enabled: false,
  // Without a toolbar to hang from, its list of downloads would lie over the window's corner.
  download_bubble: { partial_view_enabled: false },
};

function merged(theirs: unknown, ours: Record<string, unknown>): Record<string, unknown> {
  const all = { ...recordOf(theirs) };
  for (const [name, value] of Object.entries(ours))
    all[name] = isObj(value) ? merged(all[name], value) : value;
  return all;
}

/** Stand at the beginning of a blank page's address, by which the browser keeps a window's place. */
export const BLANKS = ' '.repeat(200);

/** Earlier versions had no blanks there. */
function movePlaces(preferences: Record<string, unknown>): void {
  const places = recordOf(recordOf(preferences.browser).app_window_placement);
  for (const [name, place] of Object.entries(places)) {
    if (!name.startsWith('_text/html')) continue;
    places[name.replace('_', `_${BLANKS}`)] ??= place;
    delete places[name];
  }
}

/** The rest of the file stays: the browser keeps the window's place and its zoom there. */
export function writePreferences(profile: string): void {
  const folder = join(profile, 'Default');
  const path = join(folder, 'Preferences');
  let kept: unknown;
  try {
    kept = JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    // A new profile, or a file that the browser couldn't read either.
  }
  const wanted = merged(structuredClone(kept), PREFERENCES);
  movePlaces(wanted);
  const text = JSON.stringify(wanted);
  if (text === JSON.stringify(kept)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(`${path}.new`, text);
  renameSync(`${path}.new`, path);
}
