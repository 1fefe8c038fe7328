import { useStore } from '../../foundation/store/store.ts';
import { messageOf } from '../../rules/failures.ts';

export const showInfo = (message: string): void =>
  useStore.getState().pushAppToast({ tone: 'info', message });

export const showError = (error: unknown): void =>
  useStore.getState().pushAppToast({ tone: 'error', message: messageOf(error) || String(error) });
