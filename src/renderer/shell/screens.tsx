/** The large screens. The window and its sidebar stand before their code has been read. */
import { useEffect, useState } from 'react';
import { late } from '../foundation/late.tsx';

export const ChatScreen = late(() => import('./chat-screen.tsx').then(code => code.ChatScreen));
export const RunChatScreen = late(() => import('./chat-screen.tsx').then(code => code.RunChatScreen));
export const NewSessionScreen = late(() =>
  import('../new-session/new-session-screen.tsx').then(code => code.NewSessionScreen),
);
export const Onboarding = late(() => import('../onboarding/onboarding.tsx').then(code => code.Onboarding));
export const WhatsNewModal = late(() =>
  import('./whats-new/whats-new-modal.tsx').then(code => code.WhatsNewModal),
);
export const GlobalToasts = late(() => import('./global-toasts.tsx').then(code => code.GlobalToasts));
export const Terminal = late(() => import('../files/terminal/terminal.tsx').then(code => code.Terminal));
export const CtoPanel = late(() => import('../cto/cto-panel.tsx').then(code => code.CtoPanel));
export const RoutinesRoot = late(() =>
  import('../routines/routines-root.tsx').then(code => code.RoutinesRoot),
);
export const Settings = late(() => import('../settings/settings.tsx').then(code => code.Settings));
export const ArtifactsPanel = late(() =>
  import('../header/artifacts/artifacts-panel.tsx').then(code => code.ArtifactsPanel),
);
export const ArtifactPreview = late(() =>
  import('../transcript/media/artifact-preview.tsx').then(code => code.PathPreview),
);
export const InboxPalette = late(() =>
  import('../header/review/inbox-palette.tsx').then(code => code.InboxPalette),
);
export const UsageResumeModal = late(() =>
  import('../seats/usage/usage-resume-modal.tsx').then(code => code.UsageResumeModal),
);
export const SearchPalette = late(() =>
  import('./palettes/search-palette.tsx').then(code => code.SearchPalette),
);

/** Fetches ahead what is likely to be opened, the likeliest first. */
const NEXT: (() => unknown)[] = [
  NewSessionScreen.fetch,
  SearchPalette.fetch,
  Settings.fetch,
  () => import('../cto/cto-panel.tsx').then(code => code.Overview.fetch()),
  ArtifactsPanel.fetch,
  () => import('../header/artifacts/artifacts-panel.tsx').then(code => code.BranchReview.fetch()),
  InboxPalette.fetch,
  () => import('../header/review/review-overlay.tsx').then(code => code.ReviewPane.fetch()),
  RoutinesRoot.fetch,
  // Until its form is there, a key that the CTO has asked for would be pasted into the prompt.
  () => import('../chat/cards/chat-cards.tsx').then(code => code.OpenResourceCard.fetch()),
];

/** One after the other, while the page has nothing else to do. */
function fetchNext(at = 0): void {
  NEXT[at]?.();
  if (at < NEXT.length) globalThis.requestIdleCallback?.(() => fetchNext(at + 1));
}

/** A start has its conversation on the screen well within this time. */
const START_MS = 1000;

/** Whether the start is over. Only then the code is fetched that is likely to be needed next. */
export function useStartIsOver(): boolean {
  const [isOver, setOver] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => {
      fetchNext();
      setOver(true);
    }, START_MS);
    return () => clearTimeout(timer);
  }, []);
  return isOver;
}
