/*
 * Renders the gate from views made by the real `selectGateView`, so that selection and display are
 * tested together. The checks go by roles and visible words.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { initialGateState, selectGateView } from './gate-view.ts';
import { UpgradeGate } from './upgrade-gate.tsx';

/**
 * Shared by all cases and not reset between them, so the call counts below rely on no earlier case
 * pressing a rollback.
 */
const actions = { onUpgradeBox: vi.fn(), onRetry: vi.fn(), onRollback: vi.fn() };

// Step 2 of 5 gives 40. A total of 0 has no share to show, so the bar carries no value, though the
// step line stays. Once the connection is gone, the restart replaces both label and step line. The
// older failure must not show in any of them.
test.each([
  ['half way', { step: 2, total: 5, label: 'Installing' }, true, 'InstallingStep 2 of 5', '40'],
  ['without an end', { step: 0, total: 0, label: '' }, true, 'Updating the box…Step 0 of 0', null],
  ['away', { step: 5, total: 5, label: 'Restarting' }, false, 'Restarting the box…', null],
])('a box that is updated: %s', (_, boxUpdateProgress, connected, words, value) => {
  const view = selectGateView(initialGateState, {
    boxNeedsUpgrade: true,
    boxUpdating: true,
    boxUpdateError: 'an older failure',
    boxUpdateProgress,
    connected,
  });
  render(<UpgradeGate view={view} {...actions} />);
  expect(screen.getByRole('status').textContent).toBe(words);
  expect(screen.getByRole('progressbar').getAttribute('aria-valuenow')).toBe(value);
});

test('a box is rolled back only after the user has said yes', () => {
  const failed = {
    state: 'failed' as const,
    steps: [],
    overall: 0.5,
    etaSeconds: null,
    error: null,
    view: { kind: 'failed', canRollback: true, canRetry: false, retryDisabledReason: 'The disk is full.' },
  };
  const view = selectGateView(
    { ...initialGateState, status: failed },
    {
      boxNeedsUpgrade: false,
      boxUpdating: false,
      boxUpdateError: null,
      boxUpdateProgress: null,
      connected: true,
    },
  );
  render(<UpgradeGate view={view} {...actions} />);
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Retry' }).disabled).toBe(true);
  expect(screen.getByText('The disk is full.')).toBeDefined();

  // The gate's own button opens the question; it doesn't roll back by itself.
  const ask = screen.getByRole('button', { name: 'Roll back' });
  fireEvent.click(ask);
  fireEvent.click(screen.getByRole('button', { name: 'Cancel' }));
  expect(actions.onRollback).not.toHaveBeenCalled();
  fireEvent.click(ask);
  // While the question is open, two buttons bear this name. The last in the document is the one
  // that confirms.
  fireEvent.click(screen.getAllByRole('button', { name: 'Roll back' }).at(-1)!);
  expect(actions.onRollback).toHaveBeenCalledTimes(1);
});
