/** Keeps the artifacts panel's place. It hears the call for a review, which may come before the panel's code. */
import { useState } from 'react';
import { useEverOpened } from '../foundation/late.tsx';
import { usePageEvent } from '../foundation/page-events.ts';
import type { PanelMode } from '../header/artifacts/artifacts-panel.tsx';
import { ArtifactsPanel } from './screens.tsx';

export function ArtifactsSlot(props: { sessionId: string; cwd: string; open: boolean }) {
  // Fixed at the first render: a panel that is open from the start doesn't slide in.
  const [slidesIn] = useState(!props.open);
  const [mode, setMode] = useState<PanelMode>('artifacts');
  const [reviewCall, setReviewCall] = useState<object | null>(null);
  const [sessionId, setSessionId] = useState(props.sessionId);
  // Set during the render, so React starts over before drawing the panel, and the new session
  // never appears in the former one's review.
  if (sessionId !== props.sessionId) {
    setSessionId(props.sessionId);
    setMode('artifacts');
    setReviewCall(null);
  }
  usePageEvent('brelo-open-review', () => {
    setMode('review');
    // A new object each time, so a second call counts as a change though the mode is already
    // `review`.
    setReviewCall({});
  });
  const isWanted = useEverOpened(props.open);
  return (
    isWanted && (
      <ArtifactsPanel
        {...props}
        slidesIn={slidesIn}
        mode={mode}
        reviewCall={reviewCall}
        onModeChange={setMode}
      />
    )
  );
}
