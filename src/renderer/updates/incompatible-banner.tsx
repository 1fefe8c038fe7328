/*
 * Fills the update bar with a notice that names the server's and the app's versions and offers the
 * install guide.
 */
import { WEB_HOST } from '../../shared/release-channels.ts';
import { installedApi } from '../foundation/api.ts';
import type { CompatibilityCard } from './compatibility.ts';
import { UpdateBar } from './update-bar.tsx';

const INSTALL_GUIDE_URL = `${WEB_HOST}/docs/install`;

interface IncompatibleBannerProps {
  card: Pick<CompatibilityCard, 'serverVersion' | 'clientVersion'>;
  onDismiss: () => void;
}

/**
 * A null version shows as "?". Where the installed API has no `openExternal`, the button does
 * nothing.
 */
export const IncompatibleBanner = ({ card, onDismiss }: IncompatibleBannerProps) => (
  <UpdateBar
    text={
      <>
        This server (v<b>{card.serverVersion ?? '?'}</b>) is not supported by this app (v
        <b>{card.clientVersion ?? '?'}</b>).
      </>
    }
    actionLabel="Learn more"
    onAction={() => void installedApi().openExternal?.(INSTALL_GUIDE_URL)}
    onDismiss={onDismiss}
  />
);
