import { useEffect, useEffectEvent, useInsertionEffect, useRef } from 'react';
import { holdWindowWhile } from '../unsent.ts';

const FOCUSABLE_SELECTOR = [
  ...['button', 'input', 'select', 'textarea'].map(control => `${control}:not(:disabled, [hidden])`),
  'a[href]:not([hidden])',
  '[tabindex]:not([tabindex="-1"], [hidden])',
].join();
/** A dialog may give its heading the first focus, so that it is read out before the controls. */
const INITIAL_FOCUS_SELECTOR = `${FOCUSABLE_SELECTOR}, h2[tabindex]`;

export const firstFocusable = (container: Element): HTMLElement | null =>
  container.querySelector<HTMLElement>(FOCUSABLE_SELECTOR);

export const MODAL = '[aria-modal="true"]';

/** Those that lie higher stand later in the document. */
const openModals = (): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>(MODAL)].filter(modal => !modal.closest('[data-closing]'));
export const topModal = (): HTMLElement | undefined => openModals().at(-1);

/** Marks one that only its user may close, since what is under way in it would be lost; or what is under way in it. */
export const STAYS = { 'data-stays': '' };
const mustStay = (modal: HTMLElement): boolean =>
  modal.matches('[data-stays]') || modal.querySelector('[data-stays]') !== null;

// A key or a secret is kept nowhere but in its field.
holdWindowWhile(() => document.querySelector(':is(input, textarea)[data-stays]') !== null);

const closers = new WeakMap<Element, () => void>();

/**
 * For whoever goes elsewhere by a key: nothing may go on unseen beneath a dialog or a palette, so each closes, as by
 * Escape. False when one has to stay. `mayLose` is for what comes before everything else.
 */
export const closeModals = ({ mayLose = false } = {}): boolean =>
  openModals()
    .reverse()
    .every(modal => {
      const close = mayLose || !mustStay(modal) ? closers.get(modal) : undefined;
      close?.();
      return close !== undefined;
    });

export const tabStops = (container: Element): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>(FOCUSABLE_SELECTOR)].filter(
    element => element.tabIndex >= 0 && element.checkVisibility?.() !== false,
  );

type TabPress = Pick<KeyboardEvent, 'shiftKey' | 'target'>;

/** Whether Tab would find nothing more in the container. */
export function leavesByTab(
  { shiftKey, target }: TabPress,
  container: Element,
  stops = tabStops(container),
): boolean {
  const ahead = shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  return !stops.some(stop => (target as Node).compareDocumentPosition(stop) & ahead);
}

function wrapTab(event: KeyboardEvent, container: HTMLElement): void {
  if (event.key !== 'Tab' || event.defaultPrevented) return;
  const innerDialog = (event.target as Element).closest('[role="dialog"]');
  if (innerDialog && innerDialog !== container && container.contains(innerDialog)) return;
  const stops = tabStops(container);
  if (!stops.length || !leavesByTab(event, container, stops)) return;
  event.preventDefault();
  stops.at(event.shiftKey ? -1 : 0)?.focus();
}

/**
 * While active, keeps the keyboard's focus in the container, and gives it back to the opener afterwards. A modal without
 * `onClose` has to stay.
 */
export function useFocusTrap(container: HTMLElement | null, active: boolean, onClose?: () => void): void {
  const opener = useRef<Element | null>(null);
  const close = useEffectEvent(() => onClose?.());
  const mayClose = onClose !== undefined;
  useEffect(() => {
    if (!container || !mayClose) return;
    closers.set(container, () => close());
    return () => void closers.delete(container);
  }, [container, mayClose]);
  // Runs before anything in the new dialog can take the focus.
  useInsertionEffect(() => {
    if (active) opener.current = document.activeElement;
  }, [active]);

  useEffect(() => {
    if (!active || !container) return;
    // So that a click on its text leaves the focus in it.
    container.tabIndex = -1;
    if (!container.contains(document.activeElement)) {
      // Another dialog, closing for this one, may just have given the focus back to its own opener.
      opener.current = document.activeElement;
      (container.querySelector<HTMLElement>(INITIAL_FOCUS_SELECTOR) ?? container).focus();
    }
    const onKeyDown = (event: KeyboardEvent) => wrapTab(event, container);
    container.addEventListener('keydown', onKeyDown);
    // What takes the focus behind the dialog, such as a chat that has just loaded, gets it afterwards.
    const onFocusIn = ({ target, relatedTarget }: FocusEvent) => {
      const taker = target as HTMLElement;
      if (container.contains(taker) || !taker.closest(`#root, ${MODAL}`) || topModal() !== container) return;
      opener.current = taker;
      const last = relatedTarget as HTMLElement | null;
      (last && container.contains(last) ? last : (firstFocusable(container) ?? container)).focus();
    };
    document.addEventListener('focusin', onFocusIn);
    return () => {
      container.removeEventListener('keydown', onKeyDown);
      document.removeEventListener('focusin', onFocusIn);
      // Whoever has taken the focus meanwhile keeps it.
      const focused = document.activeElement;
      if (focused && focused !== document.body && !container.contains(focused)) return;
      if (opener.current?.isConnected) (opener.current as HTMLElement).focus();
    };
  }, [container, active]);
}
