/** What can be updated from here: the app, the box, and each tool on it. */

import type { ServerUpdateCheck, ServerUpdateProgress, UpdateTarget } from '../../shared/box-services.ts';
import type { DesktopUpdateCheck } from '../../shared/bridge.ts';
import { WEB_HOST } from '../../shared/release-channels.ts';
import { isFiniteNum, recordsIn } from '../rules/values.ts';
import { ENDS_TURNS } from '../seats/restart-engine.ts';

/** Where the latest desktop app is to be had. */
export const DESKTOP_DOWNLOAD_URL = `${WEB_HOST}/download`;

export const DESKTOP_FIXED = { label: 'Brelo Desktop', disruption: 'app-restart' } as const;
const SERVER_FIXED = { label: 'Brelo Server', disruption: 'reconnect' } as const;

/** A tool on the box, and neither the app nor the box itself. */
export const isCliTarget = (target: Pick<UpdateTarget, 'id'> | null | undefined): boolean =>
  !!target && target.id !== 'desktop' && target.id !== 'server';

/**
 * The banner and the plan both choose through this, so what is offered and what gets updated are
 * the same targets.
 */
export const actionableTargets = (targets: readonly UpdateTarget[]): UpdateTarget[] =>
  targets.filter(target => target.available && !target.manual);

interface UpdateChecks {
  desktopCheck?: DesktopUpdateCheck | null;
  serverCheck?: ServerUpdateCheck | null;
  clientVersion?: string | null;
  serverVersion?: string | null;
}

/** The app, the box, its chat engine, then the other tools by name. */
export function buildUpdateTargets(checks: UpdateChecks): UpdateTarget[] {
  const { desktopCheck, serverCheck, clientVersion = null, serverVersion = null } = checks;
  // Indexes the box's ready-made row texts by target id, copying only these four fields. If an id
  // comes twice, the later entry wins.
  const views = new Map(
    recordsIn(serverCheck?.view?.targets).map(({ id, tone, text, hasUpdate, versionText }) => [
      id,
      { tone, text, hasUpdate, versionText },
    ]),
  );
  const withView = (target: UpdateTarget): UpdateTarget => {
    const view = views.get(target.id);
    return view ? { ...target, view } : target;
  };

  // Without a check the app counts as checked and up to date, since only an error clears `ok`. It
  // is manual only when the check says outright that updating isn't supported.
  const desktop: UpdateTarget = {
    id: 'desktop',
    ...DESKTOP_FIXED,
    current: clientVersion,
    latest: desktopCheck?.version ?? null,
    available: desktopCheck?.available === true,
    ok: !desktopCheck?.error,
    manual: desktopCheck?.supported === false,
  };
  // Here a missing check does count as failed, unlike for the app. A check that leaves out `ok`
  // passes, as only false fails it.
  const server: UpdateTarget = {
    id: 'server',
    ...SERVER_FIXED,
    current: serverVersion,
    latest: serverCheck?.version ?? null,
    available: serverCheck?.available === true,
    ok: !!serverCheck && serverCheck.ok !== false,
    manual: false,
  };

  const tools = recordsIn(serverCheck?.targets);
  const engine = tools.find(({ id }) => id === 'opencode');
  // All entries with the engine's id are left out, so a duplicate of it vanishes. The filter makes
  // a new array, so sorting leaves `tools` as it was. Labels compare by character code, which puts
  // "Zed" before "codex".
  const others = tools
    .filter(({ id }) => id !== 'opencode')
    .sort((a, b) => (a.label < b.label ? -1 : a.label > b.label ? 1 : 0));
  // Only the box's rows get a view; one sent under the id "desktop" has no effect.
  return [desktop, ...[server, ...(engine ? [engine] : []), ...others].map(withView)];
}

export interface RowState {
  kind: 'updating' | 'busy' | 'idle';
}

/**
 * With "server" updating, its own row is "updating" and the others are "busy". `busy` alone makes
 * every row busy, but never hides the one that is updating.
 */
export function rowUpdateState(
  id: string,
  { updatingTargetId = null, busy = false }: { updatingTargetId?: string | null; busy?: boolean },
): RowState {
  if (updatingTargetId === id) return { kind: 'updating' };
  return { kind: updatingTargetId !== null || busy ? 'busy' : 'idle' };
}

/**
 * The order decides: a failed check hides the rest, since its other fields can't be relied on, and
 * a manual target with an update still reads "Update manually".
 */
export function describeUpdateTarget(target: Pick<UpdateTarget, 'ok' | 'manual' | 'available'>): {
  tone: 'error' | 'muted' | 'action' | 'ok';
  text: string;
} {
  if (!target.ok) return { tone: 'error', text: "Couldn't check" };
  if (target.manual) return { tone: 'muted', text: 'Update manually' };
  if (target.available) return { tone: 'action', text: 'Update available' };
  return { tone: 'ok', text: 'Up to date' };
}

export interface UpdateProgress extends ServerUpdateProgress {
  /** The steps are hundredths. */
  percent?: boolean;
}

export interface DesktopBusy {
  busyLabel: string;
  progress: UpdateProgress | null;
}

/**
 * Gives null unless the app is being updated or restarted. The restart is tested first and holds
 * whatever target is named.
 */
export function desktopUpdateBusy({
  updatingTargetId = null,
  desktopDownloadPercent = null,
  desktopRestarting = false,
}: {
  updatingTargetId?: string | null;
  desktopDownloadPercent?: number | null;
  desktopRestarting?: boolean;
}): DesktopBusy | null {
  if (desktopRestarting) return { busyLabel: 'Restarting Brelo Desktop…', progress: null };
  if (updatingTargetId !== 'desktop') return null;
  // No number yet, or one such as NaN, gives a label without a percentage and no progress.
  if (!isFiniteNum(desktopDownloadPercent)) return { busyLabel: 'Downloading…', progress: null };
  // Rounds, then keeps the value between 0 and 100: 42.6 becomes 43, and 100.7 becomes 100.
  const step = Math.min(100, Math.max(0, Math.round(desktopDownloadPercent)));
  return {
    busyLabel: `Downloading ${step}%`,
    progress: { step, total: 100, label: 'Downloading update', percent: true },
  };
}

export interface UpdateBanner {
  text: string;
  actionLabel: string;
  tone: 'accent' | 'danger';
  dismissible: boolean;
}

/** Before a restart of the app that would lose what somebody has written. */
export const FINISH_FIRST = 'An update of Brelo Desktop is ready. Finish what you are writing first.';

const MAX_NAMES = 3;

/**
 * The usual banner. Callers spread it and then override the tone or whether it can be dismissed,
 * so their fields must come after the spread.
 */
const offer = (text: string, actionLabel: string): UpdateBanner => ({
  text,
  actionLabel,
  tone: 'accent',
  dismissible: true,
});

interface UpdateSituation {
  mandatory?: boolean;
  failure?: string | null;
  /** The new version waits for the app's restart, and the user for nothing. */
  restartDue?: boolean;
}

/**
 * The first case that applies wins: a failure, a restart that is due, a mandatory update, then
 * ordinary offers. Only the last looks at the targets, so the others show even with an empty list.
 * An empty failure text is passed over.
 */
export function describeUpdateBanner(
  targets: readonly UpdateTarget[],
  { mandatory = false, failure = null, restartDue = false }: UpdateSituation = {},
): UpdateBanner | null {
  if (failure) return { ...offer(`Update failed: ${failure}`, 'Download manually'), tone: 'danger' };
  if (restartDue) return offer(FINISH_FIRST, 'Restart to update');
  if (mandatory) {
    return {
      ...offer('Brelo Desktop must be updated to keep working with this server', 'Update'),
      dismissible: false,
    };
  }
  const labels = actionableTargets(targets).map(({ label }) => label);
  if (labels.length === 0) return null;
  if (labels.length === 1) return offer(`${labels[0]} has an update available`, 'Update');
  const names = labels.slice(0, MAX_NAMES).join(', ');
  // With five labels, three are named and this adds " +2 more"; with three or fewer it adds
  // nothing.
  const more = labels.length > MAX_NAMES ? ` +${labels.length - MAX_NAMES} more` : '';
  return offer(`${labels.length} updates available · ${names}${more}`, 'Update all');
}

export interface UpdateAllPlan {
  desktopDownload: boolean;
  /** One update of the box, which brings its tools along. */
  box: boolean;
  desktopInstall: boolean;
  needsConfirm: boolean;
  confirmBody: string[];
}

/**
 * Manual targets and those without an update are left out first. If nothing remains, all flags are
 * false and there is nothing to confirm.
 */
export function planUpdateAll(targets: readonly UpdateTarget[]): UpdateAllPlan {
  const due = actionableTargets(targets);
  const desktop = due.some(({ id }) => id === 'desktop');
  // Any due target other than the app counts, so a single tool is enough to update the whole box.
  const box = due.some(({ id }) => id !== 'desktop');
  const confirmBody: string[] = [];
  // Added once, however many targets on the box are due, and ahead of the note on the app's
  // restart.
  if (box) confirmBody.push(ENDS_TURNS);
  if (desktop) confirmBody.push('Brelo Desktop will restart itself once Brelo Server is done.');
  return {
    desktopDownload: desktop,
    box,
    desktopInstall: desktop,
    needsConfirm: desktop || box,
    confirmBody,
  };
}
