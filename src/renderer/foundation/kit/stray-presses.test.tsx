/*
 * Sends made-up key and mouse events to small pages and checks which of them still take effect
 * while dropStrayPresses is at work. A press may be stray because it repeats a held key, follows
 * too soon on another, or meets a control that has only just come under the pointer. Refusal shows
 * in two ways: a handler that isn't called, or a fireEvent that returns false because the default
 * was prevented. Where milliseconds decide, several tests set the time by hand, through event
 * timestamps or a mocked clock.
 */
import { cleanup, createEvent, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, test, vi } from 'vitest';
import { Button, IconButton } from './buttons.tsx';
import { dropStrayPresses, keepUnpressed, PRESSES_REPEAT, READ_FIRST } from './stray-presses.ts';
import { restIn } from './take-focus.ts';

beforeEach(dropStrayPresses);

/**
 * Makes a field one that acts on the key itself.
 */
const takeKey = (event: { preventDefault(): void }) => event.preventDefault();

// Three means that the repeats get through as well, one that only the first press does. A held
// Enter may go on writing new lines, but not in a textarea that takes the key for itself.
// PRESSES_REPEAT lifts that for a terminal.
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
  // One fresh press and two repeats; the form hears only what wasn't stopped on the way.
  for (const repeat of [false, true, true]) fireEvent.keyDown(screen.getByRole('textbox'), { key, repeat });
  expect(heard).toHaveBeenCalledTimes(times);
});

test.each([
  ['Shift is let go first', () => {}],
  ['an input method had the first', () => fireEvent.keyUp(screen.getByRole('textbox'), { key: 'Enter' })],
])('a held Enter after a new line is no press of its own when %s', (why, between) => {
  // The row's title decides whether Shift is down, so a changed title can change the test.
  render(<textarea />);
  const field = screen.getByRole('textbox');
  fireEvent.keyDown(field, { key: 'Enter', shiftKey: why.startsWith('Shift') });
  between();
  // False says that the default was prevented, so the held key has no effect of its own in the
  // field.
  expect(fireEvent.keyDown(field, { key: 'Enter', repeat: true })).toBe(false);
});

test('the second half of a double Enter sends no text that the first has led back to', async () => {
  render(
    <>
      <button type="button" onKeyDown={() => restIn(screen.getByRole('textbox'))}>
        High
      </button>
      <textarea />
    </>,
  );
  // Returns whether the press kept its default.
  const enter = (target: Element) => {
    const isHeard = fireEvent.keyDown(target, { key: 'Enter' });
    fireEvent.keyUp(target, { key: 'Enter' });
    return isHeard;
  };
  // The button's handler hands over to the text through restIn; the next Enter comes right after
  // it and is refused.
  enter(screen.getByRole('button'));
  expect(enter(screen.getByRole('textbox'))).toBe(false);
  // A real wait: after 300 ms the same press is taken for a new one.
  await new Promise(resolve => setTimeout(resolve, 300));
  expect(enter(screen.getByRole('textbox'))).toBe(true);
});

test.each([
  ['button', 'Enter', 100, false],
  ['button', ' ', 100, false],
  ['button', 'Enter', 600, true],
  ['textbox', ' ', 100, true],
])('on a card that asks for leave, a %s takes "%s" after %i ms: %s', (role, key, age, isTaken) => {
  // The card is drawn at 1000 and the key comes the row's age later. A button refuses Enter and
  // Space after 100 ms and takes Enter after 600; the text field takes a space at 100 already,
  // since that is typing.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000);
  render(
    <article {...READ_FIRST}>
      <button type="button">Allow once</button>
      <input />
    </article>,
  );
  clock.mockReturnValue(1000 + age);
  expect(fireEvent.keyDown(screen.getByRole(role), { key })).toBe(isTaken);
  clock.mockRestore();
});

// Each letter is a button met in turn. Among rows 100 ms apart only the first click acts; at 285
// and 400 one of the four is dropped. Buttons that share their visible text act on all four at
// 400, and chips marked with PRESSES_REPEAT even at 100.
test.each([
  ['rows', 100, 'abcd', 'a'],
  ['rows', 285, 'abcd', 'acd'],
  ['rows', 400, 'abcd', 'acd'],
  ['rows', 400, 'aaaa', 'aaa'],
  ['namesakes', 100, 'ab', 'a'],
  ['namesakes', 400, 'abcd', 'abcd'],
  ['chips', 100, 'abcd', 'abcd'],
  ['chips', 100, 'az', 'a'],
])('clicks in one spot among %s, %i ms apart, that meet %s act on %s', (kind, gap, met, meant) => {
  let acted = '';
  const button = (name: string) => (
    <Button
      key={name}
      tone="default"
      ariaLabel={kind === 'namesakes' ? `Unpin ${name}` : undefined}
      onClick={() => (acted += name)}
    >
      {kind === 'namesakes' ? 'x' : name}
    </Button>
  );
  render(<div {...(kind === 'chips' && PRESSES_REPEAT)}>{[...'abcd'].map(button)}</div>);
  // Drawn outside the marked group, so a click on z right after one on a chip is dropped.
  render(button('z'));
  for (const [at, name] of [...met].entries()) {
    // The detail is the browser's click count, held at 3 here.
    const [target, detail] = [
      screen.getByRole('button', { name: new RegExp(`${name}$`) }),
      Math.min(at + 1, 3),
    ];
    // The mouse button is held for 80 ms, so with a gap of 285 the next press begins 205 ms after
    // the last click.
    for (const [name, held] of [
      ['mouseDown', 0],
      ['click', 80],
    ] as const) {
      // An own property hides the event's read-only timeStamp, which makes the gaps independent of
      // how fast the test runs.
      const event = createEvent[name](target, { detail });
      fireEvent(target, Object.defineProperty(event, 'timeStamp', { value: at * gap + held }));
    }
  }
  expect(acted).toBe(meant);
});

// A plain button acts on one click of the two, while a switch and an arrow act on both, where a
// second step is meant.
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

/**
 * One x is one spot. A detail of 1 makes the press look like a single click, so the click count
 * can't give a stray one away.
 */
const at = (clientX: number) => ({ clientX, clientY: 5, detail: 1 });

test.each([
  ['rests', () => {}, 0],
  ['has been elsewhere', () => fireEvent.mouseOver(document.body, at(90)), 1],
  ['is a finger', () => fireEvent.touchStart(document.body), 1],
])(
  'a control that comes where the pointer has pressed takes a quick click when that %s',
  (_, meanwhile, times) => {
    const allow = vi.fn();
    const { rerender } = render(<button type="button">Next</button>);
    fireEvent.mouseDown(screen.getByRole('button'), at(5));
    // The new key makes React put another element in the same place instead of changing the old
    // one.
    rerender(
      <button type="button" key="new" onClick={allow}>
        Allow
      </button>,
    );
    meanwhile();
    const button = screen.getByRole('button');
    // A browser sends this too when something new comes under a resting pointer.
    fireEvent.mouseOver(button, at(5));
    fireEvent.mouseDown(button, at(5));
    fireEvent.click(button, at(5));
    expect(allow).toHaveBeenCalledTimes(times);
  },
);

/** At a time in ms. */
const send = (kind: 'mouseDown' | 'mouseOver' | 'click', target: Element, x: number, value: number) =>
  fireEvent(target, Object.defineProperty(createEvent[kind](target, at(x)), 'timeStamp', { value }));

test('what comes where an empty place was pressed takes no quick click', () => {
  const act = vi.fn();
  const { container, rerender } = render(<br />);
  send('mouseDown', container, 5, 0);
  rerender(<button type="button" onClick={act} />);
  const button = screen.getByRole('button');
  send('mouseOver', button, 5, 300);
  // This is 600 ms after the first press, but only 300 after the pointer met the button.
  send('mouseDown', button, 5, 600);
  send('click', button, 5, 680);
  expect(act).not.toHaveBeenCalled();
});

test('a control that came long ago takes a click, though its icon has just been drawn anew', () => {
  const act = vi.fn();
  render(<button type="button">Pin</button>);
  send('mouseDown', screen.getByRole('button'), 5, 0);
  cleanup();
  render(
    <button type="button" onClick={act}>
      <svg data-testid="icon" />
    </button>,
  );
  const button = screen.getByRole('button');
  send('mouseOver', button, 5, 300);
  // Were the icon to count as newly come, the press at 2000 would be only 100 ms after it; the
  // button itself was met 1700 ms before.
  send('mouseOver', screen.getByTestId('icon'), 5, 1900);
  send('mouseDown', button, 5, 2000);
  send('click', button, 5, 2080);
  expect(act).toHaveBeenCalledOnce();
});

test('a card that has been read stays open to the pointer when a control of its own goes', () => {
  const animate = vi.fn();
  // Set before the first drawing, so the single call expected below covers both states of the
  // card. It is deleted ahead of the expectation, so that a failure there leaves nothing behind
  // for other tests.
  Object.assign(Element.prototype, { animate });
  const { rerender } = render(
    <article {...READ_FIRST}>
      <button type="button">Remove</button>
    </article>,
  );
  send('mouseDown', screen.getByRole('button'), 5, 900);
  // React keeps the same article element here; only its content changes.
  rerender(<article {...READ_FIRST}>Start it?</article>);
  send('mouseOver', screen.getByRole('article'), 5, 1000);
  Reflect.deleteProperty(Element.prototype, 'animate');
  expect(animate).toHaveBeenCalledOnce();
});

test('a press that the browser had aimed before a card was kept off the pointer reaches nothing', () => {
  const allow = vi.fn();
  render(<button type="button" onClick={allow} />);
  const button = screen.getByRole('button');
  fireEvent.mouseOver(button, at(5));
  button.style.pointerEvents = 'none';
  // fireEvent sends straight to the element whatever its pointer-events say, like a press that was
  // aimed before the style changed.
  fireEvent.mouseDown(button, at(5));
  fireEvent.click(button, at(5));
  expect(allow).not.toHaveBeenCalled();
});

test('a held press is dropped when its button has come to ask for something else', () => {
  const merge = vi.fn();
  render(
    <button type="button" onClick={merge}>
      Merge
    </button>,
  );
  const button = screen.getByRole('button');
  const click = (meanwhile: () => void) => {
    fireEvent.mouseDown(button, { detail: 1 });
    meanwhile();
    fireEvent.click(button, { detail: 1 });
  };
  // The first press is called off between down and click. The second passes, so keepUnpressed
  // holds for the press under way and not for the next one.
  click(() => keepUnpressed(button.parentElement));
  expect(merge).not.toHaveBeenCalled();
  click(() => {});
  expect(merge).toHaveBeenCalledOnce();
});
