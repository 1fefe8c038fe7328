/*
 * Reads a session's artifacts from the box while the panel is open, by the clock and whenever the
 * transcript's signature changes. Each answer is checked by readArtifacts and stamped with its
 * time, from which days and expiry are reckoned. The last good list is kept beside the reader and
 * stands in when there is no current data.
 */
import { useState } from 'react';
import { boxApi } from '../../foundation/api.ts';
import type { StoreFields } from '../../foundation/store/state.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useRead } from '../../foundation/use-read.ts';
import { readArtifacts } from './arrange.ts';
import { transcriptSignature } from './signature.ts';

const POLL_MS = 30_000;
const TRANSCRIPT_REFETCH_MS = 400;

/** Follows the session while the panel is open, and keeps the last list for its next opening. */
export function useArtifacts(sessionId: string, open: boolean) {
  const signatureIn = ({ chatMessages }: StoreFields) => transcriptSignature(chatMessages[sessionId]);
  const { data, error, reload } = useRead(
    open ? sessionId : null,
    async () => ({
      ...readArtifacts(await boxApi().artifactsList({ sessionId }), sessionId),
      now: Date.now(),
    }),
    {
      everyMs: POLL_MS,
      steady: true,
      settleMs: TRANSCRIPT_REFETCH_MS,
      // The store reports every change. `changed` is called just when this session's signature
      // differs.
      changes: (_, changed) => [
        useStore.subscribe((state, before) => signatureIn(state) === signatureIn(before) || changed()),
      ],
    },
  );
  const [held, setHeld] = useState(data);
  // Set while drawing, which React allows for a component's own state. The comparison ends the
  // repetition.
  if (data && data !== held) setHeld(data);
  return { list: data ?? held, error, reload };
}

export type Artifacts = ReturnType<typeof useArtifacts>;
