/** The one way for a control to change something on the box and to say so when that fails. */
import { useCallback, useState } from 'react';
import { type Change, carryOut } from './carry-out.ts';
import { useStore } from './store/store.ts';
import { useBusy } from './use-busy.ts';
import { useIsShown } from './use-is-shown.ts';

export interface Action<Args extends unknown[]> {
  /** True when it was done; false when it failed, or another press is still under way. Never fails. */
  run: (...args: Args) => Promise<boolean>;
  busy: boolean;
  /** Ready to show, until the next press. */
  error: string | null;
  clearError: () => void;
}

interface Reading<Args extends unknown[], Held> extends Pick<Change<Held>, 'reload'> {
  /** Whether what was read has the change in it, which the arguments name. */
  isDone?: (held: Held, ...args: Args) => boolean;
}

/**
 * `act` fails by throwing, or by handing back a reply with `ok` false. `whatFailed` stands before the reason, as in
 * "Couldn't save: disk full"; with null the reason stands alone. `reload` is the read of the view that shows the
 * change, and `isDone` finds the change in it (`carry-out.ts`). When the control has gone meanwhile, a toast tells.
 */
export function useAction<Args extends unknown[], Held = unknown>(
  whatFailed: string | null,
  act: (...args: Args) => Promise<unknown>,
  { reload, isDone }: Reading<Args, Held> = {},
): Action<Args> {
  const [error, setError] = useState<string | null>(null);
  const isShown = useIsShown();
  const { run, busy } = useBusy(async (...args: Args) => {
    setError(null);
    const ending = await carryOut<Held>(() => act(...args), {
      whatFailed,
      reload,
      isDone: isDone && (held => isDone(held, ...args)),
    });
    if (ending.done) return true;
    const { message } = ending;
    if (isShown()) setError(message);
    else if (message) useStore.getState().pushAppToast({ tone: 'error', message });
    return false;
  });
  return { run, busy, error, clearError: useCallback(() => setError(null), []) };
}
