/*
 * Plays a reader's input to a bare element and checks whether TranscriptScroll still follows the
 * tail. Sizes are set by hand and scrolling is a new scrollTop plus a scroll event, so a test
 * decides what the browser would do and in which order. The helpers share one scroller and one
 * scroll, both made anew before each test.
 */
import { fireEvent } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { TranscriptScroll } from './scroll.ts';

let scroll: TranscriptScroll;
let scroller: HTMLElement;

/** 1,000 px of transcript in a window of 400, read at its tail. */
beforeEach(() => {
  scroll = new TranscriptScroll();
  scroller = document.body.appendChild(document.createElement('div'));
  size({ scrollHeight: 1000, clientHeight: 400 });
  scroller.scrollTop = 600;
  // Has to come after the sizes and the position, since attach remembers them to compare the first
  // scroll with. Vitest calls the returned function after the test.
  scroll.attach(scroller);
  return () => scroller.remove();
});

const size = (sizes: object) => {
  for (const [name, value] of Object.entries(sizes)) {
    // Must stay configurable, as a test sets the same size more than once.
    Object.defineProperty(scroller, name, { value, configurable: true });
  }
};
const CLOSED = '<button aria-expanded="false">';
const OPENED = '<button aria-expanded="true">';
/** The last element is pressed, and the transcript gets this height. */
const press = (row: string, scrollHeight: number) => {
  scroller.innerHTML = row;
  // The last element in document order is the innermost one of these rows, such as the link in "p,
  // b, a". That link isn't a direct child of the line that opens, so its press doesn't count as
  // opening.
  fireEvent.click([...scroller.querySelectorAll('*')].at(-1)!);
  size({ scrollHeight });
  scroll.keepToTail();
};
const scrollTo = (top: number) => {
  scroller.scrollTop = top;
  fireEvent.scroll(scroller);
};

test('a turn of the wheel lets go of the tail at once, and coming back takes it up again', () => {
  fireEvent.wheel(scroller, { deltaY: -10 });
  expect(scroll.isFollowing).toBe(false);
  // This way up also ends the wait for a late scroll. Otherwise the step down to 599, so soon
  // after the wheel, would be ignored.
  scrollTo(500);
  scrollTo(599);
  expect(scroll.isFollowing).toBe(true);
});

test.each([
  ['wheel down', () => fireEvent.wheel(scroller, { deltaY: 10 }), true],
  ['PageUp', () => fireEvent.keyDown(scroller, { key: 'PageUp' }), false],
  ['a letter', () => fireEvent.keyDown(scroller, { key: 'a' }), true],
  [
    'contents that shrink',
    () => {
      // With the height changed, going up from 600 to 300 isn't taken for the reader's doing.
      size({ scrollHeight: 900 });
      scrollTo(300);
    },
    true,
  ],
  ['a wheel that only a widget hears', () => scrollTo(300), false],
  [
    'a slow pull at the scroll bar',
    () => {
      // The pull lasts 5 seconds, so letting go can't hang on recent input.
      fireEvent.pointerDown(scroller);
      vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 5000);
      scrollTo(500);
    },
    false,
  ],
  [
    'a wheel where nothing can scroll',
    () => {
      // Just 402 - 400 = 2 px are left to scroll, too few for an upward gesture to count.
      size({ scrollHeight: 402 });
      fireEvent.wheel(scroller, { deltaY: -10 });
    },
    true,
  ],
  [
    'a wheel over a long output',
    () => {
      // An element between the target and the scroller that is itself scrolled down takes the
      // wheel.
      const output = scroller.appendChild(document.createElement('pre'));
      output.scrollTop = 20;
      fireEvent.wheel(output, { deltaY: -10 });
    },
    true,
  ],
  ['a row that is opened', () => press(CLOSED, 1300), false],
  [
    'a row that is opened and closed',
    () => {
      // At 1300 the reader at 600 is 300 short of the tail and is let go. Closing brings the
      // height back to 1000, where 600 is the tail again.
      press(CLOSED, 1300);
      press(OPENED, 1000);
    },
    true,
  ],
  ['a call that is opened by its chevron', () => press('<p data-opens><button>', 1300), false],
  ['a file’s link in a call while the agent writes', () => press('<p data-opens><b><a>', 1300), true],
  ['a row that is closed while the agent writes', () => press(OPENED, 1300), true],
  [
    'an arrow in an answer',
    () => fireEvent.keyDown(scroller.appendChild(document.createElement('textarea')), { key: 'ArrowUp' }),
    true,
  ],
])('%s: still following %s', (_, act, isFollowing) => {
  act();
  expect(scroll.isFollowing).toBe(isFollowing);
});

test('a scroll to the tail that is told only after the key doesn’t take the reader back', () => {
  fireEvent.keyDown(scroller, { key: 'Home' });
  // This scroll doesn't go up and comes right after the key, so it is ignored. The move to 0 is
  // the key's own, and after it a scroll to 600 counts.
  scrollTo(600);
  expect(scroll.isFollowing).toBe(false);
  scrollTo(0);
  scrollTo(600);
  expect(scroll.isFollowing).toBe(true);
});

test('a key leads to the tail, though the agent writes on before the browser gets there', () => {
  fireEvent.keyDown(scroller, { key: 'Home' });
  scrollTo(0);
  // Remembers the tail as 1000 - 400 = 600. Reaching 600 then counts as arriving, though the tail
  // has moved on to 900.
  fireEvent.keyDown(scroller, { key: 'End' });
  size({ scrollHeight: 1300 });
  scrollTo(600);
  expect(scroller.scrollTop).toBe(1300);
  expect(scroll.isFollowing).toBe(true);
});

test.each([
  ['after the wheel', 'scrollend'],
  ['by a press', 'click'],
])('earlier rows that come %s leave the reader where they are', (_, ending) => {
  fireEvent.wheel(scroller, { deltaY: -10 });
  scrollTo(0);
  fireEvent.wheel(scroller, { deltaY: 10 });
  scrollTo(10);
  // Either event forgets the tail that the wheel down was heading for, at 600. Without that, the
  // jump to 2010 made by 2000 px of earlier rows would pass for an arrival.
  scroller.dispatchEvent(new Event(ending));
  size({ scrollHeight: 3000 });
  scrollTo(2010);
  expect(scroll.isFollowing).toBe(false);
});

test('a hidden panel, which has no height, is not at its tail', () => {
  fireEvent.wheel(scroller, { deltaY: -10 });
  scrollTo(100);
  // With no height, position 0 would be the tail by the numbers, so such a scroll must be skipped.
  size({ scrollHeight: 0, clientHeight: 0 });
  scrollTo(0);
  expect(scroll.isFollowing).toBe(false);
});

test('on the way to a row the tail doesn’t hold the reader back', () => {
  scroll.toRow(3);
  // Until the jump ends, scrolls don't change whether it follows. No list is attached here, so the
  // test makes the moves itself.
  scrollTo(599);
  expect(scroll.isFollowing).toBe(false);
  scrollTo(200);
  scroller.dispatchEvent(new Event('scrollend'));
  expect(scroll.isFollowing).toBe(false);
  scroll.toTail();
  expect(scroller.scrollTop).toBe(1000);
});
