/** Pair links that the system hands over. They wait in the store until the pair step uses them. */
import { useEffect } from 'react';
import { getBreloPreload } from '../foundation/bridge.ts';
import { useStore } from '../foundation/store/store.ts';
import { parsePairPayload } from '../rules/pairing.ts';

const INVALID_LINK =
  "That pairing link isn't valid. Generate a fresh one on your server (run `brelo pair`) and open the new link.";

/** Keeps the link, or what is wrong with it. Whoever calls it sees to it that onboarding shows. */
export function takePairLink(link: string): void {
  const isValid = parsePairPayload(link) !== null;
  const { setPendingPairLink, setPairLinkError } = useStore.getState();
  if (isValid) setPendingPairLink(link);
  setPairLinkError(isValid ? null : INVALID_LINK);
}

/** The bridge has one subscriber: the shell, and onboarding while it stands in the shell's place. */
export function usePairLinks(): void {
  useEffect(() => getBreloPreload()?.onPairLink?.(takePairLink), []);
}
