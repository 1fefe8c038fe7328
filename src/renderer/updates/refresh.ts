import type { UpdateTarget } from '../../shared/box-services.ts';
import { installedApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { buildUpdateTargets } from './targets.ts';

const SERVER_CHECK_TIMEOUT_MS = 15_000;

const rejectAfter = (ms: number) =>
  new Promise<never>((_, reject) => setTimeout(() => reject(new Error('timeout')), ms));

interface Versions {
  clientVersion?: string | null;
  serverVersion?: string | null;
}

async function lookForUpdates(versions: Versions): Promise<UpdateTarget[]> {
  const api = installedApi();
  const askBox = async () =>
    api.serverUpdateCheck
      ? Promise.race([api.serverUpdateCheck(), rejectAfter(SERVER_CHECK_TIMEOUT_MS)])
      : null;
  const askDesktop = async () => api.autoUpdateCheck!();

  const [serverCheck, desktopCheck] = await Promise.all([
    askBox().catch(() => null),
    askDesktop().catch(() => ({ supported: false, available: false, version: null })),
  ]);
  return buildUpdateTargets({ ...versions, serverCheck, desktopCheck });
}

/** Of several checks the one that was asked last counts: an earlier one may not know of an update since. */
let latest = 0;

/** Looks for updates of the app and of the box, and puts what it finds into the store. Never rejects. */
export async function refreshUpdateTargets(versions: Versions = {}): Promise<UpdateTarget[]> {
  const turn = ++latest;
  const targets = await lookForUpdates(versions);
  if (turn === latest) useStore.getState().setUpdateTargets(targets);
  return targets;
}

/** The same after a change of the box. When that doesn't answer, its rows stay, and this is null. */
export async function recheckBox(versions: Versions): Promise<UpdateTarget[] | null> {
  const turn = ++latest;
  const targets = await lookForUpdates(versions);
  if (!targets.some(({ id, ok }) => id === 'server' && ok)) return null;
  if (turn === latest) useStore.getState().setUpdateTargets(targets);
  return targets;
}

/** For a tool that was updated, when the box couldn't be checked since: its row would offer the same update again. */
export function markUpdated(id: string): void {
  const { updateTargets, setUpdateTargets } = useStore.getState();
  const markIfIt = (target: UpdateTarget): UpdateTarget => {
    if (target.id !== id) return target;
    const { latest: current, view } = target;
    const versionText = current ?? '';
    return {
      ...target,
      current,
      available: false,
      view: view && { tone: 'ok', text: 'Up to date', hasUpdate: false, versionText },
    };
  };
  setUpdateTargets(updateTargets.map(markIfIt));
}
