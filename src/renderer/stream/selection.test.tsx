/*
 * Tries the selection hook in a small panel that has a transcript, a text outside it and a button
 * as the toolbar. The tests select text, release the pointer and look for the button, whose name
 * shows the quoted block and its position. The second test repeats this for the ways in which a
 * quote goes away.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { useRef } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { useTranscriptSelection } from './selection.ts';

/**
 * One spy stands for both callbacks and isn't reset between tests. The exact count below holds
 * because no other test presses the button.
 */
const quoted = vi.fn();

function Panel({ sessionId = 's' }) {
  const scrollerRef = useRef(null);
  const toolbarRef = useRef(null);
  const { quote, quoteNow } = useTranscriptSelection({
    scrollerRef,
    toolbarRef,
    sessionId,
    onQuote: quoted,
    onQuoteNewSession: quoted,
  });
  return (
    <>
      <div data-testid="transcript" ref={scrollerRef}>
        The ledger is right.
      </div>
      <p data-testid="elsewhere">Elsewhere</p>
      {quote && (
        <button type="button" ref={toolbarRef} onClick={quoteNow}>
          {`${quote.block.trim()} at ${quote.left}, ${quote.top}`}
        </button>
      )}
    </>
  );
}

function select(testId: string) {
  // Selecting alone shows no quote: the hook reads the selection when the pointer is released.
  document.getSelection()!.selectAllChildren(screen.getByTestId(testId));
  fireEvent.pointerUp(screen.getByTestId(testId));
}

beforeEach(() => {
  // A rectangle without width and height would give no quote. Its 20 and 40 come back in the
  // button's name.
  vi.spyOn(Range.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(20, 40, 100, 18));
});

test('what is selected in the transcript can be quoted', () => {
  render(<Panel />);
  select('elsewhere');
  expect(screen.queryByRole('button')).toBeNull();
  select('transcript');
  const toolbar = screen.getByRole('button', { name: '> The ledger is right. at 20, 40' });
  // The press comes before the click, as with a real pointer. If the hook took it for a press
  // elsewhere, the button would be gone.
  fireEvent.pointerDown(toolbar);
  fireEvent.click(toolbar);
  expect(quoted).toHaveBeenCalledExactlyOnceWith('> The ledger is right.\n\n');
  expect(screen.queryByRole('button')).toBeNull();
});

test.each<[string, (panel: ReturnType<typeof render>) => void]>([
  ['a press elsewhere', () => fireEvent.pointerDown(document.body)],
  ['Escape', () => fireEvent.keyUp(document.body, { key: 'Escape' })],
  ['scrolling', () => fireEvent.scroll(screen.getByTestId('transcript'))],
  ['another session', panel => panel.rerender(<Panel sessionId="other" />)],
  [
    'a selection that is gone',
    () => {
      // The event is sent by hand, so the test doesn't depend on when the document itself reports
      // the change.
      document.getSelection()!.removeAllRanges();
      fireEvent(document, new Event('selectionchange'));
    },
  ],
])('%s takes the quote away', (_, act) => {
  const panel = render(<Panel />);
  select('transcript');
  expect(screen.queryByRole('button')).not.toBeNull();
  act(panel);
  expect(screen.queryByRole('button')).toBeNull();
});
