/**
 * When what has the focus is removed, hidden or disabled, the browser drops the focus on the body, where no dialog
 * hears Escape and Tab starts anew. Unless a view has put it somewhere by then, it goes back to where it came from.
 */
import { tabStops, topModal } from './focus-trap.ts';

const REMEMBERED_STOPS = 60;
/** Views that know better move the focus in an effect, and come first. */
const GRACE_MS = 50;

interface Stop {
  /** Until it is removed. */
  element?: HTMLElement;
  /** By which it is known when it has been drawn anew. */
  name: string;
  /** It made way for what it opened. */
  gaveWay?: boolean;
  /** From the inside out, since a removed element doesn't know where it stood. */
  around: HTMLElement[];
}

const nameOf = (element: HTMLElement): string =>
  element.matches('button') ? element.ariaLabel || element.title || element.textContent : '';
/** So many characters tell what a row is about. Further on it may say how long ago something was, which soon changes. */
const ABOUT = 30;

/** How many characters two names begin with alike. */
function likeness(a: string, b: string): number {
  if (a === b) return Number.POSITIVE_INFINITY;
  let at = 0;
  while (at < a.length && a[at] === b[at]) at += 1;
  return at;
}

function stopAt(element: HTMLElement): Stop {
  const around = [];
  for (let at = element.parentElement; at && at !== document.body; at = at.parentElement) around.push(at);
  return { element, name: nameOf(element), around };
}

/** A removed element holds all that was removed with it, such as a whole dialog. */
const letRemovedGo = ({ element, around, ...stop }: Stop): Stop => ({
  ...stop,
  element: element?.isConnected ? element : undefined,
  around: around.filter(at => at.isConnected),
});

const isShown = (element: HTMLElement): boolean =>
  element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert], [data-closing]');
const isUsable = (element: HTMLElement): boolean => isShown(element) && !element.matches(':disabled');

/**
 * Of the places that the focus has been in, the last that still stands. In it, where the user wrote last, or the
 * control that they were on last, or else the place itself. Somebody who clicks is led to no button: they wouldn't see
 * what their next space presses.
 */
function wayBack(trail: Stop[], byPointer: boolean): HTMLElement | undefined {
  const modal = topModal();
  const stands = (element: HTMLElement) => isUsable(element) && (!modal || modal.contains(element));
  const place = trail.map(({ around }) => around.find(at => stands(at) && at.offsetHeight > 0)).find(Boolean);
  if (!place) return modal;
  const controls = tabStops(place).filter(stands);
  const twinOf = ({ name, gaveWay }: Stop) => {
    if (!gaveWay || !name) return undefined;
    const alike = controls.map(control => likeness(nameOf(control), name));
    const most = Math.max(...alike);
    return most >= ABOUT && alike.indexOf(most) === alike.lastIndexOf(most)
      ? controls[alike.indexOf(most)]
      : undefined;
  };
  const visited = trail
    .filter(({ around }) => around.includes(place))
    .flatMap(stop => (stop.element && stands(stop.element) ? stop.element : (twinOf(stop) ?? [])));
  return visited.find(element => element.matches('textarea')) ?? (byPointer ? place : (visited[0] ?? place));
}

/** What is no control holds the focus only until it moves on. A row or a card shows the ring; a whole pane doesn't. */
function restOn(element: HTMLElement): void {
  if (element.tabIndex < 0 && !element.hasAttribute('tabindex')) {
    element.tabIndex = -1;
    element.style.outline = element.offsetHeight > window.innerHeight / 2 ? 'none' : '';
    element.style.outlineOffset = '-2px';
    const leave = () => {
      // The window as a whole may have lost the focus.
      if (document.activeElement === element) return;
      element.removeAttribute('tabindex');
      element.removeEventListener('blur', leave);
    };
    element.addEventListener('blur', leave);
  }
  element.focus({ preventScroll: true });
}

/** Returns a function that stops it. */
export function keepFocus(): () => void {
  /** The latest first. */
  let trail: Stop[] = [];
  /** False once the user has clicked on nothing, perhaps to select a text. */
  let isWanted = false;
  let byPointer = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isLost = () => {
    const focused = document.activeElement as HTMLElement;
    return isWanted && (focused === document.body || !isUsable(focused));
  };
  const recover = () => {
    const next = wayBack(trail, byPointer);
    if (next) restOn(next);
  };
  const check = () => {
    const last = trail[0]?.element;
    // A button that is busy has the focus again when it is done.
    if (isLost() && last && (isUsable(last) || !isShown(last))) recover();
  };
  const checkSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(check, GRACE_MS);
  };
  // What is removed or hidden loses its size.
  const sizes = new ResizeObserver(checkSoon);
  const states = new MutationObserver(checkSoon);

  const onFocusIn = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLElement) || target !== document.activeElement) return;
    if (trail[0]) trail[0].gaveWay = !trail[0].element?.isConnected;
    const stop = stopAt(target);
    const others = trail.filter(({ element }) => element !== target).map(letRemovedGo);
    trail = [stop, ...others.filter(({ around }) => around.length > 0)].slice(0, REMEMBERED_STOPS);
    isWanted = true;
    sizes.disconnect();
    sizes.observe(target);
    states.disconnect();
    for (const element of [target, ...stop.around]) {
      states.observe(element, { attributeFilter: ['disabled', 'inert', 'data-closing'] });
    }
  };
  const onMouseDown = (event: MouseEvent) => {
    byPointer = true;
    setTimeout(() => {
      const last = trail[0]?.element;
      const isLeft = document.activeElement === document.body && last && isUsable(last);
      if (isLeft && !event.defaultPrevented) isWanted = false;
    });
  };
  // A key doesn't wait. A dialog has the keys even after a click beside it.
  const onKeyDown = (event: KeyboardEvent) => {
    byPointer = false;
    if (event.target !== document.body || !(isLost() || topModal())) return;
    if (event.key !== 'Escape' && event.key !== 'Tab') return;
    recover();
    // Elsewhere this Escape, which nobody has aimed, might stop an agent.
    const dialog = document.activeElement?.closest('[role="dialog"]');
    if (!dialog) return;
    event.stopImmediatePropagation();
    if (!document.activeElement?.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
  };

  const ending = new AbortController();
  const options = { capture: true, signal: ending.signal };
  window.addEventListener('focusin', onFocusIn, options);
  window.addEventListener('mousedown', onMouseDown, options);
  window.addEventListener('keydown', onKeyDown, options);
  return () => {
    ending.abort();
    sizes.disconnect();
    states.disconnect();
    clearTimeout(timer);
  };
}
