import { useEffect, useEffectEvent } from 'react';
import { useStore } from '../foundation/store/store.ts';
import { describeError } from '../rules/failures.ts';

/** Stands in for a dialog that can't be drawn: unseen and still open, it would keep the window's keys. */
export function LostDialog({ error, onClose }: { error: Error; onClose: () => void }) {
  const close = useEffectEvent(onClose);
  useEffect(() => {
    useStore.getState().pushAppToast({ tone: 'error', message: describeError(error, "Couldn't show that") });
    close();
  }, [error]);
  return null;
}
