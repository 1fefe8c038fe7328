/**
 * A press belongs to the control that it began on. While an agent writes, that may move on or be drawn anew before the
 * button is let go, and the browser would give the click to nobody.
 */
import { create } from 'zustand';
import { CONTROL, TREMOR } from './stray-presses.ts';

interface HeldPress {
  element: Element;
  pointer: number;
  x: number;
  y: number;
  isTouch: boolean;
}

let held: HeldPress | null = null;

/** Whoever holds the button for longer may as well see what is new. */
const LONG_PRESS_MS = 1000;

const usePressing = create(() => ({ isPressing: false }));
let waiting: ReturnType<typeof setTimeout> | undefined;

/** For what draws its controls anew: it waits while somebody is pressing one. */
export const useIsPressing = (): boolean => usePressing(({ isPressing }) => isPressing);

const drawAgain = () => usePressing.setState({ isPressing: false });

function letGo(): void {
  held = null;
  clearTimeout(waiting);
  drawAgain();
}

function onDown({ target, button, pointerId, pointerType, clientX, clientY }: PointerEvent): void {
  // The innermost one: a control's label may hear double clicks of its own.
  const element = target as Element;
  const control = element.closest(CONTROL);
  // What takes the pointer for itself follows it anywhere.
  if (!control || button !== 0 || control.hasPointerCapture(pointerId)) return;
  element.setPointerCapture(pointerId);
  held = { element, pointer: pointerId, x: clientX, y: clientY, isTouch: pointerType === 'touch' };
  usePressing.setState({ isPressing: true });
  clearTimeout(waiting);
  waiting = setTimeout(drawAgain, LONG_PRESS_MS);
}

/** Whoever moves away with the button down drags, selects, or has thought better of it. */
function onMove({ pointerId, clientX, clientY }: PointerEvent): void {
  if (held?.pointer !== pointerId || Math.hypot(clientX - held.x, clientY - held.y) <= TREMOR) return;
  if (held.element.hasPointerCapture(pointerId)) held.element.releasePointerCapture(pointerId);
  letGo();
}

/** The click follows the release at once. */
const onUp = () => void setTimeout(letGo);

/**
 * A row that has changed its place in the page was taken out of it for a moment. Then the browser has forgotten the
 * press, and gives no click. After a touch it always gives one.
 */
function onRelease({
  button,
  detail,
  clientX,
  clientY,
  ctrlKey,
  metaKey,
  shiftKey,
  altKey,
}: MouseEvent): void {
  const pressed = held;
  if (button !== 0 || !pressed || pressed.isTouch) return;
  if (pressed.element.hasPointerCapture(pressed.pointer)) return;
  const keys = { ctrlKey, metaKey, shiftKey, altKey };
  const click = { bubbles: true, cancelable: true, composed: true, detail, clientX, clientY, ...keys };
  setTimeout(
    () => pressed.element.isConnected && pressed.element.dispatchEvent(new MouseEvent('click', click)),
  );
}

/** Returns a function that stops it. */
export function holdPresses(): () => void {
  const ending = new AbortController();
  const options = { signal: ending.signal };
  window.addEventListener('pointerdown', onDown, options);
  window.addEventListener('pointermove', onMove, { ...options, capture: true });
  window.addEventListener('pointerup', onUp, { ...options, capture: true });
  window.addEventListener('mouseup', onRelease, { ...options, capture: true });
  window.addEventListener('pointercancel', onUp, { ...options, capture: true });
  return () => ending.abort();
}
