import { useEffect, useEffectEvent } from 'react';
import { useFlow } from './flow.ts';
import type { SeatSignIn } from './seat-sign-in.ts';

export interface SeatFlowHost {
  /** Called once, with what to tell the user. */
  onDone: (message: string) => void;
  onCancel: () => void;
}

/** Runs a seat's sign-in, and tells the host how it ended. */
export function useSeatFlow<F extends SeatSignIn<{ state: string }>>(
  create: () => F,
  { onDone, onCancel }: SeatFlowHost,
) {
  const [flow, { phase, since }] = useFlow(create);
  const message = phase.kind === 'done' && !phase.held ? phase.message : null;
  const tellDone = useEffectEvent(onDone);
  useEffect(() => {
    if (message !== null) tellDone(message);
  }, [message]);
  return { flow, phase, since, cancel: () => void flow.cancel(onCancel) };
}
