/** What a composer draws for speaking. The recorder's code comes late, and only where the box can transcribe. */
import type { StoreApi } from 'zustand';
import { late } from '../../foundation/late.tsx';
import { useStore } from '../../foundation/store/store.ts';
import type { ErrorPlace } from '../../stream/action-errors.ts';
import type { SessionNotes } from '../../transcript/voice/notes.ts';

/** What voice notes need of the screen around the composer. */
export interface VoiceHost {
  submit: () => void;
  errors: ErrorPlace;
  /** A screen that keeps no notes only gets their words. */
  notes?: StoreApi<SessionNotes>;
  /** Its composer may go without the user's doing: a take then ends as words for the next one. */
  keepsTake?: boolean;
}

export const useVoiceEnabled = (): boolean =>
  useStore(state => state.groqApiKey !== '') && 'MediaRecorder' in globalThis && !!navigator.mediaDevices;

export const VoiceButton = late(() => import('./views.tsx').then(code => code.VoiceButton));
export const VoiceTake = late(() => import('./views.tsx').then(code => code.VoiceTake));
export const VoiceStatus = late(() => import('./views.tsx').then(code => code.VoiceStatus));
export const DictateButton = late(() => import('./dictate-button.tsx').then(code => code.DictateButton));
