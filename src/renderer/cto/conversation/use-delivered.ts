import { useEffect, useMemo, useRef, useState } from 'react';
import type { CtoConversationState } from '../../../shared/cto.ts';
import type { TranscriptState } from '../../stream/transcript.ts';
import { TRANSCRIPT_TAIL_LIMIT } from '../../stream/transcript-fetch.ts';
import { useLive } from '../../stream/use-live.ts';
import { humanSends, isFinished } from './queue.ts';

/**
 * The ids of the user's messages that the transcript has, or has had: a long turn pushes its prompt out of the tail.
 * One that the queue names and that is missing is asked for, once.
 */
export function useDelivered(
  transcript: TranscriptState,
  queue: CtoConversationState | null,
): ReadonlySet<string> {
  const [seen] = useState(() => new Set<string>());
  const asked = useRef<Set<string>>(null);
  // As one text, so that a reply that streams changes nothing here.
  const ids = useLive(transcript.store, ({ messages }) =>
    messages?.flatMap(({ info }) => (info.role === 'user' ? info.id : [])).join('\n'),
  );

  const delivered = useMemo(() => {
    for (const id of ids ? ids.split('\n') : []) seen.add(id);
    if (ids !== undefined && queue && !asked.current) {
      asked.current = new Set();
      // What the first load lacks is older than its tail if it has ended, or if one turn fills all of that tail.
      const isOneTurn = ids === '' && transcript.messages!.length >= TRANSCRIPT_TAIL_LIMIT;
      for (const send of humanSends(queue))
        if (send.messageID && (isOneTurn || isFinished(send))) seen.add(send.messageID);
    }
    return new Set(seen);
  }, [ids, queue, seen, transcript]);

  useEffect(() => {
    for (const { messageID: id } of humanSends(queue)) {
      if (!id || !asked.current || asked.current.has(id) || delivered.has(id)) continue;
      asked.current.add(id);
      transcript.scheduleRefetch();
    }
  }, [delivered, queue, transcript]);
  return delivered;
}
