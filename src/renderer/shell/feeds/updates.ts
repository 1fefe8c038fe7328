/** Updates of the app and the box, and what the box can do as it is now. */

import { useEffect, useEffectEvent } from 'react';
import { useApiGeneration } from '../../foundation/api.ts';
import { refreshBoxCapabilities, resetBoxCapabilities } from '../../foundation/capabilities.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useSubscriptions } from '../../foundation/subscriptions.ts';
import { isFiniteNum } from '../../rules/values.ts';
import type { CompatibilityCard } from '../../updates/compatibility.ts';
import { refreshUpdateTargets } from '../../updates/refresh.ts';

const clampPercent = (percent: unknown): number | null =>
  isFiniteNum(percent) ? Math.min(100, Math.max(0, percent)) : null;

export function useUpdatesFeed({
  clientVersion,
  serverVersion,
}: Pick<CompatibilityCard, 'clientVersion' | 'serverVersion'>): void {
  const generation = useApiGeneration();
  const connected = useStore(({ connectionState }) => connectionState.state === 'connected');
  const lookForUpdates = useEffectEvent(() => void refreshUpdateTargets({ clientVersion, serverVersion }));

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new API object may lead to another box.
  useEffect(resetBoxCapabilities, [generation]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the same.
  useEffect(() => {
    if (!connected) return;
    lookForUpdates();
    void refreshBoxCapabilities();
  }, [connected, generation]);

  useSubscriptions(api => {
    const { setUpdatePrompt, setDesktopDownloadPercent, setUpdateError, setServerUpdatePrompt } =
      useStore.getState();
    let announced: string | undefined;
    return [
      api.onServerUpdateProgress?.(progress => useStore.getState().setServerUpdateProgress(progress)),
      // The host looks for updates every few hours. `lookForUpdates` makes it report the same version again, so each
      // version is handled once.
      api.onAutoUpdateAvailable?.(({ version }) => {
        if (version === announced) return;
        announced = version;
        lookForUpdates();
      }),
      api.onAutoUpdateDownloaded?.(({ version, releaseName }) => setUpdatePrompt({ version, releaseName })),
      api.onAutoUpdateProgress?.(({ percent }) => setDesktopDownloadPercent(clampPercent(percent))),
      api.onAutoUpdateError?.(setUpdateError),
      api.onServerUpdateAvailable?.(({ version, notesUrl }) => {
        setServerUpdatePrompt({ version, notesUrl: notesUrl ?? null });
        lookForUpdates();
      }),
    ];
  });
}
