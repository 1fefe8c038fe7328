/** The one way for a control to change something on the box. */
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { failureText, refusalIn } from '../rules/failures.ts';
import { useStore } from './store/store.ts';

export interface Action<Args extends unknown[]> {
  /** True when it was done; false when it failed, or another press is still under way. Never fails. */
  run: (...args: Args) => Promise<boolean>;
  busy: boolean;
  /** Ready to show, until the next press. */
  error: string | null;
  clearError: () => void;
}

/**
 * `act` fails by throwing, or by handing back a reply with `ok` false. `whatFailed` stands before the reason, as in
 * "Couldn't save: disk full"; with null the reason stands alone. When the control has gone meanwhile, a toast tells.
 */
export function useAction<Args extends unknown[]>(
  whatFailed: string | null,
  act: (...args: Args) => Promise<unknown>,
): Action<Args> {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const running = useRef(false);
  const shown = useRef(false);
  const latest = useRef({ whatFailed, act });
  useLayoutEffect(() => {
    latest.current = { whatFailed, act };
  });
  useEffect(() => {
    shown.current = true;
    return () => {
      shown.current = false;
    };
  }, []);

  const run = useCallback(async (...args: Args) => {
    if (running.current) return false;
    const { whatFailed, act } = latest.current;
    running.current = true;
    setBusy(true);
    setError(null);
    try {
      const refusal = refusalIn(await act(...args));
      if (refusal) throw refusal;
      return true;
    } catch (failure) {
      const message = failureText(failure, whatFailed ?? undefined);
      if (shown.current) setError(message);
      else useStore.getState().pushAppToast({ tone: 'error', message });
      return false;
    } finally {
      running.current = false;
      setBusy(false);
    }
  }, []);

  return { run, busy, error, clearError: useCallback(() => setError(null), []) };
}
