import '../../../src/renderer/foundation/theme/base.css';
import { StrictMode, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { installHttpTransport } from '../../../src/renderer/box/pairing.ts';
import { useStore } from '../../../src/renderer/foundation/store/store.ts';
import { applyTheme } from '../../../src/renderer/foundation/theme/theme.ts';
import { Chat } from './chat.tsx';

declare const BOX: { serverUrl: string; boxToken: string };

const query = new URLSearchParams(location.search);
applyTheme(query.get('theme') === 'light' ? 'light' : 'dark');
installHttpTransport({ brelo_server: BOX.serverUrl, brelo_token: BOX.boxToken });

/** The first window of the project that the address names. */
function Page() {
  const name = query.get('project') ?? 'infra';
  const project = useStore(({ projects }) => projects.find(({ tmuxSession }) => tmuxSession === name));
  const window = project?.windows[0];
  useEffect(() => void useStore.getState().refresh(), []);
  return (
    window?.opencodeSessionId && (
      <Chat
        sessionId={window.opencodeSessionId}
        cwd={project?.defaultCwd ?? ''}
        tmuxSession={name}
        windowIndex={window.index}
      />
    )
  );
}

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Page />
  </StrictMode>,
);
