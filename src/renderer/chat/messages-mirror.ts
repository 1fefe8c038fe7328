import { useEffect } from 'react';
import { useStore } from '../foundation/store/store.ts';
import { transcriptSignature } from '../header/artifacts/signature.ts';
import type { TranscriptState } from '../stream/transcript.ts';

/**
 * Keeps the session's messages in the store, for the artifacts panel. Text that streams into a part isn't passed on:
 * each piece would wake every reader of the store.
 */
export function useMessagesMirror({ sessionId, store }: TranscriptState, isWanted: boolean): void {
  useEffect(() => {
    if (!isWanted) return;
    const { setChatMessages } = useStore.getState();
    let mirrored = '';
    const mirror = () => {
      const messages = store.getState().messages ?? [];
      const signature = transcriptSignature(messages);
      if (signature === mirrored) return;
      mirrored = signature;
      setChatMessages(sessionId, messages);
    };
    mirror();
    const stop = store.subscribe(mirror);
    return () => {
      stop();
      setChatMessages(sessionId, []);
    };
  }, [sessionId, store, isWanted]);
}
