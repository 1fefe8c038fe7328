/** What depends on the release channel: its folder, its link scheme, its names and its web addresses. */

/** What `npm run package` builds into a release. */
export interface Release {
  version: string;
  channel: string;
  /** Vouches for the update feed. Without it the release doesn't update itself. */
  publicKey: string | null;
}

declare const __RELEASE__: Release | undefined;
declare const __WEB_HOST__: string | undefined;

/** Null when the client runs from its sources. */
export const RELEASE: Release | null = typeof __RELEASE__ === 'undefined' ? null : __RELEASE__;

export const WEB_HOST = typeof __WEB_HOST__ === 'undefined' ? 'https://brelo.dev' : __WEB_HOST__;

export interface ReleaseChannelConfig {
  id: 'prod' | 'staging' | 'dev';
  /** The user-data folder's name below the system's folder for application data. */
  userDataDir: string;
  urlScheme: string;
  appName: string;
  /** The script that installs a box. */
  installShUrl: string;
  /** Where that script fetches the box's releases. */
  releaseHost: string;
  updateFeed: string | null;
  builderAppId: string | null;
  builderProductName: string | null;
}

const prod: ReleaseChannelConfig = {
  id: 'prod',
  userDataDir: 'brelo',
  urlScheme: 'brelo',
  appName: 'Brelo UI',
  installShUrl: `${WEB_HOST}/install.sh`,
  releaseHost: WEB_HOST,
  updateFeed: `${WEB_HOST}/updates`,
  builderAppId: 'com.kelvaro.breloui',
  builderProductName: 'Brelo UI',
};

export const CHANNELS: Readonly<Record<ReleaseChannelConfig['id'], Readonly<ReleaseChannelConfig>>> = {
  prod,
  staging: {
    id: 'staging',
    userDataDir: 'brelo-staging',
    urlScheme: 'brelo-staging',
    appName: 'Brelo UI (Staging)',
    installShUrl: `${WEB_HOST}/staging/install.sh`,
    releaseHost: `${WEB_HOST}/staging`,
    updateFeed: `${WEB_HOST}/staging/updates`,
    builderAppId: 'com.kelvaro.breloui.staging',
    builderProductName: 'Brelo UI (Staging)',
  },
  dev: {
    ...prod,
    id: 'dev',
    userDataDir: 'brelo-dev',
    urlScheme: 'brelo-dev',
    appName: 'Brelo UI (Dev)',
    updateFeed: null,
    builderAppId: null,
    builderProductName: null,
  },
};

/** The release that a packaged build is made for. */
export const BAKED_CHANNEL = RELEASE?.channel ?? 'prod';

/** Run from its sources, the client keeps to a folder and a link scheme of its own. */
export const resolveChannel = (packaged: boolean, baked: string): string => (packaged ? baked : 'dev');

export const channelConfig = (id: string): Readonly<ReleaseChannelConfig> =>
  Object.hasOwn(CHANNELS, id) ? CHANNELS[id as keyof typeof CHANNELS] : prod;
