/** Which strip stands at the top of the window. */
import { installedApi } from '../foundation/api.ts';
import { canReachBox } from '../foundation/store/selectors.ts';
import { useStore } from '../foundation/store/store.ts';
import { useLasting } from '../foundation/use-lasting.ts';
import { IncompatibleBanner } from '../updates/incompatible-banner.tsx';
import { InFlightUpdateBar, UpdatesBar } from '../updates/update-bars.tsx';
import type { Upkeep } from '../updates/upkeep.tsx';
import { ReconnectingBanner, RefusedBanner } from './connection.tsx';

/** A line that is back sooner, as at every start, is nobody's business. */
const LINE_PATIENCE_MS = 1000;

type BannerKind = 'reconnecting' | 'incompatible' | 'updates';

const BANNER_PRIORITY: readonly BannerKind[] = ['reconnecting', 'incompatible', 'updates'];

/** At most one notice about the box's state stands at the top. */
const pickBanner = (raised: Record<BannerKind, boolean>): BannerKind | null =>
  BANNER_PRIORITY.find(kind => raised[kind]) ?? null;

/** An update under way has a bar of its own, below the notice and in place of the offer. */
export function useBanner({ card, flows }: Upkeep): { banner: BannerKind | null; anyBarShown: boolean } {
  const lineIsDown = useLasting(!useStore(canReachBox), LINE_PATIENCE_MS);
  const boxIncompatible = useStore(state => state.boxIncompatible);
  const updating = flows.boxUpgrading || flows.inFlight;
  const banner = pickBanner({
    reconnecting: lineIsDown,
    incompatible: boxIncompatible || (card.showCard && card.variant === 'incompatible'),
    updates: flows.banner !== null && !updating,
  });
  return { banner, anyBarShown: banner !== null || updating || flows.desktopRestarting };
}

export function Banners({ banner, upkeep: { card, flows } }: { banner: BannerKind | null; upkeep: Upkeep }) {
  const dismissIncompatible = () => {
    useStore.getState().setBoxIncompatible(false);
    card.dismiss();
  };
  return (
    <>
      {banner === 'reconnecting' && <LineBanner />}
      {banner === 'incompatible' && <IncompatibleBanner card={card} onDismiss={dismissIncompatible} />}
      <InFlightUpdateBar flows={flows} />
      {banner === 'updates' && <UpdatesBar flows={flows} />}
    </>
  );
}

function LineBanner() {
  const connection = useStore(state => state.connectionState);
  const boxRefuses = useStore(state => state.boxRefuses);
  return boxRefuses ? (
    <RefusedBanner onPairAgain={() => void useStore.getState().relaunchOnboarding({ pairingAgain: true })} />
  ) : (
    <ReconnectingBanner state={connection} onRetryNow={() => installedApi().connectionRetryNow?.()} />
  );
}
