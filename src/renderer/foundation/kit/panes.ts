/**
 * F6 leads from one part of the window to the next, and Shift+F6 back: on the way Tab stops at every button of the
 * sidebar and the transcript. A program in a terminal may have a use for the key. Out of there it takes Ctrl as well.
 */
import { tabStops, topModal } from './focus-trap.ts';

/** For a part of the window that F6 stops at. One that holds others only counts while those are away. */
export const PANE = { 'data-pane': '' };

/** A card that asks for leave has the focus itself: on its first button the next key would give it. */
const ENTRANCE = 'textarea, [role="tree"][tabindex], [data-read-first][tabindex]';

/** The field that one writes in, or a tree, or else whatever comes first but a splitter, which the arrows would move. */
function wayInto(pane: HTMLElement): HTMLElement | undefined {
  if (pane.tabIndex >= 0) return pane;
  const entrances = [...pane.querySelectorAll<HTMLElement>(ENTRANCE)];
  return (
    entrances.find(element => element.checkVisibility()) ??
    tabStops(pane).find(stop => !stop.matches('[role="separator"]'))
  );
}

function panesInSight(): HTMLElement[] {
  const panes = [...document.querySelectorAll<HTMLElement>('[data-pane]')].filter(
    pane => pane.checkVisibility() && !pane.closest('[inert]') && wayInto(pane),
  );
  return panes.filter(pane => !panes.some(other => other !== pane && pane.contains(other)));
}

/** Returns a function that stops it. */
export function stepThroughPanes(): () => void {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'F6' || event.altKey || event.metaKey || event.defaultPrevented) return;
    const from = document.activeElement!;
    // Behind a dialog or a menu nothing may take the focus.
    if (topModal() || from.closest('body > [role]')) return;
    event.preventDefault();
    const side = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
    const panes = panesInSight();
    if (event.shiftKey) panes.reverse();
    const next = panes.find(pane => !pane.contains(from) && from.compareDocumentPosition(pane) & side);
    const pane = next ?? panes[0];
    const way = pane && wayInto(pane);
    // A tree hands the focus on to one of its rows, and may itself be higher than what shows of it.
    way?.focus({ preventScroll: way.role === 'tree' });
  };
  // Bubbling, so that the terminal can keep the key.
  window.addEventListener('keydown', onKeyDown);
  return () => window.removeEventListener('keydown', onKeyDown);
}
