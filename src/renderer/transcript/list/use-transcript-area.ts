import { useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import type { TranscriptState } from '../../stream/transcript.ts';
import type { TranscriptScroll } from './scroll.ts';

/**
 * For the element that holds a transcript: the tail stays in sight when cards or a longer text take of its height,
 * and the transcript is told when its reader has left the tail.
 */
export function useTranscriptArea(transcript: TranscriptState, scroll: TranscriptScroll) {
  const area = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const sizes = new ResizeObserver(scroll.keepToTail);
    sizes.observe(area.current!);
    return () => sizes.disconnect();
  }, [scroll]);

  const isFollowing = useStore(scroll.store, fields => fields.isFollowing);
  useEffect(() => {
    transcript.readsEarlier = !isFollowing;
  }, [transcript, isFollowing]);
  return { area, isFollowing };
}
