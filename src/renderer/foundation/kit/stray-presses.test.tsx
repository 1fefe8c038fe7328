import { fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, test, vi } from 'vitest';
import { Button, IconButton } from './buttons.tsx';
import { dropStrayPresses, PRESSES_REPEAT } from './stray-presses.ts';

beforeEach(dropStrayPresses);

const takeKey = (event: { preventDefault(): void }) => event.preventDefault();

test.each([
  ['Enter', 'a text', 3, <textarea key="" />],
  [' ', 'a line', 3, <input key="" />],
  ['Backspace', 'a line', 3, <input key="" onKeyDown={takeKey} />],
  ['Enter', 'a terminal', 3, <textarea key="" {...PRESSES_REPEAT} onKeyDown={takeKey} />],
  ['Escape', 'a terminal', 3, <textarea key="" {...PRESSES_REPEAT} onKeyDown={takeKey} />],
  ['Enter', 'a text that it sends', 1, <textarea key="" onKeyDown={takeKey} />],
  ['Enter', 'a line', 1, <input key="" />],
  ['Escape', 'a text', 1, <textarea key="" />],
])('"%s" held in %s is heard %i times', (key, _, times, field) => {
  const heard = vi.fn();
  render(<form onKeyDown={heard}>{field}</form>);
  for (const repeat of [false, true, true]) fireEvent.keyDown(screen.getByRole('textbox'), { key, repeat });
  expect(heard).toHaveBeenCalledTimes(times);
});

test.each([
  ['a button', 1, (act: () => void) => <Button tone="default" onClick={act} />],
  ['a switch', 2, (act: () => void) => <Button tone="default" ariaPressed={false} onClick={act} />],
  ['an arrow', 2, (act: () => void) => <IconButton label="Next" icon="›" onClick={act} />],
])('a double click on %s acts %i times', async (_, times, draw) => {
  const act = vi.fn();
  render(draw(act));
  await userEvent.dblClick(screen.getByRole('button'));
  expect(act).toHaveBeenCalledTimes(times);
});
