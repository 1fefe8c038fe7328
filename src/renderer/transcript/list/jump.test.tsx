/*
 * Covers the flash of a row that was jumped to, and the place of the toolbar that offers a quote.
 * The flash tests move a fake clock by hand, and read from the page which rows carry the flash
 * class at that moment.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { createRef } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { flashMessageRow } from './jump.ts';
import { QuoteToolbar } from './quote-toolbar.tsx';

// The wait for a row is polled with setTimeout but ends by performance.now(), so both clocks must
// be faked together.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => void vi.useRealTimers());

const flashing = () => [...document.querySelectorAll('.brelo-message-flash')].map(row => row.id).join(' ');

test('a row flashes once, as soon as it is drawn', () => {
  const view = render(<i id="first" data-message-id="a" />);
  flashMessageRow('a');
  expect(flashing()).toBe('first');
  vi.advanceTimersByTime(1200);
  expect(flashing()).toBe('');

  // The looks fall at 0, 50 and so on to 1000, all in vain. The row is drawn after that and found
  // at 1050, well before the wait ends at 2000.
  flashMessageRow('late');
  vi.advanceTimersByTime(1000);
  view.rerender(<i id="second" data-message-id="late" />);
  vi.advanceTimersByTime(50);
  expect(flashing()).toBe('second');
});

test('a newer jump ends the flash, also one that still looks for its row', () => {
  const view = render(<i id="first" data-message-id="a" />);
  const ends = [flashMessageRow('a'), flashMessageRow('late')];
  for (const end of ends) end();
  expect(flashing()).toBe('');
  view.rerender(<i id="second" data-message-id="late" />);
  vi.advanceTimersByTime(100);
  expect(flashing()).toBe('');
});

// 300 becomes 296, 4 px higher. Places too near an edge or beyond it are held 8 px inside.
test.each([
  [
    { top: 2, left: -30 },
    { top: '8px', left: '8px' },
  ],
  [
    { top: 300, left: 40 },
    { top: '296px', left: '40px' },
  ],
  [
    { top: 9000, left: 9000 },
    { top: `${window.innerHeight - 8}px`, left: `${window.innerWidth - 8}px` },
  ],
])('the quote of a selection at %j is offered inside the window', (place, shown) => {
  const onQuote = vi.fn();
  render(
    <QuoteToolbar
      quote={{ block: '> x\n\n', ...place }}
      toolbarRef={createRef()}
      onQuote={onQuote}
      onQuoteNewSession={() => {}}
    />,
  );
  const { top, left } = screen.getByRole('toolbar', { name: 'Quote selection' }).style;
  expect({ top, left }).toEqual(shown);
  fireEvent.click(screen.getByRole('button', { name: 'Quote' }));
  expect(onQuote).toHaveBeenCalledOnce();
});
