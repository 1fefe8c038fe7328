/**
 * Keeps the window on its page, and links where the user's browser is. The host stops whatever gets
 * past this; here it is stopped without a flicker.
 */
import { externalUrlOrNull, shouldAllowNavigation } from '../../../shared/outgoing-links.ts';
import { guardInput } from './guard-input.ts';
import { BUILT_ORIGIN } from './wire.ts';

/**
 * Runs after the listeners of the page, so that they see the event as the user caused it: at the end of its
 * way, or where one of them ends that way.
 */
function afterPage<K extends keyof WindowEventMap>(type: K, act: (event: WindowEventMap[K]) => void): void {
  const follow = (event: WindowEventMap[K]) => {
    window.removeEventListener(type, act);
    window.addEventListener(type, act);
    if (type !== 'keydown' && type !== 'contextmenu') return;
    for (const stop of ['stopPropagation', 'stopImmediatePropagation'] as const) {
      event[stop] = () => {
        Event.prototype[stop].call(event);
        // Runs once the listener has returned, and before the browser acts.
        queueMicrotask(() => act(event));
      };
    }
  };
  window.addEventListener(type, follow, true);
}

const editable = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));

export function guardWindow(openOutside: (url: string) => void): void {
  const tryOutside = (address: unknown) => {
    const url = externalUrlOrNull(address);
    if (url !== null) openOutside(url);
  };

  window.navigation.addEventListener('navigate', event => {
    const { destination, downloadRequest } = event;
    if (destination.sameDocument || downloadRequest !== null) return;
    if (!shouldAllowNavigation(window.location.href, destination.url)) event.preventDefault();
  });

  window.open = address => {
    tryOutside(URL.parse(String(address ?? ''), document.baseURI)?.href);
    return null;
  };

  const followLink = (event: MouseEvent) => {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href || link.hasAttribute('download')) return;
    // A right click only asks for the menu.
    if (event.button === 2) return;
    const asks = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!asks && (link.target === '' || link.target === '_self')) return;
    event.preventDefault();
    tryOutside(link.href);
  };
  afterPage('click', followLink);
  afterPage('auxclick', followLink);

  guardInput(afterPage, location.origin !== BUILT_ORIGIN);

  // A file dropped beside a drop zone would replace the page.
  afterPage('dragover', event => {
    const files = event.dataTransfer?.types.includes('Files');
    if (event.defaultPrevented || (!files && editable(event.target))) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  });
}
