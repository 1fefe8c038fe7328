import type { UpdateTarget } from '../../shared/box-services.ts';
import { installedApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { buildUpdateTargets } from './targets.ts';

const SERVER_CHECK_TIMEOUT_MS = 15_000;

const rejectAfter = (ms: number) =>
  new Promise<never>((_, reject) => setTimeout(() => reject(new Error('timeout')), ms));

/** Looks for updates of the app and of the box, and puts what it finds into the store. Never rejects. */
export async function refreshUpdateTargets(
  versions: { clientVersion?: string | null; serverVersion?: string | null } = {},
): Promise<UpdateTarget[]> {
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
  const targets = buildUpdateTargets({ ...versions, serverCheck, desktopCheck });
  useStore.getState().setUpdateTargets(targets);
  return targets;
}
