/**
 * One press does one thing. A key that is still down, or the second half of a double click, was meant for what the
 * first press has since closed, opened or moved away, and reaches nothing.
 */
import type { MouseEvent as ReactMouseEvent } from 'react';
import { topModal } from './focus-trap.ts';
import { isPopoverOpen } from './popover.tsx';
import { hasRestedSince, textFieldAt } from './take-focus.ts';

/** For a place where every press is meant, however quick: a terminal, "Previous" and "Next", a row of chips. */
export const PRESSES_REPEAT = { 'data-presses-repeat': '' };

/** Nobody has read in less what has just come under their pointer. */
const UNREAD_MS = 500;
const UNREAD = 'nobody can have read yet what lies there';

/** When something has come or moved that must be read before it is pressed. */
const changedAt = new WeakMap<Element, number>();

/** Where the pointer is, as the browser last told. */
let pointer: MouseEvent | null = null;
/** What its user knows to lie there. */
let known: ReturnType<typeof lyingAt> = { card: null, control: null };

const lyingAt = (target: Element) => ({
  card: target.closest('[data-read-first]'),
  control: target.closest(`${CONTROL}, label`),
});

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

function hasChangedSince(time: number, target: Element): boolean {
  for (let at: Element | null = target; at; at = at.parentElement)
    if ((changedAt.get(at) ?? Number.NEGATIVE_INFINITY) > time) return true;
  return false;
}

const isKeptUnpressed = ({ key, target }: KeyboardEvent): boolean =>
  key !== 'Escape' &&
  target instanceof Element &&
  // Whoever writes in a field has read it.
  !textFieldAt(target) &&
  hasChangedSince(performance.now() - UNREAD_MS, target);

/** So far a hand moves that means to rest, in px. */
export const TREMOR = 4;

const takesRepeats = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('[data-presses-repeat]') !== null;

/** The browser counts clicks half a second apart as one gesture. With such pauses they may be meant one by one. */
const STEADY_MS = 250;
let isSteady = false;

const isEcho = ({ detail }: { detail: number }): boolean => detail > 1 && !isSteady;

/**
 * For a button that stays where it is, but by the second half of a double click may stand for the next step or the
 * next row.
 */
export const once =
  <Click extends ReactMouseEvent>(onClick?: (event: Click) => unknown) =>
  (event: Click): void => {
    if (!isEcho(event) || takesRepeats(event.currentTarget)) return void onClick?.(event);
    event.preventDefault();
    event.stopPropagation();
  };

const ACTING_KEYS = ['Enter', 'Escape', ' '];
export const CONTROL =
  'button, a, summary, [role="button"], [role="menuitem"], [role="option"], [role="treeitem"], [role="tab"]';

function drop(event: Event, why?: string): void {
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
  let enteredAt = Number.NEGATIVE_INFINITY;
  /** When the last press was an Escape that found a popover or a dialog open. */
  let closedAt = Number.NEGATIVE_INFINITY;
  const onKeyDown = (event: KeyboardEvent) => {
    if (!ACTING_KEYS.includes(event.key) || event.isComposing) return;
    const first = firstPresses.get(event.key);
    // What the first Enter has closed gave the focus back to a text, which the second would send.
    const isSecond = event.timeStamp - enteredAt < STEADY_MS && hasRestedSince(enteredAt);
    if (event.key === 'Enter' && !event.repeat) enteredAt = event.timeStamp;
    const isEscape = event.key === 'Escape';
    const closes = isEscape && (isPopoverOpen() || topModal() !== undefined);
    const isSpare = isEscape && !closes && event.timeStamp - closedAt < UNREAD_MS;
    if (!event.repeat) closedAt = closes ? event.timeStamp : Number.NEGATIVE_INFINITY;
    if (isKeptUnpressed(event)) drop(event, UNREAD);
    else if (event.key === 'Enter' && isSecond) drop(event, 'it ends a double press on something else');
    else if (isSpare) drop(event, 'the one before has closed what lay there');
    else if (!event.repeat) firstPresses.set(event.key, event);
    else if (!first || !mayRepeat(event, first)) drop(event);
  };
  // The next press may go to an input method, and only its repeats come here.
  const onKeyUp = ({ key }: KeyboardEvent) => firstPresses.delete(key);

  let pressed: ReturnType<typeof aimAt> = { control: null, looks: null, repeats: false };
  let pressedAt = 0;
  let releasedAt = 0;
  let scrolledAt = Number.NEGATIVE_INFINITY;
  /** Why the press reaches nothing. */
  let stray: string | undefined;
  /** Where the pointer has pressed, unless its user has moved or scrolled since. */
  let spot: MouseEvent | null = null;
  /** When another control has come there. */
  let cameAt = Number.NEGATIVE_INFINITY;
  const isAtSpot = ({ clientX, clientY }: MouseEvent) =>
    spot !== null && Math.hypot(clientX - spot.clientX, clientY - spot.clientY) <= TREMOR;
  const onMove = (event: MouseEvent) => {
    if (!isAtSpot(event)) spot = null;
    pointer = event;
    known = lyingAt(event.target as Element);
  };
  // The browser also tells of what comes under a pointer that rests.
  const onMouseOver = (event: MouseEvent) => {
    const { card, control } = lyingAt(event.target as Element);
    const rests = event.clientX === pointer?.clientX && event.clientY === pointer.clientY;
    // Whoever moves or scrolls sees where to. A hand that has just pressed only trembles.
    const isSeen = !rests || event.timeStamp - scrolledAt < UNREAD_MS;
    if (isSeen && (card || !isAtSpot(event))) return onMove(event);
    const isOther = control !== null && control !== known.control;
    if (card && (isOther || card !== known.card)) keepPointerOff(card);
    else if (isOther && control.matches(CONTROL)) {
      cameAt = event.timeStamp;
      known = { card, control };
    }
  };
  // A finger rests nowhere, and the browser tells only with its next press what has come there.
  const onTouch = () => {
    spot = null;
    pointer = null;
  };
  const onWheel = (event: WheelEvent) => {
    spot = null;
    scrolledAt = event.timeStamp;
    keepNumber(event);
  };
  const onMouseDown = (event: MouseEvent) => {
    const { detail, timeStamp: now } = event;
    const target = event.target as Element;
    const aim = aimAt(target);
    // The control that was pressed there before is known.
    const isUnread = isAtSpot(event) && now - cameAt < UNREAD_MS && !pressed.control?.contains(target);
    onMove(event);
    spot = event;
    // From the third on, or when a list that moves up brings its like there.
    const isNamesake = aim.control !== pressed.control && aim.looks === pressed.looks;
    isSteady = (detail > 2 && now - pressedAt >= STEADY_MS) || (isNamesake && now - releasedAt >= STEADY_MS);
    pressedAt = now;
    if (!isEcho(event)) pressed = aim;
    const isElsewhere = pressed.control?.contains(target) === false;
    // Of a card that has just slid there the browser may tell only with the press itself.
    const isKept = getComputedStyle(target).pointerEvents === 'none';
    stray = isKept || (isUnread && !isSteady && !aim.repeats) ? UNREAD : undefined;
    // Beneath the last of a row of chips lies something else.
    if (isElsewhere && !(pressed.repeats && aim.repeats)) stray = 'it ends a double click on something else';
    if (stray) drop(event, stray);
  };
  const onClick = (event: MouseEvent) => {
    // One without a count comes from a key.
    if (event.detail === 0) return;
    releasedAt = event.timeStamp;
    if (stray) drop(event);
    // A held button keeps its press, though it may ask for something else by the time it is let go.
    else if (hasChangedSince(pressedAt, event.target as Element)) drop(event, UNREAD);
  };

  const ending = new AbortController();
  const options = { capture: true, signal: ending.signal };
  window.addEventListener('keydown', onKeyDown, options);
  window.addEventListener('keyup', onKeyUp, options);
  window.addEventListener('touchstart', onTouch, { ...options, passive: true });
  window.addEventListener('mousemove', onMove, options);
  window.addEventListener('mouseover', onMouseOver, options);
  window.addEventListener('mousedown', onMouseDown, options);
  window.addEventListener('click', onClick, options);
  window.addEventListener('dblclick', onClick, options);
  window.addEventListener('wheel', onWheel, { ...options, passive: true });
  return () => ending.abort();
}
