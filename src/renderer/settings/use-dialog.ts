import { useEffect, useEffectEvent, useState } from 'react';
import { useFocusTrap } from '../foundation/kit/focus-trap.ts';

/** An editor that takes Escape itself, or a control whose menu is open. */
const OWNS_ESCAPE =
  '[data-esc-owned], [aria-haspopup][aria-expanded="true"], [role="menu"], [role="listbox"]';

const hasOtherDialog = (root: HTMLElement): boolean =>
  [...document.querySelectorAll('[role="dialog"]')].some(
    other => !other.contains(root) && !other.closest('[data-closing]') && other.checkVisibility?.() !== false,
  );

/** Keeps the focus in the element that takes the returned ref, and closes on an Escape that is nobody else's. */
export function useDialog(onClose: (() => void) | undefined) {
  const [root, setRoot] = useState<HTMLElement | null>(null);
  useFocusTrap(root, true, onClose);

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.isComposing || !root || hasOtherDialog(root)) return;
    if (event.target instanceof Element && event.target.closest(OWNS_ESCAPE)) return;
    event.preventDefault();
    // In the chat beneath, Escape stops the agent.
    event.stopPropagation();
    onClose?.();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    document.addEventListener('keydown', listener, true);
    return () => document.removeEventListener('keydown', listener, true);
  }, []);

  return setRoot;
}
