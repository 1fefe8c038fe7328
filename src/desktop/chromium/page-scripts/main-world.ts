/** Runs in the page before its own scripts: hands it the bridge and keeps it where it is. */
import { askAhead } from '../../../bridge/ask-ahead.ts';
import { createBridge } from '../../../bridge/bridge.ts';
import { IPC } from '../../../shared/channels.ts';
import { connectHost } from './connect-host.ts';
import { guardWindow } from './guard-window.ts';
import { replaceNotifications } from './notifications.ts';
import { isOurPage } from './own-page.ts';
import { NOTIFY, type NotificationEnd } from './wire.ts';

if (isOurPage()) {
  const wire = connectHost();
  // The page's first act is to read the configuration. The demo must not.
  const isDemo = new URLSearchParams(location.search).has('demo');
  const bridge = createBridge(isDemo ? wire : askAhead(wire, IPC.configGet));
  Object.freeze(bridge.call);
  Object.defineProperty(window, '__breloPreload', { value: Object.freeze(bridge), enumerable: true });
  guardWindow(url => void bridge.openExternal(url).catch(() => {}));
  replaceNotifications(shown => wire.invoke(NOTIFY, shown) as Promise<NotificationEnd>);
}
