import { type FocusEvent, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { clickedInMidText } from '../../foundation/kit/keys-after-click.ts';

const isNowhere = (focused: Element | null) =>
  focused === document.body || Boolean(focused?.closest('[inert]'));

/**
 * The explorer's keys need the focus inside it. It takes the focus when the user opens or expands it, keeps it when
 * the focused part goes, as the viewer does with each file, and hands it back when it closes.
 */
export function usePanelFocus(
  panel: RefObject<HTMLElement | null>,
  { open, expanded, takesFocus }: { open: boolean; expanded: boolean; takesFocus?: boolean },
) {
  const cameFrom = useRef<HTMLElement | null>(null);
  const holdsFocus = useRef(false);
  const isInField = useRef(false);

  useLayoutEffect(() => {
    const element = panel.current!;
    const focused = document.activeElement;
    if (!open) return;
    if (!element.contains(focused) && focused instanceof HTMLElement) cameFrom.current = focused;
    const field = element.querySelector('input');
    const clicked = isNowhere(focused) ? null : clickedInMidText();
    // Whoever clicks a path goes on with their sentence. The explorer's own button leads to its filter, if there is one.
    const goesOn = clicked !== null && (!field || clicked.matches('a'));
    if (takesFocus && !goesOn) (field ?? element).focus({ preventScroll: true });
  }, [panel, open, takesFocus]);

  useEffect(() => {
    const focused = document.activeElement;
    if (open && isNowhere(focused) && (expanded || holdsFocus.current)) {
      // Another folder has a filter of its own.
      const field = isInField.current ? panel.current?.querySelector('input') : null;
      (field ?? panel.current)?.focus({ preventScroll: true });
    }
    if (!open && holdsFocus.current) cameFrom.current?.focus({ preventScroll: true });
  });

  return {
    onFocus: ({ target, relatedTarget }: FocusEvent) => {
      isInField.current = target.matches('input');
      const isFromChat = relatedTarget instanceof HTMLElement && !holdsFocus.current;
      if (isFromChat && !panel.current?.contains(relatedTarget)) cameFrom.current = relatedTarget;
      holdsFocus.current = true;
    },
    onBlur: ({ relatedTarget }: FocusEvent) => {
      holdsFocus.current = Boolean(panel.current?.contains(relatedTarget));
    },
  };
}
