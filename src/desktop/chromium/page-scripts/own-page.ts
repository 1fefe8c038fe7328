/** The host puts the page's origin here before it hands the scripts to the browser. */
export const ORIGIN = '__BRELO_ORIGIN__';

/** Only our own page gets a bridge: no frame in it, and no other page that the window might show. */
export const isOurPage = (): boolean => window === window.top && window.location.origin === ORIGIN;
