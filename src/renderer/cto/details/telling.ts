/** The drill-downs tell how things went in toasts. */
import { copyText } from '../../foundation/kit/copy-button.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { failureText } from '../../rules/failures.ts';

export const tell = (message: string, id?: string): void => useStore.getState().pushAppToast({ id, message });

/** A failure that repeats shows once. */
export const tellFailure = (message: string): void =>
  useStore.getState().pushAppToast({ id: `cto-${message}`, tone: 'error', message });

/** The read, whose failure is also told. */
export const toldRead =
  <T>(what: string, read: () => Promise<T>) =>
  async (): Promise<T> => {
    try {
      return await read();
    } catch (error) {
      tellFailure(failureText(error, `Couldn't load ${what}`));
      throw error;
    }
  };

export const copyRef = (ref: string): Promise<void> =>
  copyText(ref).then(
    () => tell(`Copied evidence ref: ${ref}`, `cto-ev-${ref}`),
    error => tellFailure(failureText(error, "Couldn't copy the evidence ref")),
  );
