/*
 * Drives the resume dialog against a fake box whose list of conversations the test changes midway.
 * It first lets the box decide the selection, then makes a choice by hand, and last applies it
 * with a reply that names a failure.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { UsageResumeView } from '../../../shared/accounts.ts';
import { UsageResumeModal } from './usage-resume-modal.tsx';

/** A conversation for each letter; a capital is armed. */
const viewOf = (letters: string): UsageResumeView => ({
  header: '',
  groups: [
    {
      workspace: 'infra',
      rows: [...letters].map(letter => ({
        conversation: letter.toLowerCase(),
        name: letter.toLowerCase(),
        armed: letter === letter.toUpperCase(),
        isNew: false,
        window: { label: '5-hour', resetsAt: null },
        cost: { reReadTokens: 750, warm: false, label: '' },
      })),
    },
  ],
  coldNote: { one: 'One is cold.', many: '{n} are cold.' },
  emptyText: '',
  hasArmed: true,
  totalCount: letters.length,
});

afterEach(() => vi.unstubAllGlobals());

test('the choice follows the box until the user makes one, and outlives an apply that only partly worked', async () => {
  // Read afresh at each call of usageStoppedView, so a new value shows up at the next read.
  let letters = 'Abc';
  const applied: string[][] = [];
  const onClose = vi.fn();
  const { emit } = installFake({
    usageStoppedView: async () => viewOf(letters),
    async usageStoppedApply({ selected, dryRun }) {
      if (dryRun) return { ok: true, title: `Keep ${selected.join('')}`, canApply: true };
      applied.push(selected);
      return { ok: true, failed: ['b'] };
    },
  });
  const change = (next: string) =>
    act(async () => {
      // Must be set before the event, because the event makes the dialog read the list again.
      letters = next;
      emit('onUsageStoppedUpdated');
    });
  render(<UsageResumeModal open onClose={onClose} />);
  await screen.findByText('Keep a');
  await change('ABc');
  await screen.findByText('Keep ab');
  screen.getByText('2 are cold.');
  screen.getByText(/≈ 1.5k tokens re-read/);

  // Unticking a leaves only b chosen. From here on the box arming c must not alter the selection,
  // so the plan reads "Keep b".
  fireEvent.click(screen.getByLabelText('Resume a'));
  await change('ABC');
  fireEvent.click(await screen.findByText('Keep b'));
  await screen.findByText("Couldn't update.");
  screen.getByText('1 of 3 selected');
  // One real apply went out, with b alone, and the dialog was not closed.
  expect([applied, onClose.mock.calls]).toEqual([[['b']], []]);
});
