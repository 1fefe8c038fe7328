/** The panel's pages behind the gear: the settings, and the drill-downs that lead back to them. */
import type { CtoState } from '../../../shared/box-services.ts';
import { showPausedBanner } from '../cto.ts';
import { BlackboardView } from '../details/blackboard-view.tsx';
import type { EvidenceProps } from '../details/fact-row.tsx';
import { LedgerView } from '../details/ledger-view.tsx';
import { ProfileView } from '../details/profile-view.tsx';
import { ToolIntegrationsView } from '../details/tools-view.tsx';
import { SettingsView } from './settings-view.tsx';

export type SettingsPage = 'settings' | 'ledger' | 'profile' | 'blackboard' | 'tools';

/**
 * The evidence props are taken in for the blackboard alone; the other pages never receive them.
 */
interface SettingsPagesProps extends EvidenceProps {
  view: SettingsPage;
  onView: (view: SettingsPage | 'overview') => void;
  state: CtoState | null;
}

export function SettingsPages({ view, onView, state, ...evidence }: SettingsPagesProps) {
  // Two steps lead out: a drill-down goes back to the settings, and only the settings go back to
  // the overview.
  const onBack = () => onView('settings');
  // There is no default case, as the cases cover the whole SettingsPage union. A page added to the
  // union without a case here would return undefined and show nothing.
  switch (view) {
    case 'ledger':
      return <LedgerView onBack={onBack} />;
    case 'profile':
      return <ProfileView onBack={onBack} />;
    case 'blackboard':
      return <BlackboardView onBack={onBack} {...evidence} />;
    case 'tools':
      return <ToolIntegrationsView onBack={onBack} />;
    case 'settings':
      // The settings page gets callbacks and not onView itself, so the names of the views stay in
      // this switch. Before the state has come, pausedAt is null.
      return (
        <SettingsView
          paused={showPausedBanner(state)}
          pausedAt={state?.pausedAt ?? null}
          onBack={() => onView('overview')}
          onLedger={() => onView('ledger')}
          onProfile={() => onView('profile')}
          onBlackboard={() => onView('blackboard')}
          onTools={() => onView('tools')}
        />
      );
  }
}
