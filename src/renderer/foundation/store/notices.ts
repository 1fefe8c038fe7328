/*
 * Keeps what the page has to tell the user: a short queue of toasts, and one current value for
 * each kind of notice or update state. Toasts are added at the end and leave by id or when newer
 * ones crowd them out. The other setters overwrite what was there, except that update errors are
 * kept side by side for each target.
 */
import type { Slice } from './slice.ts';

const APP_TOASTS_MAX = 5;

/** What the page tells the user beside the sessions: toasts, notices, updates. */
export const createNotices: Slice<
  | 'pushAppToast'
  | 'dismissAppToast'
  | 'setAgentFileToast'
  | 'setSystemNotice'
  | 'setUpdatePrompt'
  | 'setUpdateTargets'
  | 'setUpdatingTarget'
  | 'setTargetUpdateError'
  | 'setDesktopDownloadPercent'
  | 'setUpdateError'
  | 'setBoxIncompatible'
  | 'setServerUpdatePrompt'
  | 'setServerUpdateProgress'
> = set => {
  let appToastSeq = 0;

  return {
    pushAppToast(toast) {
      appToastSeq += 1;
      // The counter tells apart toasts that are pushed within the same millisecond. An id from the
      // caller is used as it is, so that the caller can dismiss the toast later.
      const id = toast.id ?? `toast-${Date.now()}-${appToastSeq}`;
      // The newest five stay: a sixth pushes out the oldest.
      set(({ appToasts }) => ({ appToasts: [...appToasts, { ...toast, id }].slice(-APP_TOASTS_MAX) }));
    },
    dismissAppToast: id =>
      set(({ appToasts }) => ({ appToasts: appToasts.filter(toast => toast.id !== id) })),
    setAgentFileToast: agentFileToast => set({ agentFileToast }),
    setSystemNotice: systemNotice => set({ systemNotice }),

    setUpdatePrompt: updatePrompt => set({ updatePrompt }),
    setUpdateTargets: updateTargets => set({ updateTargets }),
    setUpdatingTarget: updatingTargetId => set({ updatingTargetId }),
    // Null replaces the target's message but leaves its key in the record.
    setTargetUpdateError: (id, error) =>
      set(({ targetUpdateErrors }) => ({ targetUpdateErrors: { ...targetUpdateErrors, [id]: error } })),
    setDesktopDownloadPercent: desktopDownloadPercent => set({ desktopDownloadPercent }),
    setUpdateError: updateError => set({ updateError }),
    setBoxIncompatible: boxIncompatible => set({ boxIncompatible }),
    setServerUpdatePrompt: serverUpdatePrompt => set({ serverUpdatePrompt }),
    setServerUpdateProgress: serverUpdateProgress => set({ serverUpdateProgress }),
  };
};
