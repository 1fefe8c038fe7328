/*
 * Draws a palette over plain strings and drives it from the keyboard, to pin down which index a
 * pick reports and when the palette closes. openPalette holds the query and the selection as an
 * owner would, and hands back the onClose mock so that a test can watch the end from outside.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { PaletteRow, PaletteShell } from './palette-shell.tsx';

function openPalette(items: string[], onPick: (index: number) => unknown = () => undefined) {
  const onClose = vi.fn();
  const Palette = () => {
    const [query, setQuery] = useState('');
    const [sel, setSel] = useState(0);
    return (
      <PaletteShell
        label="Commands"
        query={query}
        setQuery={setQuery}
        itemCount={items.length}
        sel={sel}
        setSel={setSel}
        onPick={onPick}
        onClose={onClose}
      >
        {pick =>
          items.map((item, index) => (
            <PaletteRow key={item} selected={index === sel} onPick={() => pick(index)}>
              {item}
            </PaletteRow>
          ))
        }
      </PaletteShell>
    );
  };
  render(<Palette />);
  return onClose;
}

// The selection starts at 0 of three: Up wraps to 2, three Downs come round to 0, and a typed
// letter leaves the arrows working.
test.each([
  ['{ArrowUp}{Enter}', 2],
  ['{ArrowDown}{ArrowDown}{ArrowDown}{Enter}', 0],
  ['a{ArrowDown}{Enter}', 1],
])('%s picks item %i', async (keys, picked) => {
  // False keeps the palette open, so no close timer outlives the test.
  const onPick = vi.fn(() => false);
  openPalette(['a', 'b', 'c'], onPick);
  await userEvent.keyboard(keys);
  expect(onPick).toHaveBeenCalledExactlyOnceWith(picked);
});

test('it closes once, after its end has played, and lets Escape through', () => {
  vi.useFakeTimers();
  const shortcuts = vi.fn();
  window.addEventListener('keydown', shortcuts);
  const onClose = openPalette([]);
  const field = screen.getByRole('textbox');
  // With no items Enter and ArrowDown do nothing; Escape starts the close, and the click on ESC
  // asks for a second one.
  for (const key of ['Enter', 'ArrowDown', 'Escape']) fireEvent.keyDown(field, { key });
  fireEvent.click(screen.getByText('ESC'));
  expect(onClose).not.toHaveBeenCalled();
  // Well past the 100 ms for which the closing palette still stands.
  vi.advanceTimersByTime(1000);
  expect(onClose).toHaveBeenCalledOnce();
  expect(shortcuts.mock.lastCall?.[0].key).toBe('Escape');
  window.removeEventListener('keydown', shortcuts);
  vi.useRealTimers();
});
