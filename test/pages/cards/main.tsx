/*
 * Connects first and only then reads the first project from the store, whose windows it needs for
 * drawing. It shows a session for each of them along with the notices, or just the one session
 * whose index the `window` query names. Toasts are drawn either way.
 */
import { useStore } from '../../../src/renderer/foundation/store/store.ts';
import { GlobalToasts } from '../../../src/renderer/shell/global-toasts.tsx';
import { connect, draw, query } from '../page.tsx';
import styles from './cards.module.css';
import { Notices } from './notices.tsx';
import { Session } from './session.tsx';

await connect();
const { tmuxSession, defaultCwd, windows } = useStore.getState().projects[0]!;
/**
 * A query of "0" is a non-empty string and so counts as given, which lets window 0 be shown alone.
 */
const wanted = query.get('window');
draw(
  <main className={wanted ? undefined : styles.sheet}>
    {windows
      .filter(({ index }) => !wanted || index === Number(wanted))
      .map(({ index, opencodeSessionId }) => (
        <Session
          key={index}
          sessionId={opencodeSessionId!}
          place={{ project: tmuxSession, window: index }}
          cwd={defaultCwd}
        />
      ))}
    {!wanted && <Notices />}
    <GlobalToasts />
  </main>,
);
