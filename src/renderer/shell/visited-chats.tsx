/** The chats that the shell keeps: which there are, what each is told, and how a new model reaches them. */

import { memo, useDeferredValue, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { ModelRef } from '../../shared/config.ts';
import type { ChatPanelProps } from '../chat/chat-panel.tsx';
import { ErrorBoundary } from '../foundation/kit/error-boundary.tsx';
import { toggleArtifacts, useShownRightPanel } from '../foundation/right-panel.ts';
import { useStore } from '../foundation/store/store.ts';
import { resolveSessionOwner, windowAt } from '../rules/place.ts';
import { keepVisited } from './modes.ts';
import { ChatScreen } from './screens.tsx';
import styles from './shell.module.css';

/** Open chats take a new model at once; they register while they are mounted. */
export function useModelControls() {
  const controls = useRef(new Map<string, (model: ModelRef) => void>());
  return useMemo(
    () => ({
      register: (sessionId: string, apply: (model: ModelRef) => void) =>
        void controls.current.set(sessionId, apply),
      unregister: (sessionId: string) => void controls.current.delete(sessionId),
      apply: (sessionId: string, model: ModelRef) => {
        const apply = controls.current.get(sessionId);
        apply?.(model);
        return apply !== undefined;
      },
    }),
    [],
  );
}

/** Chats that were shown once stay mounted, so that coming back to them costs nothing. One that has a first prompt to
 * send is mounted for it, though nobody may be looking. */
export function useVisitedChats(activeSessionId: string | null): readonly string[] {
  const projects = useStore(state => state.projects);
  const firstPrompts = useStore(state => state.autoSubmitPrompts);
  const wanted = useMemo(
    () => [...new Set([...(activeSessionId ? [activeSessionId] : []), ...Object.keys(firstPrompts)])],
    [activeSessionId, firstPrompts],
  );
  const [visited, setVisited] = useState<readonly string[]>([]);
  useEffect(() => {
    setVisited(held => keepVisited(held, projects, wanted));
  }, [projects, wanted]);
  // A chat is mounted a frame after it was chosen. A letter that is sooner needs its field now.
  useLayoutEffect(() => {
    if (!activeSessionId || visited.includes(activeSessionId)) return;
    const hurry = () => flushSync(() => setVisited(held => keepVisited(held, projects, wanted)));
    window.addEventListener('keydown', hurry, true);
    return () => window.removeEventListener('keydown', hurry, true);
  }, [visited, projects, activeSessionId, wanted]);
  return visited;
}

type VisitedChatProps = Pick<
  ChatPanelProps,
  | 'sessionId'
  | 'isActive'
  | 'mode'
  | 'onModeChange'
  | 'availableLaunchers'
  | 'registerModelControl'
  | 'unregisterModelControl'
>;

/** Nobody sees what a hidden chat would draw; it is told everything anew when it is shown. */
const staysHidden = (before: VisitedChatProps, after: VisitedChatProps): boolean =>
  !before.isActive && !after.isActive && before.sessionId === after.sessionId;

/** The frame of a click only swaps the panels: the chats hear of it in the next. */
export const VisitedChat = memo(
  (props: VisitedChatProps) => <ChatInWindow {...useDeferredValue(props)} />,
  staysHidden,
);

/** Gives a chat what it needs to know of its window. */
const ChatInWindow = memo(function ChatInWindow(props: VisitedChatProps) {
  const { sessionId } = props;
  const owner = useStore(state => resolveSessionOwner(state.projects, sessionId));
  const missing = useStore(({ missingFront }) =>
    missingFront?.window.opencodeSessionId === sessionId ? missingFront : null,
  );
  // One that has left the list has no place to act on, but looks as it did.
  const known = useMemo(
    () => owner ?? (missing && resolveSessionOwner([missing.project], sessionId)),
    [owner, missing, sessionId],
  );
  const winName = useStore(
    ({ projects }) => missing?.window.name ?? (owner && windowAt(projects, owner)?.window.name) ?? null,
  );
  const running = useStore(state => state.liveRunning[sessionId]);
  const rightPanel = useShownRightPanel(sessionId);
  return (
    <ErrorBoundary data={[props.isActive, known, running]} className={styles.lostPanel}>
      <ChatScreen
        {...props}
        place={owner}
        project={known?.project ?? null}
        cwd={known?.cwd ?? ''}
        winName={winName}
        artifactsOpen={rightPanel === 'artifacts'}
        onToggleArtifacts={() => toggleArtifacts(sessionId)}
      />
    </ErrorBoundary>
  );
});
