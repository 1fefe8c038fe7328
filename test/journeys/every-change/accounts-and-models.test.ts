import { keyOf } from '../../box/answers/model-cards.ts';
import { tightPlans } from '../../box/seats.ts';
import {
  box,
  changeEach,
  openSettings,
  page,
  press,
  region,
  type Screen,
} from '../../support/change-each.ts';

changeEach(tightPlans, [
  [
    'the seat in use',
    async () => {
      await openSettings('Accounts');
      await press(/^Claude accounts & seats/);
    },
    {
      channel: 'accounts:set-active',
      press: () => press('Use this seat'),
      shown: () =>
        page
          .getByRole('region')
          .filter({ has: page.getByText('in use') })
          .last()
          .getAttribute('aria-label'),
      held: () => {
        const { accounts, activeSeatId } = box.state.providers.find(({ provider }) => provider === 'claude')!;
        return accounts.flatMap(({ seats }) => seats).find(({ id }) => id === activeSeatId)!.label;
      },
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
      mistral().connected = true;
      await openSettings('Accounts');
    },
    {
      channel: 'opencode:provider-auth',
      press: async () => {
        await region('Mistral').getByRole('button', { name: 'Disconnect' }).click();
        await region('Mistral').getByRole('button', { name: 'Disconnect' }).last().click();
      },
      shown: () => region('Mistral').getByRole('button', { name: 'Connect', exact: true }).count(),
      held: () => (mistral().connected ? 0 : 1),
    },
  ],
  [
    'the default model',
    () => openSettings('Models'),
    {
      channel: 'models:set-default',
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
  ...(['Main', 'Sub'] as const).map((role): Screen => {
    const availability = () => page.getByRole('checkbox', { name: `${role} availability` }).last();
    return [
      `a model as ${role}`,
      () => openSettings('Models'),
      {
        channel: role === 'Main' ? 'models:set-main' : 'models:set-sub',
        press: () => availability().click(),
        shown: () => availability().isChecked(),
        held: () => !box.state.modelCards[`not${role}`].has(keyOf(box.state.models.at(-1)!)),
      },
    ];
  }),
]);

const mistral = () => box.state.access.subscriptions.find(({ id }) => id === 'mistral')!;
