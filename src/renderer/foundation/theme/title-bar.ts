/** Keeps the window's own buttons, where the system draws them over the page, in the colours below them. */
import { useEffect } from 'react';
import type { TitleBarColors } from '../../../shared/bridge.ts';
import { getBreloPreload } from '../bridge.ts';
import type { RightPanel } from '../right-panel.ts';
import { useResolvedTheme } from './theme.ts';

/** Room for the window buttons of macOS while no sidebar lies beneath them. */
export const TRAFFIC_LIGHT_INSET_PX = 76;
export const TRAFFIC_LIGHT_INSET_TOP_PX = 40;

const HEX = /^#(?:[0-9a-f]{3}|[0-9a-f]{6})$/i;
const RGB = /^rgba?\(\s*(\d{1,3})[\s,]+(\d{1,3})[\s,]+(\d{1,3})\s*(?:[,/][^)]*)?\)$/i;

/** "#RRGGBB", the only form that the host takes, or null for a colour in another form than hex or rgb(). */
export function cssColorToHex(color: string): string | null {
  const text = color.trim();
  if (HEX.test(text)) {
    const digits = text.slice(1).toUpperCase();
    return `#${digits.length === 3 ? digits.replace(/./g, '$&$&') : digits}`;
  }
  const channels = RGB.exec(text)?.slice(1).map(Number);
  if (!channels || channels.some(channel => channel > 255)) return null;
  return `#${channels.map(channel => channel.toString(16).padStart(2, '0')).join('')}`.toUpperCase();
}

function readOverlayColors(rightPanelShown: boolean): TitleBarColors | null {
  const style = getComputedStyle(document.documentElement);
  const color = cssColorToHex(style.getPropertyValue(rightPanelShown ? '--panel' : '--canvas'));
  const symbolColor = cssColorToHex(style.getPropertyValue('--tx2'));
  return color && symbolColor ? { color, symbolColor } : null;
}

export function useTitleBarOverlaySync(rightPanel: RightPanel): void {
  const theme = useResolvedTheme();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the colours are read from the page, which the theme sets.
  useEffect(() => {
    const bridge = getBreloPreload();
    if (!bridge?.setTitleBarOverlay) return;
    const colors = readOverlayColors(rightPanel !== 'none');
    if (!colors) return;
    bridge.setTitleBarOverlay(colors).catch(error => console.warn('setTitleBarOverlay failed', error));
  }, [theme, rightPanel]);
}
