/*
 * Renders ModelPicker with a small set of models and reads its three buttons, for the model, the
 * effort and the fast mode. A table goes through the states and compares text and title of each
 * button. The remaining tests click, and check which callback gets the change: settings of a model
 * and the undoing of a routed change each have their own.
 */
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import type { ProviderModel } from '../../shared/chat.ts';
import { ModelPicker, type ModelPickerProps } from './model-picker.tsx';

afterEach(() => vi.unstubAllGlobals());

/**
 * One model for each case of the fast mode: M has a faster twin, the twin knows only the low
 * effort, and Plain has neither twin nor efforts.
 */
const models: ProviderModel[] = [
  { providerID: 'a', id: 'm', name: 'M', variants: [{ id: 'low' }, { id: 'extra-high' }] },
  { providerID: 'a', id: 'm-fast', name: 'M Fast', variants: [{ id: 'low' }] },
  { providerID: 'a', id: 'plain', name: 'Plain' },
];
const m = { providerID: 'a', modelID: 'm' };

/**
 * The callbacks are spies and the props are not updated after a click, so every click in a test
 * starts from the same choice.
 */
function open(props: Partial<ModelPickerProps> = {}) {
  installFake();
  const on = { onSelect: vi.fn(), onSelectEffort: vi.fn(), onRoutedUndone: vi.fn() };
  render(<ModelPicker models={models} modelOverride={null} defaultModel={m} {...on} {...props} />);
  return on;
}
/**
 * In document order: model, effort, fast mode. Further buttons are cut off.
 */
const segments = () => screen.getAllByRole('button').slice(0, 3);

// Each row holds a name, the props, the three texts and the three titles. The fast button has no
// text in any state, so its title alone tells them apart. The effort 'extra-high' reads Extra High
// on the button but keeps its raw form in the title. Under Auto before a first turn the default
// model M is not named, though it is set.
test.each<[string, Partial<ModelPickerProps>, string[], string[]]>([
  [
    'while the models load',
    { models: null },
    ['', '', ''],
    ['Loading models…', 'Loading models…', 'Loading models…'],
  ],
  [
    'the default model',
    {},
    ['M', 'Default', ''],
    ['Pick model for next prompt', 'Pick effort / variant', 'Fast mode off — click for the faster model'],
  ],
  [
    'an effort that the fast twin lacks',
    { modelOverride: { ...m, variant: 'extra-high' } },
    ['M', 'Extra High', ''],
    ['Pick model for next prompt', 'Pick effort / variant', 'No fast mode at extra-high effort'],
  ],
  [
    'a model without efforts',
    { modelOverride: { providerID: 'a', modelID: 'plain' }, labelOverride: 'Pl' },
    ['Pl', 'High', ''],
    [
      'Pick model for next prompt',
      'This model has no effort / variant setting',
      'No fast mode for this model',
    ],
  ],
  [
    'Auto before a first turn',
    { auto: true },
    ['Auto', '', ''],
    ['Pick model for next prompt', 'Loading models…', 'No fast mode for this model'],
  ],
  [
    'Auto with a routed model',
    { auto: true, modelOverride: m, routed: { reason: 'strong at code', incumbent: null } },
    ['◆ Auto · M · routed', 'Default', ''],
    ['Auto · M (a)', 'Pick effort / variant', 'Fast mode off — click for the faster model'],
  ],
])('%s', (_, props, texts, titles) => {
  open(props);
  expect(segments().map(({ textContent }) => textContent)).toEqual(texts);
  expect(segments().map(({ title }) => title)).toEqual(titles);
});

test('effort and fast mode change the model’s own settings, and never the kind of choice', async () => {
  const user = userEvent.setup();
  // Fast mode swaps m for m-fast and keeps the low effort. Default then reports m without a
  // variant, and End with Enter takes the last effort, extra-high. The second and third calls name
  // m again, not m-fast, because the override passed in is still m.
  const { onSelect, onSelectEffort } = open({ modelOverride: { ...m, variant: 'low' } });
  const [, effort, fast] = segments();
  await user.click(fast!);
  await user.click(effort!);
  await user.click(screen.getByRole('option', { name: /Default/ }));
  await user.click(effort!);
  await user.keyboard('{End}{Enter}');
  expect(onSelectEffort.mock.calls).toEqual([
    [{ providerID: 'a', modelID: 'm-fast', variant: 'low' }],
    [m],
    [{ ...m, variant: 'extra-high' }],
  ]);
  // Even the fast twin, a different model id, is reported through onSelectEffort; onSelect stays
  // out of it.
  expect(onSelect).not.toHaveBeenCalled();
  expect(screen.queryByRole('listbox')).toBeNull();
});

test('a change by the router tells its reason and can be taken back', async () => {
  // The incumbent is the model that the undo button offers to keep, here m, hence the a/m in its
  // name.
  const { onRoutedUndone } = open({
    auto: true,
    modelOverride: m,
    routed: { reason: 'cheaper', incumbent: m },
  });
  expect(screen.getByText('cheaper')).toBeTruthy();
  await userEvent.click(screen.getByRole('button', { name: 'undo · keep a/m here' }));
  expect(onRoutedUndone).toHaveBeenCalledOnce();
});
