/** Turns the user's theme preference into the light or dark page, and tells views that draw with colours of their own. */
import { create } from 'zustand';
import type { ThemePreference } from '../../../shared/config.ts';

type ResolvedTheme = 'light' | 'dark';

/** The window's colour hint: each theme's canvas. */
const THEME_META: Record<ResolvedTheme, string> = { light: '#FAF9F7', dark: '#0B1020' };

const DARK_MQ = '(prefers-color-scheme: dark)';
const hasDOM = typeof document !== 'undefined';

let stopFollowing: (() => void) | undefined;

const darkQuery = (): MediaQueryList | undefined => globalThis.matchMedia?.(DARK_MQ);

/** Dark unless the system is known to be light. */
const systemTheme = (): ResolvedTheme => (darkQuery()?.matches === false ? 'light' : 'dark');

const resolve = (preference: ThemePreference): ResolvedTheme =>
  preference === 'system' ? systemTheme() : preference;

function readInitial(): ResolvedTheme {
  if (!hasDOM) return 'dark';
  const marked = document.documentElement.dataset.theme;
  return marked === 'light' || marked === 'dark' ? marked : systemTheme();
}

const useTheme = create<ResolvedTheme>(readInitial);

function commit(theme: ResolvedTheme): void {
  if (theme === useTheme.getState()) return;
  if (hasDOM) {
    document.documentElement.dataset.theme = theme;
    document.querySelector('meta[name="theme-color"]')?.setAttribute('content', THEME_META[theme]);
  }
  useTheme.setState(theme, true);
}

export function applyTheme(preference: ThemePreference = 'system'): void {
  stopFollowing?.();
  stopFollowing = undefined;
  const query = preference === 'system' ? darkQuery() : undefined;
  if (query) {
    const follow = () => commit(systemTheme());
    query.addEventListener('change', follow);
    stopFollowing = () => query.removeEventListener('change', follow);
  }
  commit(resolve(preference));
}

export const useResolvedTheme = (): ResolvedTheme => useTheme();
