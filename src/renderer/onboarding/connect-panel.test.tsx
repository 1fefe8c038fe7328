/*
 * Renders the card with hand-made models to check two behaviours of its own: when the log folds or
 * unfolds, and how a command within a hint is marked up. Passing new props to the same mounted
 * card stands for the progress of an install.
 */
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { ConnectPanel } from './connect-panel.tsx';
import type { ConnectPanelModel, PanelLog } from './connect-panel-model.ts';

const model: ConnectPanelModel = {
  status: null,
  details: { kind: 'hint', text: 'Run `brelo pair` on the server.' },
  log: null,
  actions: ['cancel'],
  targetCollapsed: false,
};

const panel = (log: PanelLog | null, lines = ['[1/6] Checking the box']) => (
  <ConnectPanel
    state={{ ...model, log }}
    target={null}
    targetSummary={null}
    logLines={lines}
    onAction={() => {}}
  />
);

test('the log opens and closes with the install, and otherwise as the user wants', async () => {
  // Builds a new object on each call, as deriving the model does. The user's "Hide" must survive
  // the second render, which shows that the log settings are compared by content and not by
  // identity.
  const running = () => ({ defaultOpen: true, showCopyDiagnostics: false });
  const isOpen = () => screen.queryByText('[1/6] Checking the box') !== null;
  const { rerender } = render(panel(running()));
  expect(isOpen()).toBe(true);
  await userEvent.click(screen.getByRole('button', { name: 'Hide', expanded: true }));
  rerender(panel(running(), ['[1/6] Checking the box', '[2/6] Download release']));
  expect(isOpen()).toBe(false);
  rerender(panel({ defaultOpen: true, showCopyDiagnostics: true }));
  expect(isOpen()).toBe(true);
  rerender(panel({ defaultOpen: false, showCopyDiagnostics: false }));
  expect(isOpen()).toBe(false);
});

// The backticks in the hint's text turn into a code element.
test('a command in a hint is code', () => {
  render(panel(null));
  expect(screen.getByText('brelo pair').tagName).toBe('CODE');
});
