import '../../../src/renderer/foundation/theme/base.css';
import { StrictMode, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { installHttpTransport } from '../../../src/renderer/box/pairing.ts';
import { GlobalToasts } from '../../../src/renderer/foundation/kit/toasts.tsx';
import { useStore } from '../../../src/renderer/foundation/store/store.ts';
import { applyTheme } from '../../../src/renderer/foundation/theme/theme.ts';
import styles from './cards.module.css';
import { Notices } from './notices.tsx';
import { Session } from './session.tsx';

declare const BOX: { serverUrl: string; boxToken: string };

const query = new URLSearchParams(location.search);
applyTheme(query.get('theme') === 'light' ? 'light' : 'dark');
installHttpTransport({ brelo_server: BOX.serverUrl, brelo_token: BOX.boxToken });

/** All sessions side by side, or the one window that the address names. */
function Page() {
  const project = useStore(({ projects }) => projects[0]);
  useEffect(() => void useStore.getState().refresh(), []);
  const wanted = query.get('window');
  const shown = project?.windows.filter(({ index }) => !wanted || index === Number(wanted)) ?? [];
  return (
    <main className={wanted ? undefined : styles.sheet}>
      {shown.map(({ index, opencodeSessionId }) => (
        <Session
          key={index}
          sessionId={opencodeSessionId!}
          tmuxSession={project!.tmuxSession}
          windowIndex={index}
          cwd={project!.defaultCwd}
        />
      ))}
      {!wanted && <Notices />}
      <GlobalToasts />
    </main>
  );
}

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Page />
  </StrictMode>,
);
