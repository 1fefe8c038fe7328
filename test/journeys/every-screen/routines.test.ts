/** Every screen of the routines. */
import { workday } from '../../box/fixtures.ts';
import { withRoutines } from '../../box/routines-fixture.ts';
import { open, press, shown, visitEach } from '../../support/visit-screens.ts';

// Opens the routines and what hangs on them, and a chat with its schedules and webhooks, which one
// row visits in turn. Unlike a bare table of rows, this call hands visitEach a second argument,
// which puts the workday and then the routines into the same agents.
visitEach(
  [
    ['the routines', openRoutines, () => shown('Activation on Safari fell')],
    ["a routine's page", openRoutines, () => press(/^Weekly bug triage/), () => shown('About this routine')],
    ['a run that asks', openRoutines, () => press(/^Answer$/), () => shown('Routine instructions')],
    ['a new routine', openRoutines, () => press('New routine'), () => shown('Test run now')],
    [
      "a chat's schedules and webhooks",
      () => open('Deploy new billing service'),
      () => press(/^schedules$/),
      () => shown('Tell finance'),
      () => press(/^webhooks$/),
      () => shown('Backfill progress'),
    ],
  ],
  agents => {
    workday(agents);
    withRoutines(agents);
  },
);

async function openRoutines() {
  await press('Open Routines');
}
