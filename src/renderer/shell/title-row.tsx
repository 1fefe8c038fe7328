/** The bar across the top of what is no chat: a terminal, or a new session. A chat brings its own. */
import { SquareTerminal } from 'lucide-react';
import { IconButton } from '../foundation/kit/buttons.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { StatusDot } from '../foundation/kit/labels.tsx';
import { PANE } from '../foundation/kit/panes.ts';
import { SidebarRevealButton } from '../foundation/kit/sidebar-toggle.tsx';
import { voiceUi } from '../foundation/platform.ts';
import type { SessionMode } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { CallButton } from '../header/call-button.tsx';
import type { ListedWindow } from '../rules/place.ts';
import { describe } from './connection.tsx';
import styles from './title-row.module.css';

interface TitleRowProps {
  /**
   * Null when no window is active; the row then falls back to the store's project name and shows
   * no window name.
   */
  active: ListedWindow | null;
  /** A new session has no place yet. */
  isDraft: boolean;
  /**
   * Shows the connection's state in words, unless boxRefuses is set.
   */
  lineIsDown: boolean;
  mode: SessionMode;
  setMode: (mode: SessionMode) => void;
}

export function TitleRow({ active, isDraft, lineIsDown, mode, setMode }: TitleRowProps) {
  const activeProjectName = useStore(state => state.activeProjectName);
  // An active window's own project wins over the store's. A window "logs" in the tmux session
  // "api" reads "api / logs"; without a window only the project's name stands there, and a draft
  // shows neither.
  const project = active?.project.tmuxSession ?? activeProjectName;
  const connection = useStore(state => state.connectionState);
  const boxRefuses = useStore(state => state.boxRefuses);
  // Doesn't depend on lineIsDown, so this notice and the connection's state can stand side by
  // side.
  const boxStale = useStore(state => state.boxStale);
  return (
    <header className={classes(styles.row, isDraft && styles.bare)} {...PANE}>
      <SidebarRevealButton />
      {project && !isDraft && (
        <span className={styles.place}>
          {project}
          {active && (
            <>
              {' / '}
              <b>{active.window.name}</b>
            </>
          )}
        </span>
      )}
      {lineIsDown && !boxRefuses && (
        <span className={styles.state} title={describe(connection)}>
          · {describe(connection)}
        </span>
      )}
      {boxStale && (
        <span
          className={styles.state}
          title="The server's tmux is unreachable — showing the last known session list."
        >
          <StatusDot tone="warn" />
          last known state
        </span>
      )}
      <span className={styles.spring} />
      {voiceUi && <CallButton />}
      {active?.window.opencodeSessionId && !isDraft && <ModeToggle mode={mode} setMode={setMode} />}
    </header>
  );
}

/** The way back from a session's terminal to its chat, and from an agent's own terminal to the plain one. */
function ModeToggle({ mode, setMode }: Pick<TitleRowProps, 'mode' | 'setMode'>) {
  // Only 'terminal' leads to 'chat'; every other mode leads to 'terminal'. From an agent's own
  // terminal the chat is thus two clicks away: the first gives 'terminal', the second 'chat'.
  // Without "as const" the pairs would widen to string arrays, and next would no longer fit what
  // setMode takes.
  const [next, label] =
    mode === 'terminal' ? (['chat', 'Chat'] as const) : (['terminal', 'Terminal'] as const);
  // Label and title name the mode that a click leads to, not the present one.
  return (
    <IconButton
      label={label}
      title={`Switch to ${label}`}
      icon={<SquareTerminal size={16} />}
      onClick={() => setMode(next)}
    />
  );
}
