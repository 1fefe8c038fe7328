/*
 * Hands `changeEach` a table of changes to accounts, seats, providers and models, made through the
 * settings pages. An entry has a title, a function that opens its screen, and a control: `press`
 * makes the change in the page, `shown` reads the outcome there, and `held` reads the same fact
 * from the box's state. Both readings are brought to one form, a label, a count or a boolean, so
 * that they are equal when page and box agree. The finders below the table look into the state
 * anew on each call, so they follow a change without being told of it.
 */
import { keyOf } from '../../box/answers/model-cards.ts';
import { tightPlans } from '../../box/seats.ts';
import {
  box,
  button,
  changeEach,
  labelsOf,
  next,
  openSettings,
  page,
  press,
  region,
  type Screen,
} from '../../support/change-each.ts';

changeEach(tightPlans, [
  [
    'the seat in use',
    openSeats,
    {
      channel: 'accounts:set-active',
      press: () => press('Use this seat'),
      // A region also matches when the text lies deeper within it, so one that encloses the seat
      // would match too. The last in document order is the innermost of such a nest.
      shown: () =>
        page
          .getByRole('region')
          .filter({ has: page.getByText('in use') })
          .last()
          .getAttribute('aria-label'),
      held: () => {
        const { accounts, activeSeatId } = claude();
        // The id in use may belong to a seat of any account, so the seats of all accounts are
        // searched. An id that matches none throws here.
        return accounts.flatMap(({ seats }) => seats).find(({ id }) => id === activeSeatId)!.label;
      },
    },
  ],
  [
    'how seats are chosen',
    openSeats,
    {
      channel: 'accounts:set-mode',
      // Clicks whichever button isn't pressed, so it works from either mode. With mode `auto`,
      // "Automatic" is pressed, "Manual" gets the click, and both readings then give "Manual".
      press: () => seatChoice(false).click(),
      shown: () => seatChoice(true).textContent(),
      held: () => (claude().mode === 'auto' ? 'Automatic' : 'Manual'),
    },
  ],
  [
    "a seat's name",
    openSeats,
    {
      channel: 'accounts:rename',
      press: async () => {
        // The seat is Priya at first, and after a rename it bears a name from `next`, which begins
        // with k. Without the k a second press would find no button.
        await press(/^Rename (Priya|k)/);
        await page.getByRole('textbox', { name: /^Rename / }).fill(next());
        await page.keyboard.press('Enter');
      },
      shown: async () => {
        await leaveEditor();
        return labelsOf(page.getByRole('button', { name: /^Rename (Priya|k)/ }));
      },
      held: () => [`Rename ${claude().accounts[0]!.seats[1]!.label}`],
    },
  ],
  [
    'a seat less',
    async () => {
      const { seats } = claude().accounts[0]!;
      // Each opening adds one more Guest under an id of its own, since a press takes one away. The
      // readings are therefore counts and needn't be 0 or 1.
      seats.push({ ...seats[1]!, id: next(), label: 'Guest' });
      box.push({ kind: 'accounts.updated', payload: {} });
      await openSeats();
    },
    {
      channel: 'accounts:remove-seat',
      press: async () => {
        const remove = region('Guest').last().getByRole('button', { name: 'Remove', exact: true });
        await remove.click();
        await page.mouse.move(0, 0);
        // The locator is resolved again here. The first click wants exactly one match, while
        // `last` allows for a second "Remove" that has come up since.
        await remove.last().click();
      },
      shown: () => region('Guest').count(),
      held: () => claude().accounts[0]!.seats.filter(({ label }) => label === 'Guest').length,
    },
  ],
  [
    "an endpoint's models",
    () => openSettings('Accounts'),
    {
      channel: 'opencode:set-providers',
      press: () => region('Lab server').getByRole('checkbox').first().click(),
      shown: () => region('Lab server').getByRole('checkbox', { checked: true }).count(),
      held: () => box.state.access.endpoints[0]!.enabledModels.length,
    },
  ],
  [
    'a provider less',
    async () => {
      // The press disconnects the provider, so it is connected again at each opening, or there
      // would be no "Disconnect" to click.
      mistral().connected = true;
      await openSettings('Accounts');
    },
    {
      channel: 'opencode:provider-auth',
      press: async () => {
        await region('Mistral').getByRole('button', { name: 'Disconnect' }).click();
        await region('Mistral').getByRole('button', { name: 'Disconnect' }).last().click();
      },
      // Names match as parts of a name and without regard to case, so "Connect" would also find
      // "Disconnect" if it weren't exact.
      shown: () => region('Mistral').getByRole('button', { name: 'Connect', exact: true }).count(),
      held: () => (mistral().connected ? 0 : 1),
    },
  ],
  [
    'the default model',
    () => openSettings('Models'),
    {
      channel: 'models:set-default',
      // Picks a radio that isn't checked, so the default moves to another model each time.
      press: () =>
        page
          .getByRole('radio', { name: /^Make .* the default$/, checked: false })
          .first()
          .click(),
      shown: () =>
        page.getByRole('radio', { name: /^Make .* the default$/, checked: true }).getAttribute('aria-label'),
      held: () => {
        const name = box.state.models.find(({ id }) => id === box.state.defaultModel?.modelID)?.name;
        return `Make ${name} the default`;
      },
    },
  ],
  [
    "a model's name",
    () => openSettings('Models'),
    {
      channel: 'models:set-override',
      press: async () => {
        await page
          .getByRole('button', { name: /^Edit / })
          .last()
          .click();
        await page.getByRole('dialog').getByLabel('Name', { exact: true }).fill(next());
        await page.keyboard.press('Enter');
      },
      shown: async () => {
        await leaveEditor();
        return page
          .getByRole('button', { name: /^Edit / })
          .last()
          .getAttribute('aria-label');
      },
      // The last "Edit" button has to belong to the last model of the state: `press`, `shown` and
      // this line all rely on that order.
      held: () => `Edit ${box.state.models.at(-1)!.name}`,
    },
  ],
  ...(['Main', 'Sub'] as const).map((role): Screen => {
    const availability = () => page.getByRole('checkbox', { name: `${role} availability` }).last();
    return [
      `a model as ${role}`,
      () => openSettings('Models'),
      {
        channel: role === 'Main' ? 'models:set-main' : 'models:set-sub',
        press: () => availability().click(),
        shown: () => availability().isChecked(),
        // The box keeps the models that are not available, so a checked box means that the key is
        // missing from the set. For Main that set is `notMain`.
        held: () => !box.state.modelCards[`not${role}`].has(keyOf(box.state.models.at(-1)!)),
      },
    ];
  }),
]);

/**
 * These constants stand below the table, so the table may use them only within functions that run
 * later. `openSeats` is hoisted and can be passed as it is.
 */
const mistral = () => box.state.access.subscriptions.find(({ id }) => id === 'mistral')!;

const claude = () => box.state.providers.find(({ provider }) => provider === 'claude')!;
const seatChoice = (pressed: boolean) =>
  page.getByRole('group', { name: 'Claude seat choice' }).getByRole('button', { pressed });

async function openSeats() {
  await openSettings('Accounts');
  const seats = button(/^Claude accounts & seats/);
  // The button toggles, so a list that is already open must be left alone.
  if ((await seats.getAttribute('aria-expanded')) === 'false') await seats.click();
}

/** After a failure it stays for another try. */
async function leaveEditor() {
  const cancel = page.getByRole('dialog').getByRole('button', { name: 'Cancel', exact: true });
  // The dialog may close by itself between the look and the click. The click then gives up after a
  // second and the reading goes on.
  if (await cancel.isVisible()) await cancel.click({ timeout: 1000 }).catch(() => {});
}
