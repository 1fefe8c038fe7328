/** What the host does beside the page, from the page's first finished load until it quits. */
import type { ServiceContext, Services } from '../context.ts';
import { startCapExecutor } from '../plugins/executor.ts';
import { startDesktopNotifications, startServerUpdateForwarder } from './forwarders.ts';
import { startDesktopPresence } from './presence.ts';
import { startScreenshotDetector } from './screenshots.ts';
import { startUpdateChecks } from './updates.ts';

export { wireUpdater } from './updates.ts';

export function startServices(context: ServiceContext): Services {
  const { shell, config } = context;
  const stopScreenshots = startScreenshotDetector(context);
  const stops = [
    stopScreenshots,
    startDesktopPresence(context),
    startDesktopNotifications(context),
    startServerUpdateForwarder(context),
    startCapExecutor(config, { platform: shell.platform, home: shell.paths.home, env: process.env }).stop,
    startUpdateChecks(shell),
  ];
  return {
    stopScreenshots,
    stop: () => {
      for (const stop of stops) stop();
    },
  };
}
