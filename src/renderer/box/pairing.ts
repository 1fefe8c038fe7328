/** The page's side of a pairing: how it begins, switches the page over to the box, and ends. */
import type { BreloPreload } from '../../shared/bridge.ts';
import { type ClaimOutcome, networkFailure } from '../../shared/claim.ts';
import type { HttpClientSeed } from '../../shared/transport.ts';
import { installedApi, setWindowApi } from '../foundation/api.ts';
import { getBreloPreload } from '../foundation/bridge.ts';
import { clientToken, saveCredentials, savedServer } from '../foundation/credentials.ts';
import { useStore } from '../foundation/store/store.ts';
import { messageOf } from '../rules/failures.ts';
import { resolveSetupServerUrl } from '../rules/pairing.ts';
import { closeEvents, reopenEvents } from './events.ts';
import { httpApi } from './http-api.ts';

/** The page's API without a box: the host's own operations, and nothing else. */
export const installBridge = (bridge: Partial<BreloPreload>): void =>
  setWindowApi({ ...bridge, getClientVersion: bridge.clientVersion });

/** False when page storage refuses the address: the page's API stays as it is. */
export function installHttpTransport(seed: HttpClientSeed): boolean {
  const isNew = savedServer() !== seed.brelo_server || clientToken() !== seed.brelo_token;
  try {
    saveCredentials(seed);
  } catch (error) {
    console.warn("[brelo] couldn't write the box's address to page storage; staying on the bridge:", error);
    return false;
  }
  if (isNew) reopenEvents();
  setWindowApi(httpApi);
  return true;
}

/**
 * The host rejects a claim only when the box has agreed and the pairing couldn't be written down. It then
 * holds until the host ends, so the user goes on and is told what comes after.
 */
async function takeUnsaved(serverUrl: string, reason: unknown): Promise<ClaimOutcome> {
  const held = await getBreloPreload()?.configGet?.();
  if (held?.serverUrl !== serverUrl || !held.boxId || !held.boxToken) throw reason;
  useStore.getState().pushAppToast({
    tone: 'error',
    ttl: null,
    message: `This pairing couldn't be saved, so the next start won't know it — ${messageOf(reason)}`,
  });
  return { ok: true, boxId: held.boxId, boxToken: held.boxToken };
}

/** Pairs with a box by its code. Whatever goes wrong is an answer, with words for the user. */
export async function claimBox(input: {
  boxId: string;
  code: string;
  serverUrl: string;
}): Promise<ClaimOutcome> {
  let serverUrl: string;
  let outcome: ClaimOutcome;
  // The host forgets it with the claim.
  const held = await getBreloPreload()
    ?.configGet?.()
    .catch(() => null);
  try {
    serverUrl = resolveSetupServerUrl(input);
    // The host keeps the pairing for the next start, so it claims whenever it is there.
    const authClaim = getBreloPreload()?.authClaim ?? installedApi().authClaim;
    outcome = await authClaim!({ serverUrl, code: input.code }).catch(error => takeUnsaved(serverUrl, error));
  } catch {
    return networkFailure();
  }
  if (outcome.ok) adoptPairing(serverUrl, outcome, held?.boxId);
  return outcome;
}

/** The user stays with the pairing that there is, or with none. */
export const cancelClaim = (): void => void getBreloPreload()?.authCancelClaim?.();

/**
 * The page takes over a pairing that was made, by a code or by the installer. With the id of the box before it, which may
 * be the same one under a new address.
 */
export function adoptPairing(
  serverUrl: string,
  { boxId, boxToken }: { boxId: string; boxToken: string },
  heldBoxId?: string,
): void {
  const store = useStore.getState();
  const isOther = (held: string, next: string) => held !== '' && held !== next;
  // Nothing of another box may show beside this one's.
  if (boxId !== heldBoxId && (isOther(store.boxId, boxId) || isOther(savedServer(), serverUrl)))
    store.clearPairing();
  store.applyPairing({ serverUrl, boxId, boxToken });
  installHttpTransport({ brelo_server: serverUrl, brelo_token: boxToken });
}

/** After an unpair: nothing of the box is left in the page, and the socket to it is closed. */
export function forgetBox(): void {
  useStore.getState().clearPairing();
  closeEvents();
}
