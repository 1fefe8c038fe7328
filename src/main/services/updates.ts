/** Drives the desktop's own updater: it looks by itself, and loads and installs only when the page asks. */
import type { DesktopShell, Stop, UpdateEvent } from '../../desktop/api.ts';
import type { DesktopUpdateCheck } from '../../shared/bridge.ts';
import { IPC } from '../../shared/channels.ts';
import type { Notify } from '../context.ts';
import { answerPage } from '../operations.ts';

const FIRST_CHECK_MS = 5_000;
/**
 * Counted from the start and not from the first check, since both timers are set together: the
 * second check comes 6 hours after the start.
 */
const CHECK_PERIOD_MS = 6 * 60 * 60_000;

type UpdateErrorClass = 'feed' | 'integrity' | 'permission' | 'space' | 'transient';

/**
 * None of these patterns has the `g` flag, so `test` keeps no position between calls and the
 * constants can be shared.
 */
const FEED_PATTERNS =
  /zip file not provided|ERR_UPDATER_ZIP_FILE_NOT_FOUND|no files provided|ERR_UPDATER_NO_FILES_PROVIDED|ERR_UPDATER_INVALID_UPDATE_INFO|cannot parse update info/i;
const INTEGRITY_PATTERNS = /sha512|checksum|integrity|signature|not signed/i;
const PERMISSION_PATTERNS = /eacces|eperm|permission denied|read[- ]?only/i;

/**
 * Keyed by the class type, so a new class doesn't compile until it has a text here.
 */
const ERROR_MESSAGES: Record<UpdateErrorClass, string> = {
  feed: "A newer version exists but this release can't update itself automatically. Download the latest version manually.",
  integrity:
    "An update was downloaded but failed its integrity check, so it wasn't installed. Download the latest version manually.",
  permission:
    "An update is ready but couldn't be installed — Brelo UI doesn't have permission to replace itself. Move the app to /Applications and try again.",
  space: "The disk is full, so the update wasn't installed. Make room and try again.",
  transient: "Couldn't check for updates.",
};

/**
 * The order decides where a text matches twice: "ERR_UPDATER_INVALID_UPDATE_INFO: no signature" is
 * a feed error although "signature" is also an integrity word. A text that matches nothing, the
 * empty one included, is transient.
 */
export function classifyUpdateError(text: string): UpdateErrorClass {
  if (FEED_PATTERNS.test(text)) return 'feed';
  if (INTEGRITY_PATTERNS.test(text)) return 'integrity';
  // Compared as a whole and with its case, unlike the patterns: a longer message that contains
  // these words doesn't count.
  if (text === 'The disk is full') return 'space';
  return PERMISSION_PATTERNS.test(text) ? 'permission' : 'transient';
}

const describeUpdateError = (text: string): string => ERROR_MESSAGES[classifyUpdateError(text)];

/**
 * Applies to the updater's events only. A check by hand returns its error text even when the error
 * is transient, because somebody asked for it.
 */
const shouldSurfaceUpdateError = (text: string): boolean => classifyUpdateError(text) !== 'transient';

/**
 * Logs the event or passes it on, or both. 'checking' and 'none' end in the log, and an 'error'
 * goes to the page only when its class is worth showing.
 */
function notifyRenderer(event: UpdateEvent, notify: Notify): void {
  switch (event.type) {
    case 'checking':
      console.log('[auto-update] Checking for updates...');
      break;
    case 'available':
      console.log(`[auto-update] Update available: ${event.info.version}`);
      notify(IPC.autoUpdateAvailable, event.info);
      break;
    case 'none':
      console.log('[auto-update] No updates available.');
      break;
    case 'downloaded':
      console.log(`[auto-update] Update downloaded: ${event.info.version}`);
      notify(IPC.autoUpdateDownloaded, event.info);
      break;
    case 'progress':
      // `|| 0` has to come before the clamp, because Math.max and Math.min hand NaN through. So
      // NaN gives 0, -5 gives 0 and 120 gives 100.
      notify(IPC.autoUpdateProgress, { percent: Math.min(100, Math.max(0, event.percent || 0)) });
      break;
    case 'error':
      console.warn('[auto-update] Update error:', event.message);
      if (shouldSurfaceUpdateError(event.message)) {
        notify(IPC.autoUpdateError, { message: describeUpdateError(event.message), raw: event.message });
      }
      break;
  }
}

/**
 * A failed check doesn't reject but becomes a verdict with `error`. `supported` is false in two
 * cases: the app isn't packaged, or the updater answers with nothing.
 */
async function runUpdateCheck({ packaged, updater }: DesktopShell): Promise<DesktopUpdateCheck> {
  const unsupported = { supported: false, available: false, version: null };
  if (!packaged) return unsupported;
  try {
    const latest = await updater.check();
    return latest
      ? { supported: true, available: latest.newer, version: latest.version || null }
      : unsupported;
  } catch (error) {
    const { message } = error as Error;
    console.warn('[auto-update] Manual check failed:', message);
    return { supported: true, available: false, version: null, error: describeUpdateError(message) };
  }
}

/** Answers the page's three update operations. `notify` tells every open window. */
export function wireUpdater(shell: DesktopShell, notify: Notify): void {
  shell.updater.on(event => notifyRenderer(event, notify));
  answerPage(shell, {
    'autoUpdate:check': () => runUpdateCheck(shell),
    'autoUpdate:download': () => shell.updater.download(),
    'autoUpdate:install': () => shell.updater.quitAndInstall(),
  });
}

/** What it finds arrives through the updater's events, its failure too. */
function checkForUpdates({ packaged, updater }: DesktopShell): void {
  // The empty catch keeps a failed check from becoming an unhandled rejection. `packaged` is read
  // when the timer fires, not when it was set.
  if (packaged) updater.check().catch(() => {});
  else console.log('[auto-update] Skipping check in dev mode.');
}

/**
 * `unref` lets the process end while the timers are still pending. The returned function clears
 * both, so it works before the first check as well as after it.
 */
export function startUpdateChecks(shell: DesktopShell): Stop {
  const first = setTimeout(checkForUpdates, FIRST_CHECK_MS, shell).unref();
  const later = setInterval(checkForUpdates, CHECK_PERIOD_MS, shell).unref();
  return () => {
    clearTimeout(first);
    clearInterval(later);
  };
}
