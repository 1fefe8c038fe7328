/** How the main window looks, and which page it shows. */
import type { WindowOptions } from '../desktop/api.ts';
import type { TitleBarColors } from '../shared/bridge.ts';
import { recordOf } from '../shared/records.ts';

export const mainWindowOptions = (title: string, argv: string[]): WindowOptions => ({
  page: `index.html${demoQuery(argv)}`,
  title,
  background: '#0B1020',
  width: 1400,
  height: 900,
  minWidth: 800,
  minHeight: 500,
});

const demoFlag = (argv: string[]) => argv.find(argument => /^--demo(=|$)/.test(argument));

export const isDemo = (argv: string[]): boolean => demoFlag(argv) !== undefined;

/** "--demo=<state>" opens the page on invented data; without a state on the day that shows the client best. */
function demoQuery(argv: string[]): string {
  const flag = demoFlag(argv);
  if (flag === undefined) return '';
  const state = flag.slice('--demo='.length) || 'explorer';
  return `?demo&state=${encodeURIComponent(state)}`;
}

const HEX6 = /^#[0-9a-f]{6}$/i;

/** Only Windows draws its caption buttons over the page, in colours that the page may choose. */
export function titleBarOverlayUpdate(platform: string, colors: unknown): TitleBarColors | null {
  if (platform !== 'win32') return null;
  const { color, symbolColor } = recordOf(colors);
  const sound = (value: unknown): value is string => typeof value === 'string' && HEX6.test(value);
  return sound(color) && sound(symbolColor) ? { color, symbolColor } : null;
}
