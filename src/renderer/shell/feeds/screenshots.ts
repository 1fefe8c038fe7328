/** Fresh screenshots of this machine wait in the store until a composer takes them. */
import { useEffect } from 'react';
import type { ScreenshotEvent } from '../../../shared/bridge.ts';
import { getBreloPreload } from '../../foundation/bridge.ts';
import { useStore } from '../../foundation/store/store.ts';
import { newId } from '../../rules/ids.ts';
import { basename } from '../../rules/paths.ts';

async function readScreenshot(path: string | undefined): Promise<Uint8Array | null | undefined> {
  const bridge = getBreloPreload();
  try {
    return await (path ? bridge?.readLocalFile?.(path) : bridge?.clipboardReadImage?.());
  } catch {
    return null;
  }
}

async function takeScreenshot(shot: ScreenshotEvent): Promise<void> {
  const { pushAppToast, addPendingScreenshot } = useStore.getState();
  if (shot.source === 'unavailable') {
    const reason = shot.reason || "the folder can't be read";
    pushAppToast({
      tone: 'error',
      message: `Screenshot detection is off — ${reason}. Grant Brelo UI access under System Settings > Privacy & Security > Files and Folders, then restart the app.`,
    });
    return;
  }
  const path = shot.source === 'file' ? shot.path : undefined;
  const bytes = await readScreenshot(path);
  if (!bytes) return;
  addPendingScreenshot({
    id: newId('shot'),
    filename: path ? basename(path) : `screenshot-${Date.now()}.png`,
    bytes,
    previewUrl: URL.createObjectURL(new Blob([bytes as BlobPart], { type: 'image/png' })),
  });
}

export const useScreenshotsFeed = (): void =>
  useEffect(() => getBreloPreload()?.onScreenshotDetected?.(shot => void takeScreenshot(shot)), []);
