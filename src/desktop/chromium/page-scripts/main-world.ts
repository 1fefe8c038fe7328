/** Runs in the page before its own scripts: hands it the bridge and keeps it where it is. */
import { createBridge } from '../../../bridge/bridge.ts';
import { connectHost } from './connect-host.ts';
import { guardWindow } from './guard-window.ts';
import { isOurPage } from './own-page.ts';

if (isOurPage()) {
  const bridge = createBridge(connectHost());
  Object.freeze(bridge.call);
  Object.defineProperty(window, '__breloPreload', { value: Object.freeze(bridge), enumerable: true });
  guardWindow(url => void bridge.openExternal(url).catch(() => {}));
}
