/**
 * Which addresses may leave the window. They come from agents and boxes, and the system starts a
 * program for whatever scheme it is given, so only the web and mail pass.
 */

function parsed(address: unknown): URL | null {
  if (typeof address !== 'string') return null;
  try {
    return new URL(address);
  } catch {
    return null;
  }
}

const withScheme = (address: unknown, schemes: string[]): string | null => {
  const url = parsed(address);
  return url && schemes.includes(url.protocol) ? url.href : null;
};

/** The normal form of a web address: what a page that asks for a new window may open instead. */
export const externalUrlOrNull = (address: unknown): string | null =>
  withScheme(address, ['http:', 'https:']);

/** The normal form of an address that a click may hand to the system. */
export const openableUrlOrNull = (address: unknown): string | null =>
  withScheme(address, ['http:', 'https:', 'mailto:']);

/** The page stays where it is: it may only go to its own address again. */
export function shouldAllowNavigation(current: unknown, target: unknown): boolean {
  const from = parsed(current);
  return from !== null && from.href === parsed(target)?.href;
}
