/** Every screen of the overseeing agent. */
import { press, shown, visitEach } from '../../support/visit-screens.ts';

// Walks from the CTO overview to its dashboard and on to its settings, and takes one screen at
// each stop. The first two rows press their own way; the other five start with openCtoSettings and
// differ in the section they press next.
visitEach([
  ["the CTO's conversation", () => press('Open the CTO overview'), () => shown('Move billing to its own')],
  [
    "the CTO's dashboard",
    () => press('Open the CTO overview'),
    () => press('Dashboard'),
    () => shown('I held back'),
  ],
  ["the CTO's settings", openCtoSettings, () => shown('Tool integrations')],
  ['the blackboard', openCtoSettings, () => press(/^Blackboard/), () => shown('Wrong?')],
  ['the profile', openCtoSettings, () => press(/^Profile & rhythm/), () => shown('Usually away')],
  ['the ledger', openCtoSettings, () => press(/^Activity ledger/), () => shown('Load more')],
  ["the CTO's tools", openCtoSettings, () => press(/^Tool integrations/), () => shown('TRACKER_TOKEN')],
]);

async function openCtoSettings() {
  await press('Open the CTO overview');
  await press('Dashboard');
  await press('Open CTO settings & health');
}
