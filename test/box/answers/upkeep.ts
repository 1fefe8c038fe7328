/** Versions: what the box is, what it could be updated to, and its major upgrade in steps. */
import type {
  ServerChangelog,
  UpdateTarget,
  UpgradeError,
  UpgradeStatus,
  UpgradeStep,
} from '../../../src/shared/box-services.ts';
import type { BoxCore, Family, PathReply } from '../core.ts';

/**
 * Sent along with the version. A box marked as old leaves the whole field out instead of sending
 * an empty list.
 */
const CAPABILITIES = [
  'transcript-runs-1',
  'chat-cards-1',
  'sessions-close-1',
  'sessions-naming-1',
  'sessions-window-status-1',
  'forge-diff-view-1',
  'forge-inbox-view-1',
  'forge-pr-view-1',
  'forge-clone-view-1',
  'accounts-copy-1',
];

/**
 * The order matters: play() walks it from top to bottom, and reach() takes a step's position as
 * the measure of what is done. The id "preflight" is also named in NO_ROOM and in fail().
 */
const STEPS: [id: string, label: string][] = [
  ['preflight', 'Check disk space'],
  ['stop', 'Stop running agents'],
  ['copy', 'Copy history'],
  ['migrate', 'Migrate conversations'],
  ['verify', 'Verify'],
  ['cutover', 'Switch over'],
];

/**
 * Used by fail() when the first step breaks without a given problem. needBytes being set is what
 * adds the disk sentence, and that sentence has 31 GB and 3 GB written out, so change both
 * together.
 */
const NO_ROOM: UpgradeError = {
  step: 'preflight',
  message: 'There is not enough free disk space for a copy of your history.',
  retryable: true,
  needBytes: 31 * 2 ** 30,
  haveBytes: 3 * 2 ** 30,
};

const sleep = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));

/**
 * Holds two processes: the self-update, tracked by offered and restarting, and the major upgrade,
 * tracked by one status object. The upgrade goes from idle to running, and from there to completed
 * or failed; a failed one can be retried or rolled back. A self-update to another major version
 * starts the upgrade at its end.
 */
export class Upkeep {
  /** The version that a self-update would bring. */
  offered: string | null = null;
  /** The machine is up and the box behind it is not: everything answers 502. */
  restarting = false;
  changelog: ServerChangelog = { serverId: 'box', entries: [] };
  tools: UpdateTarget[] = [
    {
      id: 'opencode',
      label: 'opencode',
      current: '1.4.0',
      latest: '1.4.0',
      available: false,
      ok: true,
      manual: false,
      disruption: 'ends-turns',
    },
  ];
  /**
   * Replaced as a whole by tell() and not changed in place, so a status that was already sent
   * stays as it was.
   */
  private upgrade: UpgradeStatus = { state: 'idle', steps: [], overall: 0, etaSeconds: null, error: null };
  /**
   * Bytes that can be freed: filled by complete(), emptied by the reclaim call.
   */
  private reclaimable = 0;
  private readonly core: BoxCore;
  private readonly restart: () => void;

  constructor(core: BoxCore, restart: () => void) {
    this.core = core;
    this.restart = restart;
  }

  /** While the history moves, the box takes no calls. */
  get upgrading(): boolean {
    // A failed upgrade still counts, until a retry completes or a rollback ends it.
    return this.upgrade.state === 'running' || this.upgrade.state === 'failed';
  }

  /** A newer version is out. */
  offer(version: string) {
    this.offered = version;
    this.core.send({ kind: 'serverUpdateAvailable', payload: { version, notesUrl: null } });
  }

  /**
   * Fields left out keep their last value: a failure keeps overall where it was, and a rollback
   * keeps the steps. Pass a view with each change of state, or the previous one stays.
   */
  private tell(status: Partial<UpgradeStatus>) {
    this.upgrade = { ...this.upgrade, ...status };
    this.core.send({ kind: 'upgrade', payload: this.upgrade });
  }

  /** The major upgrade reaches this step, and has done this much of it. */
  reach(stepId: string, fraction = 0) {
    // The id has to be one of STEPS. For another one the index is -1, which leaves all steps
    // pending and puts overall below zero.
    const at = STEPS.findIndex(([id]) => id === stepId);
    const steps = STEPS.map(
      ([id, label], i): UpgradeStep => ({
        id,
        label,
        status: i < at ? 'done' : i === at ? 'running' : 'pending',
        progress: i === at ? { numerator: Math.round(fraction * 1200), denominator: 1200 } : null,
      }),
    );
    // All steps weigh the same. For "copy" at 0.5 this is 2.5 / 6, about 0.42; the rest of 8
    // minutes is 4.7, rounded up to 5, so 300 seconds.
    const overall = (at + fraction) / STEPS.length;
    const minutes = Math.ceil((1 - overall) * 8);
    this.tell({
      state: 'running',
      steps,
      overall,
      etaSeconds: minutes * 60,
      error: null,
      view: {
        kind: 'running',
        etaText: `about ${minutes} min left`,
        currentStepId: stepId,
        currentFraction: fraction,
      },
    });
  }

  /** The step that runs fails: the first for want of disk space. */
  fail(problem?: UpgradeError) {
    // Outside a running upgrade there may be no steps to mark, so the first one is started, and
    // told, before it fails.
    if (this.upgrade.state !== 'running') this.reach('preflight');
    const step = this.upgrade.steps.find(({ status }) => status === 'running')?.id ?? 'preflight';
    const broken: UpgradeError = {
      step,
      message: 'The new engine could not read the history.',
      retryable: true,
    };
    // A problem passed in wins, and its own step is the one marked as failed.
    const error = problem ?? (step === 'preflight' ? NO_ROOM : broken);
    // A failure in the first step offers "Check again" and no rollback; later ones offer "Retry"
    // and a rollback.
    const early = error.step === 'preflight';
    this.tell({
      state: 'failed',
      steps: this.upgrade.steps.map(step =>
        step.id === error.step ? { ...step, status: 'failed', error: error.message } : step,
      ),
      etaSeconds: null,
      error,
      view: {
        kind: 'failed',
        message: error.message,
        ...(error.needBytes && { diskSentence: 'It needs 31 GB and 3 GB are free.' }),
        failedStep: error.step,
        retryLabel: early ? 'Check again' : 'Retry',
        canRetry: error.retryable,
        canRollback: !early,
        details: `step=${error.step}`,
      },
    });
  }

  /**
   * Marks the known steps as done, whatever their status was, and makes 3 GiB available to
   * reclaim.
   */
  complete() {
    this.reclaimable = 3 * 2 ** 30;
    const steps = this.upgrade.steps.map(
      (step): UpgradeStep => ({ ...step, status: 'done', progress: null }),
    );
    this.tell({
      state: 'completed',
      steps,
      overall: 1,
      etaSeconds: null,
      error: null,
      view: { kind: 'completed' },
    });
  }

  /** Goes through the whole upgrade by itself. */
  async play() {
    for (const [id] of STEPS) {
      for (const fraction of [0, 0.5]) {
        this.reach(id, fraction);
        await sleep(900 * this.core.pace);
        // The state may have changed during the wait, for example through fail(). Going on would
        // overwrite that with "running", so the walk ends here, without restart or completion.
        if (this.upgrade.state !== 'running') return;
      }
    }
    this.restart();
    this.complete();
  }

  /** The box updates itself: it says how far it is, goes away, and comes back as the new version. */
  private async update(version: string) {
    const labels = ['Downloading', 'Installing', 'Restarting'];
    for (const [i, label] of labels.entries()) {
      const progress = { step: i + 1, total: labels.length, label };
      this.core.send({ kind: 'serverUpdateProgress', payload: progress });
      await sleep(1200 * this.core.pace);
    }
    // Stays set until the new version is in place, so whoever sees it cleared also finds the new
    // version and no offer.
    this.restarting = true;
    this.restart();
    await sleep(4000 * this.core.pace);
    // Compared before the version is overwritten, or both sides would be equal. From 1.9.0 to
    // 2.0.0 plays the major upgrade, from 1.4.0 to 1.5.0 does not.
    const major = version.split('.')[0] !== this.core.version.split('.')[0];
    this.core.version = version;
    this.offered = null;
    this.restarting = false;
    if (major) await this.play();
  }

  /**
   * Acts only in the given state and answers 409 in any other. It does not wait for work that act
   * starts.
   */
  private action(from: UpgradeStatus['state'], act: () => void): PathReply {
    if (this.upgrade.state !== from)
      return { status: 409, json: { ok: false, error: 'There is nothing to do.' } };
    act();
    return { json: { ok: true } };
  }

  /**
   * An arrow function, because family() hands it over as a bare handler and it still needs this.
   */
  private about = () => ({
    version: this.core.version,
    minClient: '0.0.0',
    opencodeVersion: '1.4.0',
    ...(!this.core.old && { capabilities: CAPABILITIES }),
  });

  family(): Family {
    return {
      calls: {
        'server:version': this.about,
        'server:update-check': () => ({
          ok: true,
          available: this.offered !== null,
          version: this.offered ?? this.core.version,
          targets: this.tools,
          view: {
            targets: [
              { id: 'server', available: this.offered !== null, current: this.core.version },
              ...this.tools,
            ].map(({ id, available, current }) => ({
              id,
              tone: available ? 'action' : 'ok',
              text: available ? 'Update available' : 'Up to date',
              hasUpdate: available,
              versionText: current ?? '',
            })),
          },
        }),
        'server:update-apply': () => {
          if (!this.offered) return { ok: false, error: 'This box is up to date.' };
          // Not awaited: the first progress news goes out before this reply is returned, the rest
          // follows later.
          this.update(this.offered);
          return { ok: true };
        },
        'server:cli-update': ({ cliId }) => {
          const tool = this.tools.find(({ id }) => id === cliId);
          if (!tool) return { ok: false, error: `${cliId} is not installed.` };
          const before = tool.current ?? '';
          const after = tool.latest ?? before;
          // Changes the entry in tools itself, so the next update check shows it. Both versions
          // are read first; with no known latest they are equal and changed is false.
          Object.assign(tool, { current: after, available: false });
          return { ok: true, before, after, changed: before !== after };
        },
        'server:changelog': () => this.changelog,
      },
      paths: {
        'GET /api/version': () => ({ json: this.about() }),
        'GET /api/upgrade': () =>
          this.core.old ? { status: 404, json: { error: 'not found' } } : { json: this.upgrade },
        'POST /api/upgrade/retry': () =>
          this.action('failed', () => {
            // Starts over from the first step. The state is "running" before the reply is made, so
            // a second retry right after gets the 409.
            this.play();
          }),
        'POST /api/upgrade/rollback': () =>
          this.action('failed', () =>
            this.tell({
              state: 'rolled_back',
              error: null,
              view: { kind: 'rolled_back', details: 'rolled back' },
            }),
          ),
        'GET /api/upgrade/reclaim': () => ({
          json: {
            available: this.reclaimable > 0,
            reason: null,
            mode: 'copy',
            bytes: this.reclaimable,
            state: 'none',
          },
        }),
        'POST /api/upgrade/reclaim': () => {
          // Read before it is cleared, so the reply tells what was freed; a second call frees 0.
          const freedBytes = this.reclaimable;
          this.reclaimable = 0;
          return { json: { ok: true, freedBytes } };
        },
      },
    };
  }
}
