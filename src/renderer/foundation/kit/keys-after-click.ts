/**
 * Who presses a control with the mouse in the middle of a text goes on in the text: Enter sends, and the arrows move the
 * caret. Only Tab and Escape go on from the control, and in another part of the window the keys that one reads on by.
 * An empty field keeps nobody.
 */
import { CONTROL } from './stray-presses.ts';
import { focusedField, hasWords, textFieldAt } from './take-focus.ts';

/** For a field that saves or closes once it is left, and for a terminal, which has a use for every key. */
export const LEFT_BY_CLICK = { 'data-left-by-click': '' };
const isLeftByClick = (text: Element): boolean => text.closest('[data-left-by-click]') !== null;

/** Where letters have a meaning of their own. */
export const HAS_OWN_KEYS =
  '[role="dialog"], [role="menu"], [role="listbox"], [role="tree"][aria-label="Files"]';

const PRESSED = `${CONTROL}, label, input, [role="separator"]`;
/** Between two controls of a row, in px: whoever presses there has missed one. */
const GAP = 12;

const MODIFIER = /^(Control|Shift|Alt|AltGraph|Meta|CapsLock)$/;

function controlAt({ target, clientX, clientY }: MouseEvent): HTMLElement | null {
  const at = (element: Element | null) => element?.closest<HTMLElement>(PRESSED) ?? null;
  const beside = (by: number) => at(document.elementFromPoint(clientX + by, clientY));
  // Between two links of a text lie words, which can be selected.
  const isRow = () => getComputedStyle(target as Element).display.endsWith('flex');
  const pressed = at(target as Element) ?? (isRow() ? beside(GAP) && beside(-GAP) : null);
  const control = pressed instanceof HTMLLabelElement ? pressed.control : pressed;
  return control?.matches(PRESSED) && !textFieldAt(control) ? control : null;
}

function goesOnFrom(control: Element, text: Element, key: string): boolean {
  const isElsewhere = control.closest('[data-pane]')?.contains(text) === false;
  return (isElsewhere ? /^(Tab|Escape|ArrowUp|ArrowDown|Page.*)$/ : /^(Tab|Escape)$/).test(key);
}

/** Until the next key, which tells where its user goes on. */
let pressed: { control: HTMLElement; text: HTMLElement } | null = null;

/** The control that somebody has clicked in the middle of a text. What it opens may leave them the focus. */
export const clickedInMidText = (): HTMLElement | null =>
  pressed && pressed.text === document.activeElement ? pressed.control : null;

/** Returns a function that stops it. */
export function goOnWriting(): () => void {
  // A disabled control hears no "mousedown", and the browser would take the focus out of the text all the same.
  const onPointerDown = (event: PointerEvent) => {
    const control = (event.target as Element).closest<HTMLElement>(':disabled');
    const text = focusedField();
    if (!control || !text) return;
    event.preventDefault();
    pressed = isLeftByClick(text) ? null : { control, text };
  };
  const onMouseDown = (event: MouseEvent) => {
    pressed = null;
    const text = focusedField();
    if (event.defaultPrevented || !text || !hasWords(text) || isLeftByClick(text)) return;
    const control = controlAt(event);
    // An option belongs to its form, which Enter answers.
    const own = control?.closest(`form, ${HAS_OWN_KEYS}`);
    if (!control || own?.contains(text) === false) return;
    event.preventDefault();
    pressed = { control, text };
  };
  const onClick = (event: MouseEvent) => {
    const control = (event.target as Element).closest('label')?.control;
    if (!control || control !== pressed?.control || control === event.target || event.defaultPrevented)
      return;
    // By itself a label gives its control the focus.
    event.preventDefault();
    control.click();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (!pressed || MODIFIER.test(event.key)) return;
    const { control, text } = pressed;
    pressed = null;
    if (event.target !== text || !goesOnFrom(control, text, event.key)) return;
    control.focus({ preventScroll: true });
    const isAway = document.activeElement !== control;
    // Of what is gone, Escape and the arrows are the text's. Tab would lead to "Send", where a blank sends half a prompt.
    if (isAway && event.key !== 'Tab' && !control.matches(':root :disabled')) return;
    event.stopImmediatePropagation();
    if (isAway || !control.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
  };

  const ending = new AbortController();
  window.addEventListener('pointerdown', onPointerDown, ending);
  // Whoever hears the press before may have led the focus elsewhere.
  window.addEventListener('mousedown', onMouseDown, ending);
  window.addEventListener('click', onClick, ending);
  window.addEventListener('keydown', onKeyDown, { capture: true, signal: ending.signal });
  return () => ending.abort();
}
