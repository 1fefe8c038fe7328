/**
 * The system's notifications for what the user isn't looking at, and where a click on one leads. The box decides what
 * deserves one.
 */
import { useEffectEvent } from 'react';
import type { DesktopNotifyPayload } from '../../../shared/box-services.ts';
import { closeModals } from '../../foundation/kit/focus-trap.ts';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useSubscriptions } from '../../foundation/subscriptions.ts';
import type { RoutinesView } from '../../routines/routines-root.tsx';
import { resolveSessionOwner } from '../../rules/place.ts';

function askForNotifications(): void {
  if (globalThis.Notification?.permission === 'default') Notification.requestPermission().catch(() => {});
}

function showNotification({ title, body, tag }: DesktopNotifyPayload, onClick: () => void): void {
  try {
    const notification = new Notification(title || 'Brelo UI', { body: body ?? '', tag });
    notification.onclick = () => {
      window.focus();
      if (closeModals()) onClick();
    };
  } catch {
    // The system won't have it, and nothing else can stand in for it.
  }
}

function goToSession(sessionId: string): void {
  const { projects, setActive, ctoSessionId } = useStore.getState();
  const owner = resolveSessionOwner(projects, sessionId);
  if (owner) setActive(owner);
  else if (sessionId === ctoSessionId) raisePageEvent('brelo-open-cto');
}

export function useNotifications({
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

  useSubscriptions(api => {
    askForNotifications();
    return [api.onDesktopNotify?.(notice => notify(notice))];
  });
}
