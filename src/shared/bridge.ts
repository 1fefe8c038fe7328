/** What the host answers and tells the page, and the object through which the page reaches it. */

import type { DesktopNotifyPayload, ServerUpdateOffer } from './box-services.ts';
import type { ClaimOutcome } from './claim.ts';
import type { LocalConfig } from './config.ts';
import type { DiagnosticsInput, InstallerEvent, InstallerState, SshHostEntry } from './installer.ts';
import type { SshTarget } from './ssh-target.ts';

export interface ClaimInput {
  serverUrl?: string;
  boxId?: string;
  code: string;
}

export type UnpairKind =
  | 'network'
  | 'bad_request'
  | 'auth_rejected'
  | 'method_not_allowed'
  | 'rate_limited'
  | 'server_error'
  | 'unexpected';

export type UnpairOutcome = { ok: true } | { ok: false; kind: UnpairKind; message: string };

export interface DesktopUpdateCheck {
  /** False when this run cannot update itself. */
  supported: boolean;
  available: boolean;
  version: string | null;
  error?: string;
}

export type ScreenshotEvent =
  { source: 'clipboard' } | { source: 'file'; path: string } | { source: 'unavailable'; reason: string };

export interface TitleBarColors {
  color: string;
  symbolColor: string;
}

export type OpenFileAnswer = { canceled: true } | { canceled: false; path: string };

/** The operations that the host answers, by channel name. */
export interface HostOperations {
  'config:get': () => LocalConfig;
  'client:version': () => { version: string };
  'plugins:get-enabled': () => boolean;
  'plugins:set-enabled': (value: boolean) => void;
  /** "" stands for the system's own folder. Rejects a path that isn't absolute. */
  'downloads:set-dir': (folder: string) => void;
  'clipboard:write-text': (text: string) => void;
  /** PNG bytes. */
  'clipboard:read-image': () => Uint8Array | null;
  'clipboard:read-text': () => string;
  'fs:read-local-file': (path: string) => Uint8Array;
  'shell:reveal-in-folder': (localPath: string) => void;
  'window:set-title-bar-overlay': (colors: TitleBarColors) => void;
  'shell:open-external': (url: string) => void;
  /** Returns the saved file's path, or "" when it could not be saved. */
  'agent:download-to-downloads': (remotePath: string, filename: string) => string;
  'dialog:show-open-file': () => OpenFileAnswer;
  'auth:claim': (input: ClaimInput) => ClaimOutcome;
  /** Leaves the pairing as it is, whatever a box still answers to a claim. */
  'auth:cancel-claim': () => void;
  /**
   * Asks the system for the key to the stored pairing; the first call only waits for the answer that the start has asked
   * for. "lost": there is a key, but another one.
   */
  'auth:unlock': () => 'open' | 'locked' | 'lost';
  'auth:unpair': () => UnpairOutcome;
  'call:window-show': () => void;
  'call:window-park': () => void;
  'call:window-hangup': () => void;
  'call:get-config': () => { serverUrl: string; boxToken: string };
  'autoUpdate:download': () => void;
  'autoUpdate:install': () => void;
  'autoUpdate:check': () => DesktopUpdateCheck;
  'installer:list-hosts': () => SshHostEntry[];
  'installer:start': (input: { alias: SshTarget }) => { handleId: string };
  'installer:cancel': (input: { handleId: string }) => void;
  'installer:trust-host': (input: { handleId: string; trust: boolean }) => void;
  'installer:askpass-respond': (input: { handleId: string; secret: string | null }) => void;
  'installer:mint-and-claim': (input: { alias?: SshTarget; claimUrlOverride?: string }) => ClaimOutcome;
  'installer:state': () => InstallerState;
  'installer:get-diagnostics': (input: DiagnosticsInput) => string;
}

/** What the host tells the page unasked, by channel name. */
export interface HostNotices {
  'pair:link-received': string;
  'screenshot:detected': ScreenshotEvent;
  'desktop:notify': DesktopNotifyPayload;
  'server:update-available': ServerUpdateOffer;
  'autoUpdate:available': { version: string };
  'autoUpdate:downloaded': { version: string; releaseName?: string };
  'autoUpdate:progress': { percent: number };
  'autoUpdate:error': { message: string; raw: string };
  'installer:event': InstallerEvent;
}

export type HostChannel = keyof HostOperations;
export type NoticeChannel = keyof HostNotices;

/** Ends a subscription. */
export type Stop = () => void;

type Ask<C extends HostChannel> = (
  ...args: Parameters<HostOperations[C]>
) => Promise<ReturnType<HostOperations[C]>>;
type Listen<C extends NoticeChannel> = (callback: (payload: HostNotices[C]) => void) => Stop;

/**
 * The object that the host puts into the page as `__breloPreload`. All members are there; one whose
 * operation the host doesn't answer yet rejects.
 */
export interface BreloPreload {
  configGet: Ask<'config:get'>;
  authClaim: Ask<'auth:claim'>;
  authCancelClaim: Ask<'auth:cancel-claim'>;
  authUnlock: Ask<'auth:unlock'>;
  authUnpair: Ask<'auth:unpair'>;
  pluginsGetEnabled: Ask<'plugins:get-enabled'>;
  pluginsSetEnabled: Ask<'plugins:set-enabled'>;
  setDownloadsDir: Ask<'downloads:set-dir'>;
  clientVersion: Ask<'client:version'>;
  clipboardWriteText: Ask<'clipboard:write-text'>;
  clipboardReadImage: Ask<'clipboard:read-image'>;
  readClipboardText: Ask<'clipboard:read-text'>;
  readLocalFile: Ask<'fs:read-local-file'>;
  openExternal: Ask<'shell:open-external'>;
  revealInFolder: Ask<'shell:reveal-in-folder'>;
  setTitleBarOverlay: Ask<'window:set-title-bar-overlay'>;
  downloadFileToDownloads: Ask<'agent:download-to-downloads'>;
  dialogShowOpenFile: Ask<'dialog:show-open-file'>;
  autoUpdateDownload: Ask<'autoUpdate:download'>;
  autoUpdateInstall: Ask<'autoUpdate:install'>;
  autoUpdateCheck: Ask<'autoUpdate:check'>;
  installerListHosts: Ask<'installer:list-hosts'>;
  installerStart: Ask<'installer:start'>;
  installerCancel: Ask<'installer:cancel'>;
  installerTrustHost: Ask<'installer:trust-host'>;
  installerAskpassRespond: Ask<'installer:askpass-respond'>;
  installerMintAndClaim: Ask<'installer:mint-and-claim'>;
  installerState: Ask<'installer:state'>;
  installerGetDiagnostics: Ask<'installer:get-diagnostics'>;
  call: {
    show: Ask<'call:window-show'>;
    park: Ask<'call:window-park'>;
    hangup: Ask<'call:window-hangup'>;
    getConfig: Ask<'call:get-config'>;
  };
  onScreenshotDetected: Listen<'screenshot:detected'>;
  onPairLink: Listen<'pair:link-received'>;
  onDesktopNotify: Listen<'desktop:notify'>;
  onServerUpdateAvailable: Listen<'server:update-available'>;
  onAutoUpdateProgress: Listen<'autoUpdate:progress'>;
  onAutoUpdateAvailable: Listen<'autoUpdate:available'>;
  onAutoUpdateDownloaded: Listen<'autoUpdate:downloaded'>;
  onAutoUpdateError: Listen<'autoUpdate:error'>;
  onInstallerEvent: Listen<'installer:event'>;
  /** The dropped or picked file's path on this machine, or "". Takes the page's `File`. */
  getPathForFile(file: unknown): string;
}
