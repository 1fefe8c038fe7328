/** Publishes the host's operations and notices to the page. Knows nothing of how they travel. */
import type { BreloPreload, HostChannel, HostNotices, NoticeChannel, Stop } from '../shared/bridge.ts';
import { IPC } from '../shared/channels.ts';

export interface BridgeWire {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Listens to what the host pushes; the returned operation ends just this. */
  on(channel: string, callback: (payload: never) => void): Stop;
  pathForFile(file: unknown): string;
}

export function createBridge(wire: BridgeWire): BreloPreload {
  // The wire carries what the two tables of types promise on either end.
  const ask = (channel: HostChannel) => ((...args: unknown[]) => wire.invoke(channel, ...args)) as never;
  const listen =
    <C extends NoticeChannel>(channel: C) =>
    (callback: (payload: HostNotices[C]) => void) =>
      wire.on(channel, callback);

  return {
    configGet: ask(IPC.configGet),
    authClaim: ask(IPC.authClaim),
    authCancelClaim: ask(IPC.authCancelClaim),
    authUnlock: ask(IPC.authUnlock),
    authUnpair: ask(IPC.authUnpair),
    pluginsGetEnabled: ask(IPC.pluginsGetEnabled),
    pluginsSetEnabled: ask(IPC.pluginsSetEnabled),
    setDownloadsDir: ask(IPC.setDownloadsDir),
    clientVersion: ask(IPC.clientVersion),

    clipboardWriteText: ask(IPC.clipboardWriteText),
    clipboardReadImage: ask(IPC.clipboardReadImage),
    readClipboardText: ask(IPC.clipboardReadText),
    readLocalFile: ask(IPC.readLocalFile),
    openExternal: ask(IPC.openExternal),
    revealInFolder: ask(IPC.revealInFolder),
    setTitleBarOverlay: ask(IPC.setTitleBarOverlay),
    downloadFileToDownloads: ask(IPC.downloadFileToDownloads),
    dialogShowOpenFile: ask(IPC.dialogShowOpenFile),

    autoUpdateDownload: ask(IPC.autoUpdateDownload),
    autoUpdateInstall: ask(IPC.autoUpdateInstall),
    autoUpdateCheck: ask(IPC.autoUpdateCheck),

    installerListHosts: ask(IPC.installerListHosts),
    installerStart: ask(IPC.installerStart),
    installerCancel: ask(IPC.installerCancel),
    installerTrustHost: ask(IPC.installerTrustHost),
    installerAskpassRespond: ask(IPC.installerAskpassRespond),
    installerMintAndClaim: ask(IPC.installerMintAndClaim),
    installerState: ask(IPC.installerState),
    installerGetDiagnostics: ask(IPC.installerGetDiagnostics),

    call: {
      show: ask(IPC.callWindowShow),
      park: ask(IPC.callWindowPark),
      hangup: ask(IPC.callWindowHangup),
      getConfig: ask(IPC.callGetConfig),
    },

    onScreenshotDetected: listen(IPC.screenshotDetected),
    onPairLink: holdPairLinks(wire),
    onDesktopNotify: listen(IPC.desktopNotify),
    onServerUpdateAvailable: listen(IPC.serverUpdateAvailable),
    onAutoUpdateProgress: listen(IPC.autoUpdateProgress),
    onAutoUpdateAvailable: listen(IPC.autoUpdateAvailable),
    onAutoUpdateDownloaded: listen(IPC.autoUpdateDownloaded),
    onAutoUpdateError: listen(IPC.autoUpdateError),
    onInstallerEvent: listen(IPC.installerEvent),

    getPathForFile: file => wire.pathForFile(file),
  };
}

/**
 * A pair link arrives as soon as the page has loaded, often before anything in it listens: the last
 * one waits for the first subscriber. There is one subscriber at a time.
 */
function holdPairLinks(wire: BridgeWire): BreloPreload['onPairLink'] {
  let waiting: string | undefined;
  let subscriber: ((url: string) => void) | undefined;
  wire.on(IPC.pairLinkReceived, (url: string) => {
    if (subscriber) subscriber(url);
    else waiting = url;
  });
  return callback => {
    subscriber = callback;
    if (waiting !== undefined) {
      const url = waiting;
      waiting = undefined;
      callback(url);
    }
    return () => {
      if (subscriber === callback) subscriber = undefined;
    };
  };
}
