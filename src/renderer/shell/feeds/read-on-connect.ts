import type { InstalledApi } from '../../../shared/api.ts';
import type { Stop } from '../../../shared/bridge.ts';

/** Reads now and after every reconnect, since nobody was told of what changed while the line was down. */
export function readOnConnect({ onSyncDelta }: InstalledApi, read: () => void): Stop | undefined {
  read();
  return onSyncDelta?.(payload => {
    if ('resync' in payload) read();
  });
}
