/** The keyboard in the rail: one row has the focus key, and the document's focus goes with it. */
import { type FocusEvent, type KeyboardEvent, type RefObject, useEffect, useRef } from 'react';
import { flushSync } from 'react-dom';
import { placeOf } from '../../rules/place.ts';
import { showInfo } from './notices.ts';
import type { RailActions } from './rows.tsx';
import type { Rail } from './use-rail.ts';

const NOTHING_TO_CLOSE = "This session isn't open in a window, so there is nothing to close. Open it first.";

interface RailKeysInput {
  container: RefObject<HTMLElement | null>;
  rail: Rail;
  actions: RailActions;
  isRenaming: boolean;
}

export function useRailKeys({ container, rail, actions, isRenaming }: RailKeysInput) {
  const { focusedKey, focusedRow } = rail;
  const focusProps = useFollowedFocus(container, focusedKey, isRenaming);

  const activate = () => {
    if (!focusedRow) return;
    const { project, window, node } = focusedRow;
    if (node) actions.openVirtual(project, node);
    else if (window) actions.activateWindow(placeOf({ project, window }));
    else actions.toggleCollapse(project.tmuxSession);
  };

  const fold = (folded: boolean) => {
    if (focusedRow && !focusedRow.window && !focusedRow.node) {
      rail.setProjectCollapsed(focusedRow.project.tmuxSession, () => folded);
    }
  };

  const rename = () => {
    if (!focusedRow || focusedRow.node || focusedKey?.startsWith('job:')) return;
    const { project, window } = focusedRow;
    const name = project.tmuxSession;
    actions.startRename({ project: name, window: window?.index }, window?.name ?? name);
  };

  const close = () => {
    if (!focusedRow) return;
    const { project, window, node } = focusedRow;
    if (node) showInfo(NOTHING_TO_CLOSE);
    else actions.requestClose({ project: project.tmuxSession, window: window?.index });
  };

  const leaveButton = (button: Element, down: boolean) => {
    const rows = [...(container.current?.querySelectorAll<HTMLElement>('[data-nav-row]') ?? [])];
    const isAbove = (row: Element) =>
      row.contains(button) || row.compareDocumentPosition(button) === Node.DOCUMENT_POSITION_FOLLOWING;
    const above = rows.filter(isAbove).length;
    const isInRow = rows.some(row => row.contains(button));
    const next = down ? above % rows.length : above - (isInRow ? 2 : 1);
    rail.focusAt(next);
    rows.at(next)?.focus();
  };

  const keys = new Map([
    ['ArrowDown', () => rail.moveFocus(1)],
    ['ArrowUp', () => rail.moveFocus(-1)],
    ['ArrowRight', () => fold(false)],
    ['ArrowLeft', () => fold(true)],
    ['Home', rail.focusFirst],
    ['End', rail.focusLast],
    ['Enter', activate],
    [' ', activate],
    ['F2', rename],
    ['ContextMenu', close],
    ['Mod+Delete', close],
    ['Mod+Backspace', close],
  ]);

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, metaKey, ctrlKey, altKey, target } = event;
    // Buttons in the rail have keys of their own. Only the arrows do nothing on one, and nothing else leads to the rows.
    const button = (target as Element).closest('button');
    if (button) {
      const isPlain = !metaKey && !ctrlKey && !altKey;
      if (isPlain && (key === 'ArrowDown' || key === 'ArrowUp')) {
        event.preventDefault();
        leaveButton(button, key === 'ArrowDown');
      }
      return;
    }
    const act = keys.get(key) ?? ((metaKey || ctrlKey) && keys.get(`Mod+${key}`));
    if (!act) return;
    event.preventDefault();
    act();
  };

  /** A click leaves the focus key alone. The next key means the row that was clicked, or whose name is being typed. */
  const onKeyDownCapture = ({ target, currentTarget }: KeyboardEvent) => {
    const row = (target as Element).closest<HTMLElement>('[data-nav-row]');
    if (!row || row.tabIndex === 0 || (target !== row && !(target as Element).matches('input'))) return;
    flushSync(() => rail.focusAt([...currentTarget.querySelectorAll('[data-nav-row]')].indexOf(row)));
  };

  /** Whoever comes by a key goes on from the session in front. */
  const onFocus = ({ target, currentTarget }: FocusEvent) => {
    focusProps.onFocus();
    if (target !== currentTarget || !target.matches(':focus-visible')) return;
    const rows = [...currentTarget.querySelectorAll<HTMLElement>('[data-nav-row]')];
    const selected = rows.findIndex(row => row.ariaSelected === 'true');
    if (selected < 0) return;
    rail.focusAt(selected);
    rows[selected]?.focus();
  };
  return { focusProps: { ...focusProps, onFocus }, keyProps: { onKeyDown, onKeyDownCapture } };
}

/** The document's focus goes where the focus key rests, and comes back when the row or field that had it is gone. */
function useFollowedFocus(
  container: RefObject<HTMLElement | null>,
  focusedKey: string | null,
  isRenaming: boolean,
) {
  const hadFocus = useRef(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these moves the focus or takes it away.
  useEffect(() => {
    const rail = container.current;
    const focused = document.activeElement;
    const isLost = hadFocus.current && focused === document.body;
    if (!rail || !(isLost || rail.contains(focused)) || focused?.matches('input')) return;
    const row = rail.querySelector<HTMLElement>('[role="treeitem"][tabindex="0"]');
    (row ?? (isLost ? rail : null))?.focus({ preventScroll: true });
    row?.scrollIntoView?.({ block: 'nearest' });
  }, [focusedKey, isRenaming]);

  return {
    // An element that is taken out of the page tells nobody that it had the focus.
    onFocus: () => {
      hadFocus.current = true;
    },
    onBlur: () => {
      hadFocus.current = false;
    },
  };
}
