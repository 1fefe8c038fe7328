/** What the host does beside the page, from the page's first finished load until it quits. */
import type { Stop } from '../../desktop/api.ts';
import type { ServiceContext, Services } from '../context.ts';
import { startDesktopNotifications, startServerUpdateForwarder } from './forwarders.ts';
import { startDesktopPresence } from './presence.ts';
import { startScreenshotDetector } from './screenshots.ts';
import { startUpdateChecks } from './updates.ts';

export { wireUpdater } from './updates.ts';

/** Their code and its parser are loaded only for those who have switched plugins on. */
function startPlugins({ shell, config }: ServiceContext): Stop {
  if (config().pluginsEnabled !== true) return () => {};
  let stop: Stop | undefined;
  let stopped = false;
  void import('../plugins/executor.ts').then(({ startCapExecutor }) => {
    const machine = { platform: shell.platform, home: shell.paths.home, env: process.env };
    if (!stopped) ({ stop } = startCapExecutor(config, machine));
  });
  return () => {
    stopped = true;
    stop?.();
  };
}

export function startServices(context: ServiceContext): Services {
  const { shell } = context;
  const stopScreenshots = startScreenshotDetector(context);
  const stops = [
    stopScreenshots,
    startDesktopPresence(context),
    startDesktopNotifications(context),
    startServerUpdateForwarder(context),
    startPlugins(context),
    startUpdateChecks(shell),
  ];
  return {
    stopScreenshots,
    stop: () => {
      for (const stop of stops) stop();
    },
  };
}
