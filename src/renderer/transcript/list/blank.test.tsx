/*
 * Checks when the net reports a list as blank, and how often. Each element is given a made-up box
 * through its ref, which React sets before the hook's effects run. The hook's timer and frames run
 * in real time, so the tests wait for them.
 */
import { render } from '@testing-library/react';
import { useRef } from 'react';
import { expect, test, vi } from 'vitest';
import { useBlankNet } from './blank.ts';

type Span = [top: number, bottom: number];

const at =
  ([top, bottom]: Span) =>
  (element: HTMLElement | null) => {
    // DOMRect takes a height, not a bottom: [-100, 200] becomes a box 300 high from -100.
    if (element) element.getBoundingClientRect = () => new DOMRect(0, top, 100, bottom - top);
  };

/** A list and its rows below a window of 500 px. */
function List({ span, rows, onBlank }: { span: Span; rows: Span[]; onBlank: () => void }) {
  const list = useRef<HTMLDivElement>(null);
  useBlankNet(list, onBlank);
  return (
    <div data-virtuoso-scroller ref={at([0, 500])}>
      <div
        ref={element => {
          at(span)(element);
          list.current = element;
        }}
      >
        {rows.map(row => (
          <p key={row[0]} ref={at(row)} />
        ))}
      </div>
    </div>
  );
}

test.each<[string, Span, Span[], number]>([
  [
    'rows in sight',
    [-900, 500],
    [
      [-100, 200],
      [200, 500],
    ],
    0,
  ],
  ['no rows', [-900, 500], [], 1],
  [
    'rows only above the window',
    [-900, 500],
    [
      [-900, -500],
      [-500, -200],
    ],
    1,
  ],
  ['a tall card in the place of the list', [-900, -300], [], 0],
  ['a hidden panel', [0, 0], [], 0],
])('%s', async (_, span, rows, times) => {
  const onBlank = vi.fn();
  render(<List span={span} rows={rows} onBlank={onBlank} />);
  // The report comes at the second look at the earliest, since the first has no scrollTop to
  // compare with. The wait after it would show a second report, or one where none is due.
  if (times > 0) await vi.waitFor(() => expect(onBlank).toHaveBeenCalled());
  await new Promise(resolve => setTimeout(resolve, 500));
  expect(onBlank).toHaveBeenCalledTimes(times);
});

test('while it scrolls, its rows may still be on their way', async () => {
  const onBlank = vi.fn();
  const { container } = render(<List span={[-900, 500]} rows={[[-900, -500]]} onBlank={onBlank} />);
  // Moves on faster than the looks follow each other, so each finds another scrollTop and puts the
  // report off.
  const scrolling = setInterval(() => (container.firstElementChild!.scrollTop += 1), 20);
  await new Promise(resolve => setTimeout(resolve, 400));
  expect(onBlank).not.toHaveBeenCalled();
  clearInterval(scrolling);
  await vi.waitFor(() => expect(onBlank).toHaveBeenCalledOnce());
});
