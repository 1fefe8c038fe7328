/*
 * Checks how a chat provider's id leads to a view, and how that view is made whole.
 */
import { expect, test } from 'vitest';
import type { ProviderView } from '../../shared/box-services.ts';
import { allSeats } from './places.ts';
import { selectProviderView } from './seat-choice.ts';

test("a snapshot's word on a provider holds over the fixed names, and gaps in a view are closed", () => {
  const views = [
    {
      provider: 'claude',
      accounts: [null, { id: 'x' }, { seats: [{ id: 'a' }] }],
    } as unknown as ProviderView,
  ];
  expect(allSeats(selectProviderView(views, [], 'anthropic'))).toEqual([{ id: 'a', windows: [] }]);
  // The snapshot maps anthropic to other, which has no view, so the claude view is not used
  // instead.
  expect(
    selectProviderView(views, [{ provider: 'other', providerIDs: ['anthropic'], windows: [] }], 'anthropic'),
  ).toBeNull();
});
