/**
 * Whoever presses a control beside their text with the mouse goes on in the text: else the next Enter would press the
 * control once more. By keys a control has the focus as everywhere.
 */
import type { MouseEvent, RefObject } from 'react';
import { focusedField, restIn, textFieldAt } from './take-focus.ts';

/** For a control that serves a text elsewhere, or a list by its field: whoever presses it with the mouse writes on. */
export const WRITE_ON = {
  onMouseDown: (event: MouseEvent) => focusedField() && event.preventDefault(),
};

/** For a row of controls by a field: whoever presses between two of them has missed one. */
export const FIELD_ROW = { 'data-field-row': '' };

const PRESSED = 'button, a, summary, label, input, [role="button"], [data-field-row]';

/** An option belongs to its form, which may have an answer of its own. */
const isWrittenAround = (control: Element, part: Element): boolean =>
  ((control.matches('label, input') && control.closest('form')) || part).contains(focusedField());

const labelled = (control: Element): Element | null =>
  control instanceof HTMLLabelElement ? control.control : control;

/** What was pressed may have opened something, and in the field of a chat the key would stop the agent. */
const dropEscape = (event: KeyboardEvent) => event.key === 'Escape' && event.stopPropagation();

/**
 * For what lies around a text field. `home` is the field for those who weren't writing; the panes within keep a focus of
 * their own, since there one reads on by the arrows, Home and End.
 */
export const aroundField = (home?: RefObject<HTMLElement | null>) => ({
  onMouseDown(event: MouseEvent<HTMLElement>) {
    const { currentTarget: part, defaultPrevented } = event;
    const target = event.target as Element;
    const control = target.closest(PRESSED);
    // Whoever has pressed the field since then means its agent.
    home?.current?.removeEventListener('keydown', dropEscape);
    // What is drawn elsewhere passes its events on, too.
    if (!control || defaultPrevented || !part.contains(target) || textFieldAt(labelled(control))) return;
    const isBlank = home?.current?.matches(':focus:placeholder-shown');
    if (isBlank || !isWrittenAround(control, part)) {
      if (!home?.current || !control.closest('[data-pane]')?.contains(part)) return;
      restIn(home.current);
    }
    home?.current?.addEventListener('keydown', dropEscape, { once: true });
    event.preventDefault();
  },
  onClick(event: MouseEvent<HTMLElement>) {
    const { currentTarget: part, defaultPrevented, detail } = event;
    const target = event.target as Element;
    const label = target.closest('label');
    const control = label?.control;
    if (!control || defaultPrevented || detail === 0 || control === target || textFieldAt(control)) return;
    if (!part.contains(label) || !isWrittenAround(label, part)) return;
    // By itself a label gives its control the focus.
    event.preventDefault();
    control.click();
  },
});
