/**
 * The large screens, which the first frame can do without: the window and its sidebar stand before their code has
 * been read. It is fetched as soon as that frame is drawn, so nobody waits for it later.
 */
import { type ComponentType, lazy, type ReactNode, Suspense } from 'react';

function late<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  const Screen = lazy(async () => ({ default: await load() })) as unknown as ComponentType<Props>;
  return (props: Props): ReactNode => (
    <Suspense>
      <Screen {...props} />
    </Suspense>
  );
}

const loadChat = () => import('../chat/chat-panel.tsx').then(module => module.ChatPanel);
const loadNewSession = () =>
  import('../new-session/new-session-screen.tsx').then(module => module.NewSessionScreen);
const loadOnboarding = () => import('../onboarding/onboarding.tsx').then(module => module.Onboarding);
const loadNews = () => import('./whats-new/whats-new-modal.tsx').then(module => module.WhatsNewModal);

export const ChatPanel = late(loadChat);
export const NewSessionScreen = late(loadNewSession);
export const Onboarding = late(loadOnboarding);
export const WhatsNewModal = late(loadNews);

export function fetchScreens(): void {
  for (const load of [loadChat, loadNewSession, loadOnboarding, loadNews]) load().catch(() => {});
}
