/** Every terminal and chat that the user has opened. They stay mounted; one of them is seen. */
import { useStore } from '../foundation/store/store.ts';
import { useLasting } from '../foundation/use-lasting.ts';
import type { ListedWindow } from '../rules/place.ts';
import { launchOptionsOf } from './launch-options.ts';
import { modeIdOf } from './modes.ts';
import { PanelShell } from './panel-shell.tsx';
import { Terminal } from './screens.tsx';
import styles from './shell.module.css';
import { ownerOf } from './terminals.ts';
import type { useSessionMode } from './use-session-mode.ts';
import { type useModelControls, useVisitedChats, VisitedChat } from './visited-chats.tsx';

/** Most that are missing are back before this: nothing is said of them. */
const PATIENCE_MS = 2000;

interface SessionPanelsProps {
  active: ListedWindow | null;
  /** Keys and focus must not reach a session that lies under something else. */
  covered: boolean;
  session: ReturnType<typeof useSessionMode>;
  modelControls: ReturnType<typeof useModelControls>;
}

/**
 * Draws two lists from different sources: terminals from the session's mounts and chats from the
 * visited ids. Terminals need a mode other than 'chat' and chats need exactly 'chat', so the two
 * kinds never show together. Both lists are keyed by their own identity, so a switch changes props
 * and does not mount a session anew.
 */
export function SessionPanels({ active, covered, session, modelControls }: SessionPanelsProps) {
  const { mode, setMode, launchers, mounts } = session;
  const activeSessionId = active?.window.opencodeSessionId ?? null;
  const visited = useVisitedChats(activeSessionId);
  // A missing window that has a session id doesn't count, so the notice speaks of plain terminals
  // only.
  const hasEnded = useLasting(
    useStore(({ missingFront }) => missingFront !== null && !missingFront.window.opencodeSessionId),
    PATIENCE_MS,
  );
  return (
    <>
      {hasEnded && !covered && (
        <p className={styles.waiting} role="status">
          This terminal was closed on your box.
        </p>
      )}
      {[...mounts].map(([key, mount]) => {
        // The owner has to match as well as the mode, because mounts of other windows stay in the
        // map and may have the same mode id. The null check must come before ownerOf(active).
        const shown =
          !covered &&
          active !== null &&
          mount.owner === ownerOf(active) &&
          mode !== 'chat' &&
          modeIdOf(mode) === mount.modeId;
        // Undefined when no launcher has the mount's mode id; the terminal then gets no launcher.
        // The flags are passed as a function, so they are worked out when asked for, not at each
        // drawing.
        const launcher = launchers.find(({ id }) => id === mount.modeId);
        return (
          <PanelShell key={key} active={shown}>
            <div className={styles.terminal}>
              <Terminal
                sessionKey={key}
                cwd={mount.cwd}
                launcher={launcher && { id: launcher.id, flags: () => launchOptionsOf(launcher) }}
                tmuxTarget={mount.tmuxTarget}
                isOld={mount.isOld}
                active={shown}
              />
            </div>
          </PanelShell>
        );
      })}

      {visited.map(sessionId => {
        const shown = !covered && sessionId === activeSessionId && mode === 'chat';
        return (
          <PanelShell key={sessionId} active={shown}>
            <VisitedChat
              sessionId={sessionId}
              isActive={shown}
              mode={mode}
              onModeChange={setMode}
              availableLaunchers={launchers}
              registerModelControl={modelControls.register}
              unregisterModelControl={modelControls.unregister}
            />
          </PanelShell>
        );
      })}
    </>
  );
}
