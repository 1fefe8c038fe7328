/** What machine the page runs on, and what this build was made with. */

const { userAgentData, platform } = (globalThis.navigator ?? {}) as Partial<Navigator> & {
  userAgentData?: { platform?: string };
};
const platformText = (userAgentData?.platform || platform || '').toLowerCase();

export const IS_MAC = platformText.includes('mac');
export const IS_WINDOWS = platformText.includes('win');

/** Stands directly before a shortcut's key: "⌘B", "Ctrl+B". */
export const MOD_KEY = IS_MAC ? '⌘' : 'Ctrl+';

export const isDemoMode = new URLSearchParams(globalThis.location?.search).has('demo');

/** Voice calls are there only in a build that asks for them. */
export const voiceUi = import.meta.env.VITE_BRELO_VOICE === '1';
