import { useStore } from '../../foundation/store/store.ts';
import { failureText } from '../../rules/failures.ts';

export const showInfo = (message: string): void =>
  useStore.getState().pushAppToast({ tone: 'info', message });

/** Words that stand as they are, such as the box's own. */
export const showError = (message: string): void =>
  useStore.getState().pushAppToast({ tone: 'error', message });

export const showFailure = (error: unknown): void => showError(failureText(error));
