/*
 * Presses keys and clicks in the inbox palette while `forgeInbox` is answered by the test. The
 * items have no local checkout, so an attempt to begin one ends in a message, and that message is
 * the proof that Enter took effect. The first test holds the list back until the keys have been
 * typed; the others answer at once.
 */
import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { setWindowApi } from '../../foundation/api.ts';
import { InboxPalette } from './inbox-palette.tsx';

/** Nothing can be begun with it, and each way to begin says so in its own words. */
const ITEM = { kind: 'issue', repoKey: 'acme/web', number: 96, title: 'Old plans', label: '', updatedAt: 0 };

// An Enter after a filter waits for the list, with or without Alt. It comes to nothing if no
// filter was typed, if the filter changes afterwards, or if Escape follows.
test.each([
  ['96{Enter}', 'to start a session in.'],
  ['96{Alt>}{Enter}{/Alt}', 'to delegate in.'],
  ['{Enter}', undefined],
  ['9{Enter}6', undefined],
  ['96{Enter}{Escape}', undefined],
])('%s before the list is there: %s', async (keys, told) => {
  let answer = (_: unknown) => {};
  const inbox = new Promise(resolve => {
    answer = resolve;
  });
  setWindowApi({ forgeInbox: () => inbox } as never);
  render(<InboxPalette onClose={() => {}} />);
  await userEvent.keyboard(keys);
  await act(async () => answer({ items: [ITEM] }));
  screen.getByText('Old plans');
  // Cuts the message down to its ending, which tells starting from delegating. Without a message
  // the chain yields undefined, as the table expects.
  expect(screen.queryByText(/^No local checkout/)?.textContent.replace(/.* server /, '')).toBe(told);
});

// 196 contains 96 and comes first, so picking the first match by text would begin the wrong item.
test.each(['96', '#96'])('"%s" means its own item, wherever that stands in the list', async number => {
  const other = { ...ITEM, repoKey: 'acme/shop', number: 196 };
  setWindowApi({ forgeInbox: async () => ({ items: [other, ITEM] }) } as never);
  render(<InboxPalette onClose={() => {}} />);
  await userEvent.keyboard(`${number}{Enter}`);
  expect(await screen.findByText(/^No local checkout of web/)).toBeTruthy();
});

test('an item that was clicked is begun by Enter', async () => {
  setWindowApi({
    forgeInbox: async () => ({ items: [ITEM, { ...ITEM, number: 97, title: 'New plans' }] }),
  } as never);
  render(<InboxPalette onClose={() => {}} />);
  await userEvent.click(await screen.findByText('New plans'));
  await userEvent.keyboard('{Enter}');
  expect(await screen.findByText(/^No local checkout/)).toBeTruthy();
});
