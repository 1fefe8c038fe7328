/** Stands in for the browser's notifications, which would come from "localhost:1" under the browser's icon. */
import type { NotificationEnd, PageNotification } from './wire.ts';

export function replaceNotifications(
  show: (notification: PageNotification) => Promise<NotificationEnd>,
): void {
  // Taken before the replacement below. Read later, the name would give `OfHost`, and each
  // 'unavailable' end would ask the host once more.
  const OfBrowser = window.Notification;

  class OfHost extends EventTarget {
    static readonly permission = 'granted';
    static readonly requestPermission = async () => OfHost.permission;
    onclick: ((event: Event) => void) | null = null;

    constructor(title: string, { body = '', tag = '' }: NotificationOptions = {}) {
      super();
      // Looks `onclick` up at the click itself, so a handler that the page sets after construction
      // still runs.
      this.addEventListener('click', event => this.onclick?.(event));
      const click = () => this.dispatchEvent(new Event('click'));
      void show({ title: String(title), body: String(body), tag: String(tag) }).then(end => {
        // After 'closed' neither branch applies, and the page hears nothing.
        if (end === 'clicked') click();
        if (end === 'unavailable') new OfBrowser(title, { body, tag }).onclick = click;
      });
    }
  }
  Object.assign(window, { Notification: OfHost });
}
