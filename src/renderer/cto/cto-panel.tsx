/** The overseeing agent's place in the window: one view at a time, and what outlives them. */
import { memo, useCallback, useEffect, useMemo, useState } from 'react';
import type { CtoState } from '../../shared/box-services.ts';
import { late } from '../foundation/late.tsx';
import { usePageEvent } from '../foundation/page-events.ts';
import { useStore } from '../foundation/store/store.ts';
import { CtoChat } from './conversation/cto-chat.tsx';
import { useAdmission } from './conversation/use-admission.ts';
import { useOverview } from './overview/use-overview.ts';

/**
 * These views are imported on demand, apart from the chat, which is part of this module's own
 * imports.
 */
export const Overview = late(() => import('./overview/overview.tsx').then(code => code.Overview));
const SettingsPages = late(() => import('./settings/settings-pages.tsx').then(code => code.SettingsPages));

/**
 * The last five share `SettingsPages`, which is told which of them to show.
 */
type View = 'chat' | 'overview' | 'settings' | 'ledger' | 'profile' | 'blackboard' | 'tools';

export interface CtoPanelProps {
  /**
   * Null is handed on to the views, which have to cope with it.
   */
  state: CtoState | null;
  /** False while another pane hides it. */
  inFront: boolean;
  onOpenSession: (sessionId: string) => void;
  /** False when no chat is active to show them in. */
  onOpenSecrets: (key?: string) => boolean;
}

/**
 * Windows without a session add nothing. The set is rebuilt only when the projects change, so it
 * can be passed down without being new on each render.
 */
function useKnownSessions(): ReadonlySet<string> {
  const projects = useStore(state => state.projects);
  return useMemo(
    () => new Set(projects.flatMap(({ windows }) => windows.flatMap(each => each.opencodeSessionId ?? []))),
    [projects],
  );
}

export const CtoPanel = memo(function CtoPanel({
  state,
  inFront,
  onOpenSession,
  onOpenSecrets,
}: CtoPanelProps) {
  // Lives as long as the panel, so hiding the pane doesn't lose the view.
  const [view, setView] = useState<View>('chat');
  const { admission } = useAdmission();
  const isChatInSight = inFront && view === 'chat';
  // The admission outlasts the chat view, so it has to be told when nobody sees the chat. The
  // cleanup also runs on unmount; without it the admission would go on believing that the chat is
  // in sight.
  useEffect(() => {
    admission.isInSight = isChatInSight;
    return () => {
      admission.isInSight = false;
    };
  }, [admission, isChatInSight]);
  // Called here and not in `Overview`, so the hook's state survives a switch to another view. Its
  // second argument is true only while the overview can be seen.
  const data = useOverview(state, inFront && view === 'overview');
  const knownSessions = useKnownSessions();
  // Makes a new handler on each call, while `toOverview` below keeps one identity across renders.
  const to = (next: View) => () => setView(next);
  // Turns to the chat from whichever view is open. It doesn't bring the pane itself to the front.
  usePageEvent('brelo-open-cto', to('chat'));
  const toOverview = useCallback(() => setView('overview'), []);

  switch (view) {
    case 'chat':
      return <CtoChat admission={admission} onOpenDashboard={toOverview} />;
    case 'overview':
      return (
        <Overview
          state={state}
          data={data}
          ways={{ inFront, knownSessions, onOpenSession, onOpenSecrets, onOpenLedger: to('ledger') }}
          onOpenChat={to('chat')}
          onOpenSettings={to('settings')}
        />
      );
    // `setView` is passed as it is, so these pages can lead to any view, the chat included.
    default:
      return (
        <SettingsPages
          view={view}
          onView={setView}
          state={state}
          onOpenSession={onOpenSession}
          openableSessions={knownSessions}
        />
      );
  }
});
