/** Keys and the right button belong to the application: the browser's own answers to them are held back. */
import { isBrowserKey } from './browser-keys.ts';

const TEXT_INPUT = /^(text|search|url|tel|email|password|number)$/;

function isWritable(node: unknown): boolean {
  if (node instanceof HTMLInputElement && !TEXT_INPUT.test(node.type)) return false;
  return node instanceof Element && node.matches(':read-write');
}

const hasSelectedText = (node: unknown): boolean =>
  (node instanceof HTMLInputElement || node instanceof HTMLTextAreaElement) &&
  node.selectionStart !== node.selectionEnd;

/** In a field the browser's menu is one for editing, and on a selection one for copying. */
function menuIsOfUse({ clientX: x, clientY: y, target }: MouseEvent): boolean {
  // A terminal moves its field under the pointer when it hears of the click.
  if ([target, document.elementFromPoint(x, y)].some(isWritable) || hasSelectedText(target)) return true;
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return false;
  return [...selection.getRangeAt(0).getClientRects()].some(
    ({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom,
  );
}

/** Acts on the events of a type, at a moment of its own choice. */
type Listen = <K extends 'keydown' | 'contextmenu'>(type: K, act: (event: WindowEventMap[K]) => void) => void;

export function guardInput(listen: Listen, devTools: boolean): void {
  const rules = { mac: navigator.platform.startsWith('Mac'), devTools };
  listen('keydown', event => {
    // A form that is filled in for the user sends key events without a key.
    if (event.key && isBrowserKey(event, rules)) event.preventDefault();
  });
  listen('contextmenu', event => {
    if (!menuIsOfUse(event)) event.preventDefault();
  });
}
