/*
 * Checks that ticking a checkbox beside a text leaves the focus in the text.
 */
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { aroundField } from './around-field.ts';

// The click bubbles through both wrappers. Were each to pass it on to the checkbox, the second
// would untick it again.
test('a box is ticked once by its label, also where one text has two places around it', async () => {
  render(
    <div {...aroundField()}>
      <div {...aroundField()}>
        <textarea />
        <label>
          <input type="checkbox" /> worktree
        </label>
      </div>
    </div>,
  );
  await userEvent.type(screen.getByRole('textbox'), 'Half a sentence');
  await userEvent.click(screen.getByText('worktree'));
  expect(screen.getByRole('checkbox')).toHaveProperty('checked', true);
  expect(document.activeElement).toBe(screen.getByRole('textbox'));
});
