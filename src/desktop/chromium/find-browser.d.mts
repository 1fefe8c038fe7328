export interface System {
  env: Record<string, string | undefined>;
  platform: string;
}

/** What to tell who has none. */
export const NO_BROWSER: string;

/** The full path of a program that a shell would find by this name. */
export function findOnPath(name: string, system?: System): string | undefined;

/** The name of the snap that a program is. */
export function snapOf(program: string): string | undefined;

/** An installed Chrome, Chromium or Edge, rather no snap; BRELO_BROWSER names another one. */
export function findBrowser(system?: System): string | undefined;
