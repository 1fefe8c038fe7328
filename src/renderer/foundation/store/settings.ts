/*
 * Carries out the user's choices in onboarding and settings, mostly by handing a patch to the
 * store's own `saveConfig`. Fields that concern this page alone are set directly, before any wait.
 * Some actions turn a failure into a toast, while others let it reach their caller. Where a
 * failure is told, one that comes from having left the box is passed over in silence.
 */
import { BoxLeftError, failureText, isUnanswered } from '../../rules/failures.ts';
import { textsIn } from '../../rules/values.ts';
import { boxApi, installedApi } from '../api.ts';
import { refreshModelCatalog } from '../model-catalog.ts';
import type { Slice } from './slice.ts';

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
  return {
    async skipOnboarding() {
      // Set before the save, so onboarding is no longer forced even if the save fails.
      set({ onboardingForced: false });
      await get().saveConfig({ onboardingSkipped: true });
    },

    async relaunchOnboarding({ pairingAgain } = { pairingAgain: false }) {
      // Onboarding opens from the store at once. Telling the box is an extra: it is left out where
      // the installed API can't change the configuration, and its failure is ignored.
      set({ onboardingSkipped: false, onboardingForced: true, pairingAgain });
      if (installedApi().configUpdate)
        await get()
          .saveConfig({ onboardingSkipped: false })
          .catch(() => {});
    },

    async finishOnboarding() {
      set({ onboardingForced: false, pairingAgain: false });
      await get().refresh();
    },

    setPendingPairLink: pendingPairLink => set({ pendingPairLink }),
    setPairLinkError: pairLinkError => set({ pairLinkError }),

    setDefaultModel: async defaultModel => void (await get().saveConfig({ defaultModel })),
    setAutoRenameSessions: async on => void (await get().saveConfig({ autoRenameSessions: on })),

    async setChatAutoAllow(on) {
      const { saveConfig, pushAppToast } = get();
      try {
        await saveConfig({ chatAutoAllow: on });
      } catch (error) {
        if (error instanceof BoxLeftError) return;
        const message = `Couldn't change the permission setting — ${failureText(error)}`;
        pushAppToast({ tone: 'error', message });
      }
    },

    async togglePin(pinId) {
      const isPinned = get().pinnedWindows.includes(pinId);
      // Whether to pin or unpin is settled at the click, but the list is worked out from the pins
      // passed in, so others that changed meanwhile survive. Pinning app/1 onto app/0 gives app/0,
      // app/1; applied again it changes nothing, where a plain toggle would unpin.
      const toggled = (held: unknown) => {
        const others = textsIn(held).filter(id => id !== pinId);
        if (isPinned) return others;
        return textsIn(held).includes(pinId) ? held : [...others, pinId];
      };
      await get().saveConfig({ pinnedWindows: toggled });
    },

    async optInModel(key) {
      const toast = get().pushAppToast;
      try {
        const { ok, message, outcome } = await boxApi().modelsOptIn({ keys: [key] });
        // A reply without an outcome counts as applied if it is ok. An ok reply with another
        // outcome shows as an error, yet the catalog is still read again.
        const isApplied = ok && (outcome === undefined || outcome === 'applied');
        toast({ message, ...(!isApplied && { tone: 'error' as const }) });
        if (ok) refreshModelCatalog();
      } catch (error) {
        if (error instanceof BoxLeftError) return;
        // The box may have enabled the model although its answer was lost. So its configuration is
        // read again, and if the key is there the catalog is refreshed instead of showing an
        // error. If this read fails too, the list already held decides.
        await get()
          .refresh()
          .catch(() => {});
        const isDone = isUnanswered(error) && get().optInModels.includes(key);
        if (isDone) refreshModelCatalog();
        else toast({ tone: 'error', message: `Couldn't enable the model — ${failureText(error)}` });
      }
    },
  };
};
