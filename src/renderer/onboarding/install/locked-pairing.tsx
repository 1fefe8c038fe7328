/*
 * Asks the host to open a pairing whose key the keyring holds back, once on mount and again at
 * each press of the button. An opened pairing reloads the page, a lost key leaves only pairing
 * anew, and any other end keeps the user here to try again.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { BreloPreload } from '../../../shared/bridge.ts';
import { Button, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { useIsShown } from '../../foundation/use-is-shown.ts';
import styles from './install.module.css';

interface LockedPairingProps {
  bridge: Pick<BreloPreload, 'authUnlock'>;
  onPairAnew: () => void;
}

/** There is a pairing, but the system doesn't give the key to it: perhaps its question waits for an answer. */
export function LockedPairing({ bridge, onPairAnew }: LockedPairingProps) {
  // Begins as "asking", so that the button is disabled from the first render, while the mount's
  // own request runs.
  const [state, setState] = useState<'asking' | 'idle' | 'locked' | 'lost'>('asking');
  const isShown = useIsShown();
  // `ifLocked` is the state for an end that is neither "open" nor "lost". The request on mount
  // passes "idle" and fails without a message; a press passes "locked" and gets the error line.
  const unlock = async (ifLocked: 'idle' | 'locked') => {
    setState('asking');
    // A rejected call counts as still locked, so the button comes back.
    const end = await bridge.authUnlock().catch(() => 'locked');
    // "Pair again instead" stays enabled during the wait, so the user may have left; a reload now
    // would interrupt what they went on to.
    if (!isShown()) return;
    // The page starts with what the host holds.
    if (end === 'open') location.reload();
    else setState(end === 'lost' ? end : ifLocked);
  };
  // An effect event may be left out of the dependencies, so the empty list below asks on mount and
  // not on each render.
  const awaitStart = useEffectEvent(() => void unlock('idle'));
  useEffect(() => awaitStart(), []);

  if (state === 'lost') {
    return (
      <>
        <h2 tabIndex={-1}>Your pairing can't be opened any more</h2>
        <p>Your keyring has lost the key to it. Pair again with a new code from your server.</p>
        <div className={styles.locked}>
          <Button tone="primary" onClick={onPairAnew}>
            Pair again
          </Button>
        </div>
      </>
    );
  }
  return (
    <>
      <h2 tabIndex={-1}>Your pairing is locked in your keyring</h2>
      <p>Unlock the keyring when your system asks for it, and Brelo goes on with your server.</p>
      <div className={styles.locked}>
        <Button tone="primary" disabled={state === 'asking'} onClick={() => unlock('locked')}>
          Try again
        </Button>
        <button type="button" className={LINK_BTN} onClick={onPairAnew}>
          Pair again instead
        </button>
        {state === 'locked' && <ErrorLine message="The keyring is still locked." />}
      </div>
    </>
  );
}
