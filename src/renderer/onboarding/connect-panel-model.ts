/** What the connect card says and offers, for either way of pairing. The first state that holds wins. */
import type { InstallStage, PreflightFailure } from '../../shared/installer.ts';
import { formatElapsedClock } from '../rules/format.ts';

/**
 * The keys also make up `PanelAction`, so a new action starts here and can't lack a label.
 */
const ACTION_LABELS = {
  install: 'Install & pair',
  cancel: 'Cancel',
  next: 'Next →',
  retry: 'Try again',
  editTarget: 'Edit target',
  pairManually: 'Pair manually',
  connect: 'Connect',
  discard: 'Discard',
} as const;

export type PanelAction = keyof typeof ACTION_LABELS;

/** `position` is the button's place in its row; the first is the primary one. */
export const actionLabel = (action: PanelAction, position: number): string =>
  action === 'pairManually' && position === 0 ? 'Enter code manually' : ACTION_LABELS[action];

/**
 * The order matters: a stage's place gives both the step number and the bar. 'download' is at
 * index 1, so it reads "2 of 6" and fills 2/6 of the bar. Inserting a stage shifts the ones after
 * it.
 */
const INSTALL_STAGES = [
  { id: 'preflight', label: 'Checking the box' },
  { id: 'download', label: 'Download release' },
  { id: 'extract', label: 'Installing files' },
  { id: 'service', label: 'Starting the service' },
  { id: 'pairing', label: 'Pairing with this app' },
  { id: 'done', label: 'Done' },
] as const;

const STAGE_COUNT = INSTALL_STAGES.length;

/**
 * Several of these flags may hold together; `manualPanel` settles which one shows.
 */
export interface ManualPairing {
  mode: 'manual';
  paired: boolean;
  /**
   * An empty string counts as no error, since the value is tested for truth.
   */
  claimError: string | null;
  submitting: boolean;
  /** A pair link has filled the form. */
  prefillPresent: boolean;
  /**
   * This matters only in the plain form state. With a prefilled form, Connect is offered without
   * consulting it.
   */
  canConnect: boolean;
}

export interface SshPairing {
  mode: 'ssh';
  /** The first reading of the user's SSH hosts has ended, well or not. */
  hostsLoaded: boolean;
  /**
   * Any text here disables Install, but only once no run, result or failure is left to show.
   */
  targetError: string | null;
  running: boolean;
  stage: InstallStage;
  /**
   * May carry a fraction; the clock text is made from it by `formatElapsedClock`.
   */
  elapsedSeconds: number;
  logLineCount: number;
  /**
   * Null means that no result is in yet, which isn't a failure. `code` may be null as well, and
   * the exit figure is then left out.
   */
  done: { ok: boolean; code: number | null; signal: string | null } | null;
  installError: string | null;
  preflightFailure: { failures: PreflightFailure[] } | null;
  /** The installer waits for the user's trust in a host, or for a secret. */
  awaitingPrompt: boolean;
  claimRunning: boolean;
  claimError: string | null;
  cancelled: boolean;
  paired: boolean;
}

export type ConnectPanelInput = ManualPairing | SshPairing;

export type PanelTone = 'idle' | 'neutral' | 'running' | 'attention' | 'ok' | 'error';

export interface PanelStatus {
  tone: PanelTone;
  text: string;
  /**
   * The small figures beside the text, such as "2 of 6 · 1:05".
   */
  meta: string | null;
  /** From 0 to 1; null draws no bar. */
  progress: number | null;
}

export type PanelDetails =
  { kind: 'none' } | { kind: 'hint'; text: string } | { kind: 'failures'; items: PreflightFailure[] };

export interface PanelLog {
  defaultOpen: boolean;
  showCopyDiagnostics: boolean;
}

export interface ConnectPanelModel {
  status: PanelStatus | null;
  details: PanelDetails;
  log: PanelLog | null;
  actions: PanelAction[];
  /**
   * A subset of `actions`: these buttons are still drawn, but can't be pressed.
   */
  disabledActions?: PanelAction[];
  /** The target's summary stands in place of its form. */
  targetCollapsed: boolean;
}

const READY = 'Your server is ready';
const PAIRING = 'Pairing with this app';
const NO_DETAILS: PanelDetails = { kind: 'none' };

/**
 * `mode` tells the two inputs apart, so each branch gets its own narrowed type.
 */
export const deriveConnectPanel = (input: ConnectPanelInput): ConnectPanelModel =>
  input.mode === 'manual' ? manualPanel(input) : sshPanel(input);

function manualPanel(input: ManualPairing): ConnectPanelModel {
  const { paired, claimError, submitting, prefillPresent, canConnect } = input;
  // `rest` is spread last, so a state names only what differs from the defaults: no details, no
  // log, an open target.
  const panel = (
    status: [PanelTone, string] | null,
    actions: PanelAction[],
    rest?: Partial<ConnectPanelModel>,
  ): ConnectPanelModel => ({
    status: status && { tone: status[0], text: status[1], meta: null, progress: null },
    details: NO_DETAILS,
    log: null,
    actions,
    targetCollapsed: false,
    ...rest,
  });

  // The tests run from settled outcomes down to the untouched form. Moving `submitting` above
  // `claimError` would hide an error that is set while the flag still holds.
  if (paired) return panel(['ok', READY], ['next'], { targetCollapsed: true });
  if (claimError) return panel(['error', claimError], ['retry']);
  if (submitting) return panel(['running', PAIRING], ['cancel'], { targetCollapsed: true });
  if (prefillPresent) return panel(null, ['connect', 'discard']);
  return panel(['idle', 'Enter the 6-digit code from the server'], ['connect'], {
    details: { kind: 'hint', text: 'Run `brelo pair` on the server to get a code.' },
    ...(!canConnect && { disabledActions: ['connect'] }),
  });
}

function sshPanel(input: SshPairing): ConnectPanelModel {
  const { paired, running, claimRunning, claimError, installError, done, preflightFailure } = input;
  // The stage is counted from 1. A stage missing from the list would give index -1, thus position
  // 0, an empty label and an empty bar.
  const position = INSTALL_STAGES.findIndex(({ id }) => id === input.stage) + 1;
  const stageLabel = INSTALL_STAGES[position - 1]?.label ?? '';
  const share = position / STAGE_COUNT;
  const clock = ` · ${formatElapsedClock(input.elapsedSeconds)}`;
  const reached = `${position} of ${STAGE_COUNT}`;
  // The clock accompanies a stage only while work goes on. At 65.9 seconds a running download
  // reads "2 of 6 · 1:05", a failed one "2 of 6".
  const stageMeta = running || claimRunning ? reached + clock : reached;

  // Once paired, the bar is full whatever stage was last reported. The target folds while work
  // runs or after success, and unfolds for failures so that it can be edited.
  const panel = (
    status: [PanelTone, text: string, meta: string] | null,
    actions: PanelAction[],
    rest?: Partial<ConnectPanelModel>,
  ): ConnectPanelModel => ({
    status: status && { tone: status[0], text: status[1], meta: status[2], progress: paired ? 1 : share },
    details: NO_DETAILS,
    log: null,
    actions,
    targetCollapsed: running || claimRunning || paired,
    ...rest,
  });
  // Returns a fragment to spread into the model. Without any lines the log is null, so no empty
  // log is offered.
  const log = (defaultOpen: boolean, showCopyDiagnostics = false) => ({
    log: input.logLineCount > 0 ? { defaultOpen, showCopyDiagnostics } : null,
  });

  // From here on outcomes are tested before activity. A failure left over from an earlier run
  // would therefore hide a new one, so the caller has to clear it before starting again.
  if (paired) return panel(['ok', READY, `${STAGE_COUNT} of ${STAGE_COUNT}${clock}`], ['next'], log(false));
  if (preflightFailure) {
    return panel(['error', "Couldn't reach the server", stageMeta], ['retry', 'editTarget'], {
      details: { kind: 'failures', items: preflightFailure.failures },
    });
  }
  // Cancelling is tested ahead of the claim and install errors, so an error that comes with the
  // stop doesn't replace "Cancelled".
  if (input.cancelled)
    return panel(['neutral', 'Cancelled', `stopped at ${reached}`], ['install'], log(false));
  // Typing the code comes first here because the install itself went through; in first place the
  // button reads "Enter code manually".
  if (claimError) {
    return panel(
      ['error', "Installed, but pairing didn't complete", `5 of ${STAGE_COUNT}`],
      ['pairManually', 'retry'],
      { details: { kind: 'hint', text: claimError } },
    );
  }
  // `done?.ok === false` skips both null and success. With code 1 at the download stage the
  // figures read "2 of 6 · exit 1".
  if (installError || done?.ok === false) {
    const exit = done && done.code !== null ? ` · exit ${done.code}` : '';
    return panel(
      ['error', `Install failed at “${stageLabel}”`, reached + exit],
      ['retry', 'pairManually'],
      log(true, true),
    );
  }
  // Must precede the two running states: the run is still under way while it waits, and they would
  // hide the prompt.
  if (input.awaitingPrompt) return panel(['attention', 'Waiting for you', stageMeta], ['cancel']);
  if (claimRunning) return panel(['running', PAIRING, stageMeta], ['cancel'], log(true));
  if (running) return panel(['running', stageLabel, stageMeta], ['cancel'], log(true));
  // Install stays disabled until the host list has been read and the target has no error.
  const canInstall = input.hostsLoaded && !input.targetError;
  return panel(null, ['install'], canInstall ? {} : { disabledActions: ['install'] });
}
