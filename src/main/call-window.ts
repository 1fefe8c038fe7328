/** The small window of a voice call with the CTO. There is at most one. */
import type { DesktopShell, ShellWindow } from '../desktop/api.ts';
import type { WindowBounds } from '../shared/config.ts';

const DEFAULT_BOUNDS = { width: 380, height: 560 };
const PAGE = { page: 'call.html', title: 'On-call CTO', background: '#0B1020' };

export function createCallWindowController(
  shell: DesktopShell,
  savedBounds: () => WindowBounds | undefined,
  saveBounds: (bounds: WindowBounds) => void,
) {
  /** There from the first moment, so that a double click opens one window. */
  let opened: Promise<ShellWindow> | undefined;
  /** Some desktops give a hidden window a place far off the screen. */
  let isParked = false;

  const remember = (bounds: WindowBounds) => {
    try {
      if (!isParked) saveBounds(bounds);
    } catch {
      // The call goes on without.
    }
  };

  async function open(): Promise<ShellWindow> {
    try {
      const window = await shell.openWindow({ ...PAGE, ...DEFAULT_BOUNDS, bounds: savedBounds() });
      window.onMoved(remember);
      window.onClosed(() => {
        opened = undefined;
      });
      return window;
    } catch (error) {
      opened = undefined;
      throw error;
    }
  }

  /** The user may close the window at any moment. */
  const withWindow = async (act: (window: ShellWindow) => Promise<void>): Promise<void> =>
    opened?.then(act).catch(error => console.warn('[call]', error));

  return {
    show() {
      opened ??= open();
      isParked = false;
      return withWindow(window => window.focus());
    },
    park() {
      isParked = true;
      return withWindow(window => window.hide());
    },
    hangup: () =>
      withWindow(async window => {
        await window.bounds().then(remember, () => {});
        await window.close();
      }),
  };
}
