/** Keeps app and box in step: their versions, their updates, and the gate while the box upgrades. */

import { useCallback, useEffect, useState } from 'react';
import { reopenEvents } from '../box/events.ts';
import { late } from '../foundation/late.tsx';
import { useStore } from '../foundation/store/store.ts';
import { onLineBack, useSubscriptions } from '../foundation/subscriptions.ts';
import { boxNeedsMajorUpgrade, type CompatibilityCard, useCompatibilityCard } from './compatibility.ts';
import { type UpgradeGateState, useUpgradeGate } from './gate/use-upgrade-gate.ts';
import { UpdateQuestions } from './update-bars.tsx';
import { type UpdateFlows, useUpdateFlows } from './use-update-flows.ts';

/**
 * The dynamic import keeps the gate's code out of the initial load; the then() picks the named
 * component out of the module.
 */
const UpgradeGate = late(() => import('./gate/upgrade-gate.tsx').then(code => code.UpgradeGate));

export interface Upkeep {
  card: CompatibilityCard;
  flows: UpdateFlows;
  gate: UpgradeGateState;
}

/**
 * The order matters: the card's versions feed the flows, and the state of the flows feeds the
 * gate.
 */
export function useUpkeep(): Upkeep {
  const [versionsKey, setVersionsKey] = useState(0);
  // The functional update allows an empty dependency list, so this callback stays the same between
  // renders. Effects here and in useUpdateFlows depend on it; a new function per render would
  // rerun them, raise the key and render again without end.
  const rereadVersions = useCallback(() => setVersionsKey(key => key + 1), []);
  const card = useCompatibilityCard(versionsKey);
  // The box may have been away at the start, or have been updated from another device since.
  useSubscriptions(api => [onLineBack(api, rereadVersions)]);
  const flows = useUpdateFlows({ card, rereadVersions });
  const gate = useUpgradeGate({
    boxNeedsUpgrade: boxNeedsMajorUpgrade({
      clientVersion: card.clientVersion,
      boxVersion: card.serverVersion,
    }),
    boxUpdating: flows.boxUpgrading,
    boxUpdateError: useStore(state => state.updateError?.message ?? null),
    boxUpdateProgress: useStore(state => state.serverUpdateProgress),
    onCleared: () => {
      rereadVersions();
      // Whatever was asked meanwhile was refused.
      reopenEvents();
    },
  });
  useEffect(() => {
    // Runs when the gate is shown and the connection is there, whichever of the two comes second.
    if (gate.visible && gate.connected) rereadVersions();
  }, [gate.visible, gate.connected, rereadVersions]);
  return { card, flows, gate };
}

/**
 * The gate's upgrade button only raises a question, so UpdateQuestions has to be mounted beside
 * the gate for the upgrade to be confirmed and begin.
 */
export const UpkeepDialogs = ({ upkeep: { flows, gate } }: { upkeep: Upkeep }) => (
  <>
    {gate.visible && (
      <UpgradeGate
        view={gate.view}
        onUpgradeBox={flows.askServerUpdate}
        onRetry={gate.retry}
        onRollback={gate.rollback}
      />
    )}
    <UpdateQuestions flows={flows} />
  </>
);
