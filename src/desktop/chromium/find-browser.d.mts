export interface System {
  env: Record<string, string | undefined>;
  platform: string;
}

/** The full path of a program that a shell would find by this name. */
export function findOnPath(name: string, system?: System): string | undefined;

/** An installed Chrome, Chromium or Edge; BRELO_BROWSER names another one. */
export function findBrowser(system?: System): string | undefined;
