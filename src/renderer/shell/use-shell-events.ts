import { useEffect } from 'react';
import { openFileFromTranscript, setRightPanel } from '../foundation/explorer-layout.ts';
import {
  EXPLORER_OPEN_EVENT,
  PREVIEW_PATH_EVENT,
  type SettingsSection,
  usePageEvent,
} from '../foundation/page-events.ts';
import type { RoutinesView } from '../routines/routines-root.tsx';

interface ShellEventContext {
  activeSessionId: string | null;
  openSettings: (section: SettingsSection) => void;
  setRoutinesView: (view: RoutinesView) => void;
  setPreviewPath: (path: string) => void;
}

/** What the rest of the page asks of the shell by name. */
export function useShellEvents({
  activeSessionId,
  openSettings,
  setRoutinesView,
  setPreviewPath,
}: ShellEventContext): void {
  usePageEvent('brelo-open-settings', detail => openSettings(detail?.section ?? 'general'));
  usePageEvent('brelo-open-routine', detail => {
    if (detail?.runId) setRoutinesView({ page: 'open-run', runId: detail.runId });
    else if (detail?.id) setRoutinesView({ page: 'routine', id: detail.id });
  });
  usePageEvent('brelo-open-review', () => setRightPanel(activeSessionId, 'artifacts'));
  usePageEvent(EXPLORER_OPEN_EVENT, request => {
    if (request?.owner?.sessionId && request.abs) openFileFromTranscript(request);
  });
  usePageEvent(PREVIEW_PATH_EVENT, detail => {
    if (detail?.path) setPreviewPath(detail.path);
  });
}

/** A file dropped beside a drop zone would otherwise open in place of the page. */
export function useDropGuard(): void {
  useEffect(() => {
    const guard = (event: DragEvent) => {
      if (event.dataTransfer?.types.includes('Files')) event.preventDefault();
    };
    window.addEventListener('dragover', guard);
    window.addEventListener('drop', guard);
    return () => {
      window.removeEventListener('dragover', guard);
      window.removeEventListener('drop', guard);
    };
  }, []);
}
