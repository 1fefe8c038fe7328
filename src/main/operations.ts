/** What the host does for the page: the operating system, the local disk and the configuration file. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import type { DesktopShell, ShellWindow } from '../desktop/api.ts';
import type { HostChannel, HostOperations } from '../shared/bridge.ts';
import { openableUrlOrNull } from '../shared/outgoing-links.ts';
import { createCallWindowController } from './call-window.ts';
import type { HostConfig } from './config.ts';
import { downloadFileToDownloads } from './download.ts';
import { expandTilde } from './expand-tilde.ts';
import { titleBarOverlayUpdate } from './main-window.ts';
import { cancelClaims, claimPairing, endPairing, keepPairing } from './pairing.ts';

/**
 * An answer takes the calling window first, then the channel's own arguments, and may reply at
 * once or by a promise.
 */
type Answer<C extends HostChannel> = (
  from: ShellWindow,
  ...args: Parameters<HostOperations[C]>
) => ReturnType<HostOperations[C]> | Promise<ReturnType<HostOperations[C]>>;

/** Registers answers by their channel. A channel without one rejects the page's call. */
export function answerPage(shell: DesktopShell, answers: { [C in HostChannel]?: Answer<C> }): void {
  for (const [channel, answer] of Object.entries(answers)) {
    // `Object.entries` loses the tie between a channel and its argument types, so the cast is
    // needed here. The type of `answers` has already checked each pair at the call.
    shell.handle(channel, answer as (from: ShellWindow, ...args: unknown[]) => unknown);
  }
}

/** `unlocked` is the keyring's answer to the start, which may still be waited for. */
export function registerHandlers(
  shell: DesktopShell,
  config: HostConfig,
  unlocked: ReturnType<DesktopShell['secrets']['ready']>,
): void {
  const { clipboard, paths, platform } = shell;
  // Holds the start's answer for the first `auth:unlock`. Once used it is cleared, so that a later
  // unlock asks the keyring again instead of repeating an old reply.
  let asked: typeof unlocked | undefined = unlocked;
  const callWindow = createCallWindowController(
    shell,
    () => config.current.callWindowBounds,
    callWindowBounds => config.commit({ callWindowBounds }),
  );
  answerPage(shell, {
    'config:get': () => config.current,
    'client:version': () => ({ version: shell.version }),
    'auth:claim': (_from, input) => claimPairing(input, keepPairing(config)),
    'auth:cancel-claim': cancelClaims,
    'auth:unlock': async () => {
      const keeper = await (asked ?? shell.secrets.ready(config.sealedToken()));
      asked = undefined;
      // The configuration is loaded again only after the keyring has answered, since the sealed
      // token may be readable only then. If there is still no token, 'lost' means that the
      // system's keyring did answer, and 'locked' that it didn't.
      if (config.loadConfig().boxToken) return 'open';
      return keeper === 'os' ? 'lost' : 'locked';
    },
    'auth:unpair': () => endPairing(config),

    'plugins:get-enabled': () => config.current.pluginsEnabled === true,
    'plugins:set-enabled': (_from, value) => {
      // Only a literal `true` switches plugins on; "true" and 1 count as off.
      config.commit({ pluginsEnabled: value === true });
    },
    'downloads:set-dir': (_from, typed) => {
      const downloadsDir = expandTilde(typed.trim(), paths.home);
      // An empty string passes and stands for no chosen folder. A relative path is refused because
      // its meaning would hang on the directory the program was started in.
      if (downloadsDir !== '' && !isAbsolute(downloadsDir))
        throw new Error('The folder needs an absolute path.');
      config.commit({ downloadsDir });
    },

    'call:window-show': callWindow.show,
    'call:window-park': callWindow.park,
    'call:window-hangup': callWindow.hangup,
    'call:get-config': () => ({
      serverUrl: config.current.serverUrl ?? '',
      boxToken: config.current.boxToken ?? '',
    }),

    'clipboard:write-text': (_from, text) => clipboard.writeText(text),
    'clipboard:read-text': () => clipboard.readText(),
    'clipboard:read-image': () => clipboard.readImage(),

    'fs:read-local-file': (_from, path) => readFile(path),
    'agent:download-to-downloads': (_from, remotePath, filename) =>
      downloadFileToDownloads(config.current, { downloads: paths.downloads, platform }, remotePath, filename),
    'shell:reveal-in-folder': async (_from, path) => {
      // Only a leading "~/" is expanded. A path that doesn't exist ends quietly, so the page isn't
      // told whether anything was revealed.
      const local = path.startsWith('~/') ? join(paths.home, path.slice(2)) : path;
      if (local !== '' && existsSync(local)) await shell.revealInFolder(local);
    },
    'dialog:show-open-file': async () => {
      const path = await shell.openFileDialog(join(paths.home, '.ssh'));
      return path ? { canceled: false, path } : { canceled: true };
    },

    'shell:open-external': async (_from, address) => {
      const url = openableUrlOrNull(address);
      if (url === null) throw new Error('Only web and mail addresses can be opened.');
      // Opens the parsed address and not the page's text, so what was checked is what is opened.
      await shell.openExternal(url);
    },
    'window:set-title-bar-overlay': async (from, colors) => {
      // Null means either another platform or refused colours; the second check of the platform
      // keeps the warning to Windows, where "#fff" for instance is refused.
      const overlay = titleBarOverlayUpdate(platform, colors);
      if (overlay) await from.setTitleBarColors(overlay.color, overlay.symbolColor);
      else if (platform === 'win32') {
        console.warn('setTitleBarOverlay: refused non-#RRGGBB colours', colors);
      }
    },
  });
}
