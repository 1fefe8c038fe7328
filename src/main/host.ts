/** The host's life: one instance, its window, the services behind it, and their end. */

import { setTimeout as sleep } from 'node:timers/promises';
import type { DesktopShell, ShellWindow } from '../desktop/api.ts';
import { IPC } from '../shared/channels.ts';
import { BAKED_CHANNEL, channelConfig, resolveChannel } from '../shared/release-channels.ts';
import { desktopHttpClientSeed } from '../shared/transport.ts';
import { configPath, HostConfig } from './config.ts';
import type { Notify, ServiceContext, Services } from './context.ts';
import { registerInstallerHandlers } from './installer/handlers.ts';
import { isDemo, mainWindowOptions } from './main-window.ts';
import { registerHandlers } from './operations.ts';
import { keepPairing } from './pairing.ts';

/** What works beside the page. Tests put their own in its place. */
export interface HostParts {
  wireUpdater(shell: DesktopShell, send: Notify): void;
  startServices(context: ServiceContext): Services;
}

export interface Host {
  quit(): Promise<void>;
  /** Settles when the host has nothing left to do. */
  readonly ended: Promise<void>;
}

/** When the system asks its user for the keyring's password, the window says so after this long. */
const UNLOCK_MS = 3000;

/** `argv` is what follows the program's own name on the command line. */
export async function startHost(shell: DesktopShell, argv: string[], parts: HostParts): Promise<Host> {
  const channel = channelConfig(resolveChannel(shell.packaged, BAKED_CHANNEL));
  shell.configure({
    userDataDir: channel.userDataDir,
    appName: channel.appName,
    appId: channel.builderAppId ?? channelConfig('prod').builderAppId ?? '',
  });
  const config = new HostConfig(configPath(shell.paths.userData), shell.secrets, changed =>
    shell.allowServer(desktopHttpClientSeed(changed)?.brelo_server ?? null),
  );
  const pairPrefix = `${channel.urlScheme}://`;
  const pairLinkIn = (args: string[]) => args.find(argument => argument.startsWith(pairPrefix));

  const windowOptions = mainWindowOptions(channel.appName, argv);

  let mainWindow: ShellWindow | undefined;
  let opening: Promise<void> | undefined;
  /** The latest link that no page was there to take. */
  let pendingPairUrl: string | undefined;
  let services: Services | undefined;
  let stopInstaller: (() => Promise<void> | undefined) | undefined;
  let quitting: Promise<void> | undefined;
  let end = () => {};
  const ended = new Promise<void>(resolve => {
    end = resolve;
  });

  const notify: Notify = (name, payload) => {
    if (mainWindow && !mainWindow.closed) mainWindow.send(name, payload);
  };
  const notifyAll: Notify = (name, payload) => {
    for (const window of shell.windows()) window.send(name, payload);
  };

  const quit = () => {
    quitting ??= (async () => {
      try {
        services?.stop();
        await stopInstaller?.();
      } finally {
        await shell.quit().finally(end);
      }
    })();
    return quitting;
  };

  const pageLoaded = () => {
    // The demo has no box, whatever this desktop is paired with.
    if (isDemo(argv)) return;
    const link = pendingPairUrl ?? (services ? undefined : pairLinkIn(argv));
    pendingPairUrl = undefined;
    if (link !== undefined) notify(IPC.pairLinkReceived, link);
    services ??= parts.startServices({ shell, config: () => config.current, notify });
  };

  const openMainWindow = () => {
    opening ??= (async () => {
      try {
        mainWindow = await shell.openWindow(windowOptions);
        mainWindow.onLoaded(pageLoaded);
        if (!mainWindow.loading) pageLoaded();
      } finally {
        opening = undefined;
      }
    })();
    return opening;
  };

  /** On macOS the host outlives its window, so there may be none to bring forward. */
  const comeForward = async () => {
    if (!mainWindow || quitting) return;
    if (mainWindow.closed) await openMainWindow();
    else await mainWindow.focus();
  };

  const deliverPairLink = async (link: unknown) => {
    if (typeof link !== 'string' || !link.startsWith(pairPrefix)) return;
    const listening = mainWindow && !mainWindow.closed && !mainWindow.loading;
    if (listening) notify(IPC.pairLinkReceived, link);
    else pendingPairUrl = link;
    if (listening || mainWindow?.closed) await comeForward();
  };

  parts.wireUpdater(shell, notifyAll);
  shell.onOpenUrl(url => attempt('take a link', deliverPairLink(url)));
  const first = await shell.singleInstance(otherArgv => {
    attempt('come forward', comeForward());
    attempt('take a link', deliverPairLink(pairLinkIn(otherArgv)));
  });
  if (!first) {
    await quit();
    if (isDemo(argv)) throw new Error('Brelo is open already. Close its window first, then start the demo.');
    return { quit, ended };
  }
  attempt('register the link scheme', shell.registerUrlScheme(channel.urlScheme));

  shell.onAllClosed(() => {
    services?.stopScreenshots();
    if (shell.platform !== 'darwin') attempt('quit', quit());
  });
  shell.onActivate(() => {
    if (shell.windows().length === 0) attempt('open a window', comeForward());
  });

  const unlocked = shell.secrets.ready(config.sealedToken());
  const patience = sleep(UNLOCK_MS, undefined, { ref: false });
  await Promise.all([shell.start(windowOptions), Promise.race([unlocked, patience])]);
  config.loadConfig();
  registerHandlers(shell, config, unlocked);
  stopInstaller = registerInstallerHandlers(shell, channel, notify, keepPairing(config));
  await openMainWindow();
  return { quit, ended };
}

/** For work that nobody waits for: its failure is told, and the host goes on. */
function attempt(what: string, work: Promise<unknown>): void {
  work.catch(error => console.warn(`[host] Could not ${what}:`, error));
}
