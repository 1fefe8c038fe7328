/** Updates of the app and the box, and what the box can do as it is now. */
import { useEffect, useEffectEvent } from 'react';
import { refreshBoxCapabilities, resetBoxCapabilities } from '../../foundation/capabilities.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useSubscriptions } from '../../foundation/subscriptions.ts';
import { isFiniteNum } from '../../rules/values.ts';
import { refreshUpdateTargets } from '../../updates/refresh.ts';
import type { CompatibilityCard } from '../upgrade/compatibility.ts';

const clampPercent = (percent: unknown): number | null =>
  isFiniteNum(percent) ? Math.min(100, Math.max(0, percent)) : null;

export function useUpdatesFeed(
  generation: number,
  { clientVersion, serverVersion }: Pick<CompatibilityCard, 'clientVersion' | 'serverVersion'>,
): void {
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

  useSubscriptions(generation, api => [
    api.onServerUpdateProgress?.(progress => useStore.getState().setServerUpdateProgress(progress)),
  ]);

  // The host tells these, whatever API object follows.
  useSubscriptions(0, api => {
    const { setUpdatePrompt, setDesktopDownloadPercent, setUpdateError, setServerUpdatePrompt } =
      useStore.getState();
    return [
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
