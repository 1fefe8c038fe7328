import type { CSSProperties } from 'react';
import { TRAFFIC_LIGHT_INSET_PX, TRAFFIC_LIGHT_INSET_TOP_PX } from '../foundation/theme/title-bar.ts';

/** The room that whatever forms the window's top edge leaves for the system's window buttons. */
export function cornerInsetVars(isMac: boolean, sidebarHidden: boolean, bannerShown: boolean): CSSProperties {
  const caption = 'var(--titlebar-inset-left)';
  const corner = isMac ? `max(${TRAFFIC_LIGHT_INSET_PX}px, ${caption})` : caption;
  const inset = sidebarHidden ? corner : '0px';
  return {
    '--tl-inset-x': inset,
    '--banner-inset-x': bannerShown ? inset : '0px',
    '--pane-inset-x': bannerShown ? '0px' : inset,
    '--pane-inset-top': isMac && sidebarHidden && !bannerShown ? `${TRAFFIC_LIGHT_INSET_TOP_PX}px` : '0px',
  } as CSSProperties;
}
