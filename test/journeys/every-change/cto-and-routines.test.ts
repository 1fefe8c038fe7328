/*
 * Hands `changeEach` the changes to the overseeing agent and to one routine, "Daily analytics
 * digest". The first entries go through `openDashboard`, which gives the box something to report
 * and then brings the page to the overview wherever it stood before. The others go through
 * `openRoutine`, which ends on the routine's own page. Where entries differ only in a label or a
 * key, their controls are mapped from a small list. `held` turns the state into the counts,
 * booleans or labels that `shown` reads from the page.
 */
import type { Agents } from '../../box/agents/agents.ts';
import { busyCto, tellCto } from '../../box/cto-desk.ts';
import { workday } from '../../box/fixtures.ts';
import { withRoutines } from '../../box/routines-fixture.ts';
import {
  box,
  button,
  type Control,
  changeEach,
  chat,
  labelsOf,
  next,
  openChat,
  page,
  press,
} from '../../support/change-each.ts';

/**
 * The table needs both: the chat "Price table" comes with the first fixture and the routines with
 * the second.
 */
function workdayWithRoutines(agents: Agents) {
  workday(agents);
  withRoutines(agents);
}

changeEach(workdayWithRoutines, [
  [
    "the overseeing agent's settings",
    async () => {
      await openDashboard();
      await press('Open CTO settings & health');
      await page.getByLabel('Adaptive CTO enabled').waitFor();
    },
    ...(
      [
        ['Adaptive CTO enabled', 'ctoEnabled'],
        ['Push digest to phone', 'ctoDigestPush'],
      ] as const
    ).map(
      ([label, key]): Control => ({
        channel: 'config:update',
        press: () => page.getByLabel(label).click(),
        shown: () => page.getByLabel(label).isChecked(),
        // A key that isn't set counts as off, which is how an unchecked box reads.
        held: () => box.state.config[key] === true,
      }),
    ),
    {
      channel: 'POST /api/cto/pause',
      press: () => press('Pause now'),
      shown: () => button('Pause now').count(),
      // The button is there only while the agent isn't paused, so a paused state stands for a
      // count of 0.
      held: () => (box.state.cto.dot === 'paused' ? 0 : 1),
    },
  ],
  [
    "tonight's plan",
    async () => {
      await openDashboard();
      const plan = button(/tasks queued for tonight/);
      if ((await plan.getAttribute('aria-expanded')) === 'false') await plan.click();
    },
    {
      channel: 'POST /api/cto/tonight',
      press: () => press(/^Move .* later$/),
      shown: () => labelsOf(page.getByRole('button', { name: /^Move .* later$/ })),
      // Labels are compared as a list in order and not as a count. With tasks A and B it is "Move
      // A later", "Move B later", so a task that only changes its place makes a difference.
      held: () => box.state.ctoDesk.tonight.map(({ name }) => `Move ${name} later`),
    },
  ],
  [
    'what the overseeing agent reports and suggests',
    openDashboard,
    ...(
      [
        ['POST /api/cto/cards/dismiss', /^Got it/, 'health'],
        ['POST /api/cto/verdict', /^Dismiss suggestion: Quarantine/, 'flaky-test'],
      ] as const
    ).map(
      ([channel, name, id]): Control => ({
        channel,
        press: () => press(name),
        shown: () => button(name).count(),
        // Each suggestion has one button and one card, so dismissing it takes both counts from 1
        // to 0.
        held: () => box.state.ctoDesk.cards.filter(card => card.id === id).length,
      }),
    ),
  ],
  [
    'a routine that works or rests, and what it remembers',
    async () => {
      // The note has the form that `shown` looks for, "Note k" and a number, so there is something
      // to read before the first edit as well.
      box.state.routines.memory.set(routine().id, `Note ${next()}`);
      await openRoutine('Daily analytics digest');
    },
    {
      channel: 'routines:update',
      press: () => press(/^(Pause|Resume)$/),
      shown: () => button('Pause').count(),
      held: () => (routine().enabled ? 1 : 0),
    },
    {
      channel: 'routines:memory-set',
      press: async () => {
        await press('Edit memory');
        await page.getByLabel('Memory', { exact: true }).fill(`Note ${next()}`);
        await press('Save');
      },
      shown: async () => {
        // What wasn't saved stays in its field.
        if (await page.getByLabel('Memory', { exact: true }).isVisible())
          await button('Cancel').click({ timeout: 1000 });
        return page.getByText(/^Note k\d+$/).allTextContents();
      },
      // Wrapped in a list because the page gives all matching texts. A second note on the page
      // would therefore count as a difference.
      held: () => [box.state.routines.memory.get(routine().id)],
    },
  ],
  [
    'a run of a routine',
    async () => {
      const { routines } = box.state;
      // Takes away this routine's waiting runs, so that the count starts at 0 and "Run now" makes
      // it 1. Runs of other routines, and finished ones, stay.
      routines.runs = routines.runs.filter(
        ({ routineId, status }) => routineId !== routine().id || status !== 'queued',
      );
      await openRoutine('Daily analytics digest');
    },
    {
      channel: 'routines:run-now',
      press: () => press('Run now'),
      shown: () => page.getByRole('option').filter({ hasText: 'Waiting in line' }).count(),
      held: () =>
        box.state.routines.runs.filter(
          ({ routineId, status }) => routineId === routine().id && status === 'queued',
        ).length,
    },
  ],
]);

const routine = () => box.state.routines.routines.find(({ name }) => name === 'Daily analytics digest')!;

async function openDashboard() {
  // The box gets its cards and tasks before the page opens, and again at each opening, since
  // presses use them up.
  busyCto(box.core, chat('Price table'));
  tellCto(box.core);
  await openChat('Price table');
  await press('Open the CTO overview');
  // It opens where it was left.
  const toOverview = button(/^(Back to the CTO overview|Dashboard)$/);
  const inOverview = button('Back to the conversation');
  // Waits for whichever of the two comes, because a look before either is there would say nothing
  // about where the page stands.
  await toOverview.or(inOverview).first().waitFor();
  if (!(await inOverview.isVisible())) await toOverview.first().click();
}

async function openRoutine(name: string) {
  await openChat('Price table');
  await press('Open Routines');
  // Tied to the start only, since the button's label may go on after the name.
  await press(new RegExp(`^${name}`));
  await page.getByRole('option', { name: /^About this routine/ }).click();
}
