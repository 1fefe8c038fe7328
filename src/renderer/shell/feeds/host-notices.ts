/** What reaches the page from this machine: notifications for its user, pair links, and fresh screenshots. */
import { useEffectEvent } from 'react';
import type { DesktopNotifyPayload } from '../../../shared/box-services.ts';
import type { ScreenshotEvent } from '../../../shared/bridge.ts';
import { resolveTransportMode } from '../../../shared/transport.ts';
import { getBreloPreload } from '../../foundation/bridge.ts';
import { clientToken } from '../../foundation/credentials.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useSubscriptions } from '../../foundation/subscriptions.ts';
import { takePairLink } from '../../onboarding/pair-links.ts';
import type { RoutinesView } from '../../routines/routines-root.tsx';
import { newId } from '../../rules/ids.ts';
import { basename } from '../../rules/paths.ts';
import { resolveSessionOwner } from '../../rules/session-owner.ts';

function askForNotifications(): void {
  if (globalThis.Notification?.permission === 'default') Notification.requestPermission().catch(() => {});
}

function showNotification({ title, body, tag }: DesktopNotifyPayload, onClick: () => void): void {
  try {
    const notification = new Notification(title || 'Brelo UI', { body: body ?? '', tag });
    notification.onclick = () => {
      window.focus();
      onClick();
    };
  } catch {
    // The system won't have it, and nothing else can stand in for it.
  }
}

function goToSession(sessionId: string): void {
  const { projects, setActive } = useStore.getState();
  const owner = resolveSessionOwner(projects, sessionId);
  if (owner) setActive(owner.tmuxSession, owner.windowIndex);
}

/** Before the first answer of a paired box, only the page's own token tells that there is one. */
function isOnboarding(): boolean {
  const { onboardingForced, boxToken } = useStore.getState();
  return onboardingForced || resolveTransportMode({ boxToken: clientToken() ?? boxToken }) === 'onboarding';
}

function openPairLink(link: string): void {
  takePairLink(link);
  if (!isOnboarding()) void useStore.getState().relaunchOnboarding();
}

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

export function useHostNotices({
  activeSessionId,
  setRoutinesView,
}: {
  activeSessionId: string | null;
  setRoutinesView: (view: RoutinesView) => void;
}): void {
  const notify = useEffectEvent((notice: DesktopNotifyPayload) => {
    const { tag, sessionId, routineRunId } = notice;
    const permission = globalThis.Notification?.permission;
    console.info('[desktop-notify] received', tag, `perm=${permission}`);
    const isBeforeUser = sessionId && sessionId === activeSessionId && document.hasFocus();
    if (isBeforeUser || permission !== 'granted') return;
    showNotification(notice, () => {
      if (routineRunId) setRoutinesView({ page: 'open-run', runId: routineRunId });
      else if (sessionId) goToSession(sessionId);
    });
  });

  useSubscriptions(0, api => {
    askForNotifications();
    const bridge = getBreloPreload();
    return [
      api.onDesktopNotify?.(notice => notify(notice)),
      bridge?.onPairLink?.(openPairLink),
      bridge?.onScreenshotDetected?.(shot => void takeScreenshot(shot)),
    ];
  });
}
