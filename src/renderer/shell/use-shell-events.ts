/*
 * Turns named page events into calls on the shell, and keeps dropped files from replacing the
 * page. An event that needs an id or a path is passed over when it comes without one.
 */
import { useEffect } from 'react';
import { openFileFromTranscript } from '../foundation/explorer-file.ts';
import {
  EXPLORER_OPEN_EVENT,
  PREVIEW_PATH_EVENT,
  type PreviewRequest,
  type SettingsSection,
  settingsSectionOf,
  usePageEvent,
} from '../foundation/page-events.ts';
import { setRightPanel } from '../foundation/right-panel.ts';
import type { RoutinesView } from '../routines/routines-root.tsx';

interface ShellEventContext {
  activeSessionId: string | null;
  openSettings: (section: SettingsSection) => void;
  openCto: () => void;
  setRoutinesView: (view: RoutinesView) => void;
  setPreview: (file: PreviewRequest) => void;
}

/** What the rest of the page asks of the shell by name. */
export function useShellEvents({
  activeSessionId,
  openSettings,
  openCto,
  setRoutinesView,
  setPreview,
}: ShellEventContext): void {
  usePageEvent('brelo-open-settings', detail => openSettings(settingsSectionOf(detail?.section)));
  usePageEvent('brelo-open-cto', openCto);
  // A run goes before its routine: with both runId and id the run opens, and with neither nothing
  // does.
  usePageEvent('brelo-open-routine', detail => {
    if (detail?.runId) setRoutinesView({ page: 'open-run', runId: detail.runId });
    else if (detail?.id) setRoutinesView({ page: 'routine', id: detail.id });
  });
  // The session may be null here, and is passed on as it is.
  usePageEvent('brelo-open-review', () => setRightPanel(activeSessionId, 'artifacts'));
  usePageEvent(EXPLORER_OPEN_EVENT, request => {
    if (request?.owner?.sessionId && request.abs) openFileFromTranscript(request);
  });
  usePageEvent(PREVIEW_PATH_EVENT, detail => {
    if (detail?.path) setPreview(detail);
  });
}

/** A file dropped beside a drop zone would otherwise open in place of the page. */
export function useDropGuard(): void {
  useEffect(() => {
    // Made inside the effect, so that the cleanup removes the very function that was added.
    // Dragged text has no 'Files' type and keeps its usual behaviour.
    const guard = (event: DragEvent) => {
      if (event.dataTransfer?.types.includes('Files')) event.preventDefault();
    };
    // Both events are needed: a cancelled dragover lets the window take the drop, and a cancelled
    // drop stops the browser from opening the file.
    window.addEventListener('dragover', guard);
    window.addEventListener('drop', guard);
    return () => {
      window.removeEventListener('dragover', guard);
      window.removeEventListener('drop', guard);
    };
  }, []);
}
