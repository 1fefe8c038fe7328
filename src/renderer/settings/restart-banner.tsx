/*
 * Offers a restart of the chat engine when the store says one is needed, and shows how it went.
 * The promise of a running restart is kept outside the component, so it outlives the banner, and a
 * banner mounted later joins it. Leaving the box drops that promise.
 */
import { useEffect } from 'react';
import { onBoxLeft } from '../foundation/box-left.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { ErrorLine } from '../foundation/kit/notes.tsx';
import { useStore } from '../foundation/store/store.ts';
import { useAction } from '../foundation/use-action.ts';
import { restartChatEngine } from '../seats/restart-engine.ts';
import styles from './settings.module.css';

const clearFlag = () => useStore.getState().setOpencodeRestartNeeded(false);

/** Settings that are closed and opened again show it and start no second one, which would end new turns for nothing. */
let underWay: Promise<void> | null = null;
onBoxLeft(() => {
  underWay = null;
});

function performRestart(): Promise<void> {
  if (underWay) return underWay;
  const restart = restartChatEngine().finally(() => {
    // After the box was left, a newer restart may already stand here; the end of the old one
    // mustn't clear it.
    if (underWay === restart) underWay = null;
  });
  underWay = restart;
  return restart;
}

export function RestartBanner() {
  const needed = useStore(state => state.opencodeRestartNeeded);
  const { run, busy, error } = useAction('Restart failed', performRestart);
  useEffect(() => {
    // Running the action again only hands back the promise under way, which gives this new banner
    // its busy state and any error.
    if (underWay) void run();
  }, [run]);
  // An error keeps the block on the page even when the flag has been cleared.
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
