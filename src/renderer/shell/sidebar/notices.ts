import { useStore } from '../../foundation/store/store.ts';
import { messageOf } from '../../rules/values.ts';

export const showInfo = (message: string): void =>
  useStore.getState().pushAppToast({ tone: 'info', message });

export const showError = (error: unknown): void =>
  useStore.getState().pushAppToast({ tone: 'error', message: messageOf(error) || String(error) });
