import { useRef } from 'react';
import { useRead } from '../../foundation/use-read.ts';

/** A read that also takes an answer got elsewhere. That lands as a read does, so an older one can't undo it. */
export function useAdoptingRead<T>(key: string | null, read: () => Promise<T>, everyMs?: number) {
  const adopted = useRef<T | null>(null);
  const shown = useRead(key, async () => adopted.current ?? read(), { everyMs });
  function adopt(answer: T): Promise<unknown> {
    adopted.current = answer;
    const landed = shown.reload();
    adopted.current = null;
    return landed;
  }
  return { ...shown, adopt };
}
