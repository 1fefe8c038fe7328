/*
 * Runs the window listeners of `goOnWriting` through one click on a label, with the focus in a
 * text area that has words.
 */
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, onTestFinished, test } from 'vitest';
import { goOnWriting } from './keys-after-click.ts';

test('a box is ticked once by its label, and its writer goes on in the text', async () => {
  onTestFinished(goOnWriting());
  render(
    <>
      <textarea />
      <label>
        <input type="checkbox" /> worktree
      </label>
    </>,
  );
  await userEvent.type(screen.getByRole('textbox'), 'Half a sentence');
  await userEvent.click(screen.getByText('worktree'));
  // A second toggle from the same click would leave the box unticked.
  expect(screen.getByRole('checkbox')).toHaveProperty('checked', true);
  expect(document.activeElement).toBe(screen.getByRole('textbox'));
});
