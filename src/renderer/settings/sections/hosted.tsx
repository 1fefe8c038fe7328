/**
 * The cards of other subjects, in the sections that show them. `GroupCard` and `Zone` each hold an `ErrorBoundary`:
 * a card that stands alone takes a `GroupCard`, several in one take a `Zone` each.
 */
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import type { SettingsSection } from '../../foundation/page-events.ts';
import { AccountsCard } from '../../seats/accounts/accounts-card.tsx';
import { KnowledgeCard } from '../knowledge/knowledge-card.tsx';
import { GroupCard } from '../page-parts.tsx';

interface HostedCardsProps {
  section: SettingsSection;
  /** The card has moved the window elsewhere: closes the settings. */
  onNavigated: () => void;
}

export const HostedCards = (props: HostedCardsProps) => <ErrorBoundary>{cardsOf(props)}</ErrorBoundary>;

function cardsOf({ section, onNavigated }: HostedCardsProps) {
  switch (section) {
    case 'accounts':
      return (
        <GroupCard title="Accounts">
          <AccountsCard />
        </GroupCard>
      );
    case 'models':
      // Place of: <ModelsWeCouldntIdentify /> in an ErrorBoundary, then <GroupCard title="Models"> with a Zone each
      // for ModelsCard, SummaryModelCard, ModelLedgerCard and OptimizerCard.
      return null;
    case 'background':
      // Place of: <GroupCard><BackgroundWorkCard /></GroupCard>
      return null;
    case 'knowledge':
      return (
        <GroupCard title="Shared knowledge">
          <KnowledgeCard onNavigated={onNavigated} />
        </GroupCard>
      );
    case 'secrets':
      // Place of: <SecretsSettings onNavigated={onNavigated} />
      return null;
    default:
      return null;
  }
}
