/**
 * One press does one thing. A key that is still down, or the second half of a double click, was meant for what the
 * first press has since closed, opened or moved away, and reaches nothing.
 */
import type { MouseEvent as ReactMouseEvent } from 'react';

/** For a place where every press is meant, however quick: a terminal, "Previous" and "Next", a row of chips. */
export const PRESSES_REPEAT = { 'data-presses-repeat': '' };

/** Nobody has read in less what has just come under their pointer. */
const UNREAD_MS = 500;
const UNREAD = 'nobody can have read yet what it asks';

/** When something has come or moved that must be read before it is pressed. */
const changedAt = new WeakMap<Element, number>();

/** Where the pointer is, as the browser last told. */
let pointer: MouseEvent | null = null;
/** What its user knows to lie there. */
let known: Element | null = null;

const lyingAt = (target: EventTarget | null) =>
  (target as Element).closest(`${CONTROL}, label, [data-read-first]`);

function keepPointerOff(element: Element): void {
  // No style's animation: those stand still for whoever wants less motion.
  const keeping = element.animate?.({ pointerEvents: ['none', 'none'] }, 2 * UNREAD_MS);
  setTimeout(() => {
    keeping?.finish();
    if (!element.isConnected) return;
    // The browser will tell of the element as if it had only now come under the pointer.
    const target = pointer && document.elementFromPoint(pointer.clientX, pointer.clientY);
    if (target && element.contains(target)) known = lyingAt(target);
  }, UNREAD_MS);
}

/** Until somebody can have read what it asks, a click or a key was meant for what stood in its place. */
export function keepUnpressed(element: Element | null): void {
  if (!element) return;
  changedAt.set(element, performance.now());
  keepPointerOff(element);
}

/** For what asks for leave, or would be hard to undo. */
export const READ_FIRST = { 'data-read-first': '', ref: keepUnpressed };

/** Whoever writes in it has read it. */
const WRITES = 'textarea, input:not([type="radio"], [type="checkbox"])';

function hasChangedSince(time: number, target: Element): boolean {
  for (let at: Element | null = target; at; at = at.parentElement)
    if ((changedAt.get(at) ?? Number.NEGATIVE_INFINITY) > time) return true;
  return false;
}

const isKeptUnpressed = ({ key, target }: KeyboardEvent): boolean =>
  key !== 'Escape' &&
  target instanceof Element &&
  !target.matches(WRITES) &&
  hasChangedSince(performance.now() - UNREAD_MS, target);

/** So far a hand moves that means to rest, in px. */
export const TREMOR = 4;

const takesRepeats = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('[data-presses-repeat]') !== null;

interface Press {
  /** As the browser counts clicks in one spot, less than half a second apart. */
  count: number;
  /** Since the last press, in ms. */
  gap: number;
  /** What lies there now, beside what the first click was meant for. */
  meets: 'the same' | 'its like' | 'another';
  /** It has only just come under a pointer that rests. */
  isUnread: boolean;
}

/** Whoever clicks no more than three times a second means each. */
const STEADY_MS = 330;

/** The second half of a double click echoes the first, or strays to what has taken its place. */
export function judgePress({ count, gap, meets, isUnread }: Press): 'counts' | 'echoes' | 'strays' {
  // The second may be half of a slow double click, unless a list moves up and brings its like.
  if (gap >= STEADY_MS && (count > 2 || meets === 'its like')) return 'counts';
  if (meets === 'the same') return count > 1 ? 'echoes' : 'counts';
  return count > 1 || isUnread ? 'strays' : 'counts';
}

let verdict: ReturnType<typeof judgePress> | null = null;

/**
 * For a button that stays where it is, but by the second half of a double click may stand for the next step or the
 * next row.
 */
export const once =
  <Click extends ReactMouseEvent>(onClick?: (event: Click) => unknown) =>
  (event: Click): void => {
    if (event.detail < 2 || verdict === 'counts') return void onClick?.(event);
    event.preventDefault();
    event.stopPropagation();
  };

const ACTING_KEYS = ['Enter', 'Escape', ' '];
export const CONTROL =
  'button, a, summary, [role="button"], [role="menuitem"], [role="option"], [role="treeitem"], [role="tab"]';

function drop(event: Event, why?: unknown): void {
  if (why) console.info(`[presses] dropped a ${event.type}:`, why);
  event.preventDefault();
  event.stopImmediatePropagation();
}

function mayRepeat({ key, target, shiftKey }: KeyboardEvent, first: KeyboardEvent): boolean {
  if (target !== first.target || !(target instanceof Element)) return false;
  if (takesRepeats(target)) return true;
  // What is left to the browser writes or scrolls.
  if (first.defaultPrevented) return false;
  // Shift may be let go first, and Enter alone would send.
  return key === ' ' || (key === 'Enter' && target.matches('textarea') && shiftKey === first.shiftKey);
}

/** What a press at this element is meant for. */
function aimAt(target: Element) {
  const control = target.closest(CONTROL);
  // In a list they differ only by the name of what they act on: "Unpin Invoices", "Unpin Prices".
  const verb = control?.getAttribute('aria-label')?.split(' ')[0];
  return { control, looks: control && `${verb} ${control.innerHTML}`, repeats: takesRepeats(target) };
}

/** Over a number field that has the focus the browser would count up or down, unseen by somebody who scrolls on. */
function keepNumber({ target }: WheelEvent): void {
  if (!(target instanceof HTMLInputElement) || target.type !== 'number' || target.readOnly) return;
  target.readOnly = true;
  setTimeout(() => (target.readOnly = false));
}

/** Call it before anything else listens. Returns a function that stops it. */
export function dropStrayPresses(): () => void {
  const firstPresses = new Map<string, KeyboardEvent>();
  const onKeyDown = (event: KeyboardEvent) => {
    if (!ACTING_KEYS.includes(event.key) || event.isComposing) return;
    const first = firstPresses.get(event.key);
    if (isKeptUnpressed(event)) drop(event, UNREAD);
    else if (!event.repeat) firstPresses.set(event.key, event);
    else if (!first || !mayRepeat(event, first)) drop(event);
  };
  // The next press may go to an input method, and only its repeats come here.
  const onKeyUp = ({ key }: KeyboardEvent) => firstPresses.delete(key);

  let pressed: ReturnType<typeof aimAt> = { control: null, looks: null, repeats: false };
  let pressedAt = 0;
  /** When its user has scrolled or touched. */
  let lookedAt = Number.NEGATIVE_INFINITY;
  /** Where the pointer has pressed, unless its user has moved or scrolled since. */
  let spot: MouseEvent | null = null;
  /** When another control has come there. */
  let cameAt = Number.NEGATIVE_INFINITY;
  const isAtSpot = ({ clientX, clientY }: MouseEvent) =>
    spot !== null && Math.hypot(clientX - spot.clientX, clientY - spot.clientY) <= TREMOR;
  const onMove = (event: MouseEvent) => {
    if (!isAtSpot(event)) spot = null;
    pointer = event;
    known = lyingAt(event.target);
  };
  // The browser also tells of what comes under a pointer that rests.
  const onMouseOver = (event: MouseEvent) => {
    const met = lyingAt(event.target);
    const card = met?.closest('[data-read-first]');
    const rests = event.clientX === pointer?.clientX && event.clientY === pointer.clientY;
    // Whoever moves, scrolls or touches sees where to. A hand that has just pressed only trembles.
    const isSeen = !rests || event.timeStamp - lookedAt < UNREAD_MS;
    if (isSeen && (card || !isAtSpot(event))) return onMove(event);
    if (!met || met === known) return;
    if (card) keepPointerOff(card);
    else cameAt = event.timeStamp;
  };
  // Of what has come under a finger the browser tells only with its next press.
  const onWheelOrTouch = ({ timeStamp }: Event) => {
    spot = null;
    lookedAt = timeStamp;
  };
  const onMouseDown = (event: MouseEvent) => {
    const { detail: count, timeStamp: now } = event;
    const target = event.target as Element;
    const aim = aimAt(target);
    const isSame = aim.control === pressed.control || pressed.control?.contains(target);
    const press: Press = {
      count,
      gap: now - pressedAt,
      meets: isSame ? 'the same' : aim.looks === pressed.looks ? 'its like' : 'another',
      isUnread: isAtSpot(event) && now - cameAt < UNREAD_MS,
    };
    verdict = aim.repeats && pressed.repeats ? 'counts' : judgePress(press);
    // Of a card that has just slid there the browser may tell only with the press itself.
    if (getComputedStyle(target).pointerEvents === 'none') verdict = 'strays';
    if (verdict === 'strays') drop(event, press);
    if (verdict === 'counts' || count === 1) pressed = aim;
    pressedAt = now;
    onMove(event);
    spot = event;
  };
  const onClick = (event: MouseEvent) => {
    // One without a count comes from a key.
    if (event.detail === 0) return;
    if (verdict === 'strays') drop(event);
    // A held button keeps its press, though it may ask for something else by the time it is let go.
    else if (hasChangedSince(pressedAt, event.target as Element)) drop(event, UNREAD);
  };

  const ending = new AbortController();
  const options = { capture: true, signal: ending.signal };
  window.addEventListener('keydown', onKeyDown, options);
  window.addEventListener('keyup', onKeyUp, options);
  window.addEventListener('touchstart', onWheelOrTouch, { ...options, passive: true });
  window.addEventListener('mousemove', onMove, options);
  window.addEventListener('mouseover', onMouseOver, options);
  window.addEventListener('mousedown', onMouseDown, options);
  window.addEventListener('click', onClick, options);
  window.addEventListener('dblclick', onClick, options);
  window.addEventListener('wheel', onWheelOrTouch, { ...options, passive: true });
  window.addEventListener('wheel', keepNumber, { ...options, passive: true });
  return () => ending.abort();
}
