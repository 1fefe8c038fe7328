/*
 * Opens the knowledge folder in the explorer of the chat in front. The chat is picked from the
 * store; pressing the button has the box resolve the folder's path, then sends out the open event
 * with that chat as owner, and finally tells the parent that the user has moved on. Without a chat
 * the button is disabled and a hint says why.
 */
import { useRef } from 'react';
import { useShallow } from 'zustand/shallow';
import { boxApi } from '../../foundation/api.ts';
import { dispatchOpenFile } from '../../foundation/explorer-file.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import type { StoreFields } from '../../foundation/store/state.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useAction } from '../../foundation/use-action.ts';
import { Help, Line } from '../page-parts.tsx';
import { describeFolderFailure } from './wording.ts';

const KNOWLEDGE_DIR = '~/.brelo/knowledge';

/** The chat in front, whose explorer can show the folder. */
function activeChat({ projects, activeProjectName, activeWindowByProject }: StoreFields) {
  const project = projects.find(({ tmuxSession }) => tmuxSession === activeProjectName);
  if (!project) return null;
  const { windows, tmuxSession, defaultCwd } = project;
  // Prefers the window chosen for this project, then the one marked active, then the first. With
  // no windows this is undefined, which the next check catches.
  const window =
    windows.find(({ index }) => index === activeWindowByProject[tmuxSession]) ??
    windows.find(({ active }) => active) ??
    windows[0];
  if (!window?.opencodeSessionId) return null;
  // An empty current path falls back to the project's folder too, which `??` would not do.
  return { sessionId: window.opencodeSessionId, cwd: window.paneCurrentPath || defaultCwd };
}

export function ViewKnowledge({ onNavigated }: { onNavigated?: () => void }) {
  // activeChat builds a new object on each call. The shallow comparison keeps the old one while
  // session and folder are the same, so unrelated store updates don't redraw this.
  const owner = useStore(useShallow(activeChat));
  const button = useRef<HTMLButtonElement>(null);
  const view = useAction(null, async () => {
    if (!owner) return;
    const reply = await boxApi().fsResolvePaths({ base: owner.cwd, paths: [KNOWLEDGE_DIR] });
    // Whoever has gone elsewhere meanwhile is left there.
    if (!button.current) return;
    const found = reply?.results?.[0];
    if (!found?.ok || found.kind !== 'dir' || !found.abs) throw new Error(describeFolderFailure(found));
    dispatchOpenFile({ abs: found.abs, kind: 'dir', owner });
    onNavigated?.();
  });

  return (
    <>
      <Line>
        <Button
          tone="default"
          buttonRef={button}
          ariaDisabled={!owner || view.busy}
          title={owner ? undefined : 'Open a chat session first; the Explorer opens inside a session.'}
          onClick={() => view.run()}
        >
          View knowledge
        </Button>
        {!owner && <Help>Open a chat session to view the folder in the Explorer.</Help>}
      </Line>
      {view.error && <ErrorLine message={view.error} />}
    </>
  );
}
