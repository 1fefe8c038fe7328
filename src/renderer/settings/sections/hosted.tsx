/**
 * The cards of other subjects, in the sections that show them. `GroupCard` and `Zone` each hold an `ErrorBoundary`:
 * a card that stands alone takes a `GroupCard`, several in one take a `Zone` each.
 */

import { BackgroundWorkCard } from '../../cto/budget/background-work-card.tsx';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import type { SettingsSection } from '../../foundation/page-events.ts';
import { useFirstReads } from '../../foundation/use-first-reads.ts';
import { ModelLedgerCard } from '../../models/cards/ledger-card.tsx';
import { ModelsCard } from '../../models/cards/models-card.tsx';
import { OptimizerCard } from '../../models/cards/optimizer-card.tsx';
import { SummaryModelCard } from '../../models/cards/summary-model-card.tsx';
import { ModelsWeCouldntIdentify, useUnidentifiedModels } from '../../models/cards/unidentified-models.tsx';
import { AccountsCard } from '../../seats/accounts/accounts-card.tsx';
import { SecretsSettings } from '../../secrets/secrets-settings.tsx';
import { KnowledgeCard } from '../knowledge/knowledge-card.tsx';
import { GroupCard, Zone } from '../page-parts.tsx';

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
      return <ModelCards />;
    case 'background':
      return (
        <GroupCard>
          <BackgroundWorkCard />
        </GroupCard>
      );
    case 'knowledge':
      return (
        <GroupCard title="Shared knowledge">
          <KnowledgeCard onNavigated={onNavigated} />
        </GroupCard>
      );
    case 'secrets':
      return <SecretsSettings onNavigated={onNavigated} />;
    default:
      return null;
  }
}

function ModelCards() {
  const unidentified = useUnidentifiedModels();
  // It stands above the others, or not at all.
  const isPlaced = useFirstReads([unidentified]);
  return (
    <>
      <ErrorBoundary>
        <ModelsWeCouldntIdentify {...unidentified} />
      </ErrorBoundary>
      <GroupCard title="Models" hidden={!isPlaced}>
        <Zone>
          <ModelsCard />
        </Zone>
        <Zone>
          <SummaryModelCard />
        </Zone>
        <Zone>
          <ModelLedgerCard />
        </Zone>
        <Zone>
          <OptimizerCard />
        </Zone>
      </GroupCard>
    </>
  );
}
