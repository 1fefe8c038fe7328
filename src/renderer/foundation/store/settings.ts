import { messageOf } from '../../rules/failures.ts';
import { boxApi, installedApi } from '../api.ts';
import { refreshModelCatalog } from '../model-catalog.ts';
import { mirrorOf } from './config-mirror.ts';
import type { Slice } from './slice.ts';
import { lastConfigReceived, noteReceived } from './snapshot.ts';
import type { ConfigMirror } from './state.ts';

export const createSettings: Slice<
  | 'skipOnboarding'
  | 'relaunchOnboarding'
  | 'finishOnboarding'
  | 'setPendingPairLink'
  | 'setPairLinkError'
  | 'setDefaultModel'
  | 'setChatAutoAllow'
  | 'setAutoRenameSessions'
  | 'togglePin'
  | 'optInModel'
> = (set, get) => {
  /** Shows the value at once, and then what the box has saved. */
  async function save<K extends keyof ConfigMirror>(key: K, value: ConfigMirror[K]): Promise<void> {
    set({ [key]: value });
    const saved = await boxApi().configUpdate({ [key]: value });
    noteReceived({ config: { ...lastConfigReceived(), ...saved } });
    set({ [key]: mirrorOf(saved ?? {})[key] });
  }

  return {
    async skipOnboarding() {
      set({ onboardingForced: false });
      await save('onboardingSkipped', true);
    },

    async relaunchOnboarding({ pairingAgain } = { pairingAgain: false }) {
      set({ onboardingSkipped: false, onboardingForced: true, pairingAgain });
      if (installedApi().configUpdate) await save('onboardingSkipped', false).catch(() => {});
    },

    async finishOnboarding() {
      set({ onboardingForced: false, pairingAgain: false });
      await get().refresh();
    },

    setPendingPairLink: pendingPairLink => set({ pendingPairLink }),
    setPairLinkError: pairLinkError => set({ pairLinkError }),

    setDefaultModel: model => save('defaultModel', model),
    setAutoRenameSessions: on => save('autoRenameSessions', on),

    async setChatAutoAllow(on) {
      try {
        await save('chatAutoAllow', on);
      } catch (error) {
        // Agents act by this switch, so it goes back to what the box last said of it.
        set({ chatAutoAllow: mirrorOf(lastConfigReceived() ?? {}).chatAutoAllow });
        get().pushAppToast({
          tone: 'error',
          message: `Couldn't change the permission setting — ${messageOf(error)}`,
        });
      }
    },

    togglePin(pinId) {
      const pinned = get().pinnedWindows;
      const without = pinned.filter(id => id !== pinId);
      return save('pinnedWindows', without.length < pinned.length ? without : [...pinned, pinId]);
    },

    async optInModel(key) {
      const toast = get().pushAppToast;
      try {
        const { ok, message, outcome } = await boxApi().modelsOptIn({ keys: [key] });
        const isApplied = ok && (outcome === undefined || outcome === 'applied');
        toast({ message, ...(!isApplied && { tone: 'error' as const }) });
        if (ok) refreshModelCatalog();
      } catch (error) {
        toast({ tone: 'error', message: `Couldn't enable the model — ${messageOf(error)}` });
      }
    },
  };
};
