/*
 * Drives the knowledge section of the settings through its rendered controls, against a test box
 * whose state can be read and whose calls can be made to fail. The first three tests follow one
 * user path each: applying a policy, undoing changes, opening the folder. Saves and reads are
 * asynchronous, so each step waits for its text before the box's state is checked. The last two
 * are tables for pure helpers.
 */
import { fireEvent, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openSettings } from '../../../../test/support/open-settings.tsx';
import { dropStrayPresses } from '../../foundation/kit/stray-presses.ts';
import { EXPLORER_OPEN_EVENT, onPageEvent } from '../../foundation/page-events.ts';
import { sharingConfirmText } from './choices.ts';
import { formatChangeTime } from './wording.ts';

const click = async (name: string | RegExp) => userEvent.click(await screen.findByRole('button', { name }));

/** Chooses in a project's group, and presses its Apply. */
async function apply(project: string, label: string, choice: string | RegExp) {
  // Each project has two radio groups with an Apply of their own, so the search is narrowed to the
  // project and then to the label.
  const row = within(await screen.findByRole('group', { name: project }));
  const group = within(row.getByRole('radiogroup', { name: label }));
  await userEvent.click(group.getByRole('radio', { name: choice }));
  await userEvent.click(group.getByRole('button', { name: 'Apply' }));
  return group;
}

test('a choice that reaches further is asked about first, and one that fails stays chosen', async () => {
  const { box, onClose } = await openSettings('knowledge');
  const [infra, marketing] = box.state.settings.knowledge.projects;
  await apply('infra', 'Sharing', 'Private');
  await screen.findByText('Saved infra.');
  expect(infra?.sharing).toBe('private');

  // Marketing starts out private and the default is to share and read, so following the default
  // widens its reach and brings up the question.
  const group = await apply('marketing', 'Sharing', /^Use default/);
  screen.getByText(/learned in marketing will feed the shared knowledge/);
  onTestFinished(dropStrayPresses());
  // fireEvent returns false when a handler has cancelled the event. Confirm takes the focus as it
  // appears, so an Enter still held from Apply would otherwise answer the question at once.
  const heldEnterPresses = fireEvent.keyDown(screen.getByText('Confirm'), { key: 'Enter', repeat: true });
  expect(heldEnterPresses).toBe(false);
  // Escape must close the question alone: the settings stay open, nothing is saved, and the focus
  // goes back to Apply.
  await userEvent.keyboard('{Escape}');
  expect([onClose.mock.calls, screen.queryByText('Confirm'), marketing?.sharing]).toEqual([
    [],
    null,
    'private',
  ]);

  // The save fails once. The first Enter presses the focused Apply and reopens the question, the
  // second presses Confirm.
  box.fail('knowledge:settings-set', 'Invalid-Setting: sharing', 1);
  await userEvent.keyboard('{Enter}{Enter}');
  await screen.findByText("Couldn't save: The box rejected that value.");
  expect(group.getByRole('radio', { checked: true }).getAttribute('aria-label')).toBe(
    'Use default (Share & read)',
  );
  // The same two presses work again, as the failed save left both the choice and the focus on
  // Apply in place.
  await userEvent.keyboard('{Enter}{Enter}');
  await screen.findByText('Saved marketing.');
  // Null is how a project's setting says that it follows the default.
  expect(marketing?.sharing).toBeNull();

  screen.getByText('Acting as Box only. This project has no remote.');
  await apply('marketing', 'Repo rules', 'Pull request');
  expect(screen.queryByText('Confirm')).toBeNull();
});

test('changes come page by page, each once, and are undone in the order that the box asks for', async () => {
  await openSettings('knowledge', box => box.fail('knowledge:changes', 'busy', 1));
  await screen.findByText("Couldn't read recent changes: busy");
  await click('Try again');
  await click('Load more');
  await screen.findByText('Project: marketing');
  expect([screen.getAllByRole('listitem').length, screen.queryByText('Load more')]).toEqual([5, null]);

  // This change has a later one built on it, so the box refuses until Migrations is undone.
  await click(/^Undo: How to restore/);
  await screen.findByText(/^Couldn't undo: the file has changed since\. A later change depends on it/);
  await click(/^Undo: Migrations/);
  await waitFor(() => expect(screen.getAllByText('Undone')).toHaveLength(2));
  await click(/^Undo: How to restore/);
  await waitFor(() => expect(screen.getAllByText('Undone')).toHaveLength(3));
  expect(screen.queryByRole('alert')).toBeNull();
});

test('the folder opens in the chat in front, once it is there', async () => {
  const opened = vi.fn();
  onTestFinished(onPageEvent(EXPLORER_OPEN_EVENT, opened));
  const { box, onClose } = await openSettings('knowledge', box => box.state.files.clear());
  await click('View knowledge');
  await screen.findByText(/^The knowledge folder doesn't exist yet/);
  // A file inside the folder is enough for the box to find the folder.
  box.state.files.set('/home/dev/.brelo/knowledge/a.md', '');
  await click('View knowledge');
  await waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  expect(opened.mock.calls).toMatchObject([[{ abs: '/home/dev/.brelo/knowledge', kind: 'dir' }]]);
});

// Unknown saved values are covered too: moving from one to read-only asks, moving to private
// doesn't.
test.each([
  ['private', 'read-only', true],
  ['share-and-read', 'read-only', false],
  ['something new', 'read-only', true],
  ['something new', 'private', false],
])('from %s to %s asks: %s', (saved, pending, asks) => {
  expect(sharingConfirmText(saved, pending, 'it') !== null).toBe(asks);
});

test.each([
  [-5, 'just now'],
  [59, '59 min ago'],
  [60, '1 h ago'],
  [7 * 1440 - 1, '6 d ago'],
  [7 * 1440, 'Mar 3'],
  [Number.NaN, ''],
])('a change of %d minutes ago reads "%s"', (minutes, text) => {
  // Months count from 0, so this is noon on March 10. Seven full days earlier is March 3, and noon
  // keeps a clock change from shifting the day.
  const now = new Date(2025, 2, 10, 12).getTime();
  expect(formatChangeTime(now - minutes * 60_000, now)).toBe(text);
});
