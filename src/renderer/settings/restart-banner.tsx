import { boxApi } from '../foundation/api.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { ErrorLine } from '../foundation/kit/notes.tsx';
import { useStore } from '../foundation/store/store.ts';
import { useAction } from '../foundation/use-action.ts';
import { refusalIn } from '../rules/failures.ts';
import styles from './settings.module.css';

const clearFlag = () => useStore.getState().setOpencodeRestartNeeded(false);

async function performRestart(): Promise<void> {
  const refusal = refusalIn(await boxApi().opencodeRestart());
  if (refusal) throw refusal;
  clearFlag();
}

export function RestartBanner() {
  const needed = useStore(state => state.opencodeRestartNeeded);
  const { run, busy, error } = useAction('Restart failed', performRestart);
  if (!needed && !error) return null;
  return (
    <div className={styles.restart}>
      {needed && (
        <div role="status" className={styles.banner}>
          <p>
            An opencode restart is needed to apply recent model or endpoint changes. Restarting interrupts all
            running sessions.
          </p>
          <Button tone="default" size="sm" ariaDisabled={busy} onClick={() => run()}>
            {busy ? 'Restarting…' : 'Restart opencode'}
          </Button>
          <Button tone="ghost" size="sm" disabled={busy} onClick={clearFlag}>
            Later
          </Button>
        </div>
      )}
      {error && <ErrorLine message={error} />}
    </div>
  );
}
