/** A pair link that is opened while the shell stands leads back to onboarding. */
import { useEffect } from 'react';
import { resolveTransportMode } from '../../../shared/transport.ts';
import { getBreloPreload } from '../../foundation/bridge.ts';
import { clientToken } from '../../foundation/credentials.ts';
import { useStore } from '../../foundation/store/store.ts';
import { takePairLink } from '../../onboarding/pair-links.ts';

/** Before the first answer of a paired box, only the page's own token tells that there is one. */
function isOnboarding(): boolean {
  const { onboardingForced, boxToken } = useStore.getState();
  return onboardingForced || resolveTransportMode({ boxToken: clientToken() ?? boxToken }) === 'onboarding';
}

function openPairLink(link: string): void {
  takePairLink(link);
  if (!isOnboarding()) void useStore.getState().relaunchOnboarding();
}

export const usePairLinksFeed = (): void =>
  useEffect(() => getBreloPreload()?.onPairLink?.(openPairLink), []);
