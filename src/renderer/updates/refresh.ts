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

/** Looks for updates of the app and of the box, and puts what it finds into the store. Never rejects. */
export async function refreshUpdateTargets(versions: Versions = {}): Promise<UpdateTarget[]> {
  const targets = await lookForUpdates(versions);
  useStore.getState().setUpdateTargets(targets);
  return targets;
}

/** The same after a change of the box. When that doesn't answer, its rows stay, and this is null. */
export async function recheckBox(versions: Versions): Promise<UpdateTarget[] | null> {
  const targets = await lookForUpdates(versions);
  if (!targets.some(({ id, ok }) => id === 'server' && ok)) return null;
  useStore.getState().setUpdateTargets(targets);
  return targets;
}
