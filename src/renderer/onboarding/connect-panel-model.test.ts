/*
 * Checks which state the connect card settles on for given pairing flags. Each row overrides a few
 * fields of a base input, derives the model and flattens it into one line, so that status,
 * figures, details, log and buttons are compared together. Rows that set several flags at once pin
 * down which state outranks which. The hint's wording isn't printed, just the fact that there is
 * one.
 */
import { expect, test } from 'vitest';
import {
  actionLabel,
  type ConnectPanelModel,
  deriveConnectPanel,
  type ManualPairing,
  type SshPairing,
} from './connect-panel-model.ts';

/** "error Couldn't… (2 of 6, 33%) [failures] {log: open, copy} retry, -install", and a "^" for a folded target. */
function print({
  status,
  details,
  log,
  actions,
  disabledActions,
  targetCollapsed,
}: ConnectPanelModel): string {
  // `!= null` covers both a missing status and a null progress, while a progress of 0 would still
  // print as 0%. Two stages of six print as 33%.
  const figures = [status?.meta, status?.progress != null && `${Math.round(100 * status.progress)}%`];
  return [
    targetCollapsed && '^',
    status && `${status.tone} ${status.text}`,
    figures.some(Boolean) && `(${figures.filter(Boolean).join(', ')})`,
    details.kind !== 'none' && `[${details.kind}]`,
    log && `{log: ${log.defaultOpen ? 'open' : 'closed'}${log.showCopyDiagnostics ? ', copy' : ''}}`,
    actions.map(action => (disabledActions?.includes(action) ? `-${action}` : action)).join(', '),
  ]
    .filter(Boolean)
    .join(' ');
}

/**
 * With no override this is the empty form: nothing typed, nothing sent.
 */
const MANUAL: ManualPairing = {
  mode: 'manual',
  paired: false,
  claimError: null,
  submitting: false,
  prefillPresent: false,
  canConnect: false,
};

// Where two flags are set, the row tests precedence: a claim error hides `submitting`, and
// `paired` hides a claim error.
test.each<[Partial<ManualPairing>, string]>([
  [{}, 'idle Enter the 6-digit code from the server [hint] -connect'],
  [{ canConnect: true }, 'idle Enter the 6-digit code from the server [hint] connect'],
  [{ prefillPresent: true }, 'connect, discard'],
  [{ prefillPresent: true, submitting: true }, '^ running Pairing with this app cancel'],
  [{ submitting: true, claimError: 'No.' }, 'error No. retry'],
  [{ claimError: 'No.', paired: true }, '^ ok Your server is ready next'],
])('by hand, %j shows %s', (flags, shown) =>
  expect(print(deriveConnectPanel({ ...MANUAL, ...flags }))).toBe(shown),
);

/**
 * Download is the second of six stages, hence "2 of 6" and 33% in the rows below; 65.9 seconds
 * print as 1:05, rounded down.
 */
const SSH: SshPairing = {
  mode: 'ssh',
  hostsLoaded: true,
  targetError: null,
  running: false,
  stage: 'download',
  elapsedSeconds: 65.9,
  logLineCount: 3,
  done: null,
  installError: null,
  preflightFailure: null,
  awaitingPrompt: false,
  claimRunning: false,
  claimError: null,
  cancelled: false,
  paired: false,
};
/**
 * A process ended by a signal has no exit code, so the row that replaces `code` with null expects
 * no "exit" part.
 */
const failed = { ok: false, code: 1, signal: null };

// The last rows combine outcomes: cancelling outranks a claim error, a preflight failure outranks
// cancelling, and `paired` outranks cancelling. A log appears only with at least one line, as the
// row with a count of 0 shows.
test.each<[Partial<SshPairing>, string]>([
  [{ hostsLoaded: false }, '-install'],
  [{ targetError: 'Select a host.' }, '-install'],
  [{}, 'install'],
  [{ running: true }, '^ running Download release (2 of 6 · 1:05, 33%) {log: open} cancel'],
  [{ running: true, logLineCount: 0 }, '^ running Download release (2 of 6 · 1:05, 33%) cancel'],
  [{ running: true, awaitingPrompt: true }, '^ attention Waiting for you (2 of 6 · 1:05, 33%) cancel'],
  [
    { claimRunning: true, stage: 'done' },
    '^ running Pairing with this app (6 of 6 · 1:05, 100%) {log: open} cancel',
  ],
  [
    { done: failed },
    'error Install failed at “Download release” (2 of 6 · exit 1, 33%) {log: open, copy} retry, pairManually',
  ],
  [
    { done: { ...failed, code: null, signal: 'SIGTERM' } },
    'error Install failed at “Download release” (2 of 6, 33%) {log: open, copy} retry, pairManually',
  ],
  [
    { claimError: 'No.', done: failed, stage: 'done' },
    "error Installed, but pairing didn't complete (5 of 6, 100%) [hint] pairManually, retry",
  ],
  [
    { cancelled: true, claimError: 'No.' },
    'neutral Cancelled (stopped at 2 of 6, 33%) {log: closed} install',
  ],
  [
    { preflightFailure: { failures: [] }, cancelled: true, stage: 'preflight' },
    "error Couldn't reach the server (1 of 6, 17%) [failures] retry, editTarget",
  ],
  [{ paired: true, cancelled: true }, '^ ok Your server is ready (6 of 6 · 1:05, 100%) {log: closed} next'],
])('over SSH, %j shows %s', (flags, shown) =>
  expect(print(deriveConnectPanel({ ...SSH, ...flags }))).toBe(shown),
);

// Place 0 is the primary button, which gets the longer wording.
test('pairing by hand is named after its place', () =>
  expect([0, 1].map(place => actionLabel('pairManually', place))).toEqual([
    'Enter code manually',
    'Pair manually',
  ]));
