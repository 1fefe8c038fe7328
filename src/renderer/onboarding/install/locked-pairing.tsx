import { useRef, useState } from 'react';
import type { BreloPreload } from '../../../shared/bridge.ts';
import { Button, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import styles from './install.module.css';

interface LockedPairingProps {
  bridge: Pick<BreloPreload, 'authUnlock'>;
  onPairAnew: () => void;
}

/** There is a pairing, but the system doesn't give the key to it: perhaps its question went unanswered. */
export function LockedPairing({ bridge, onPairAnew }: LockedPairingProps) {
  const [state, setState] = useState<'idle' | 'asking' | 'locked'>('idle');
  const busy = useRef(false);
  const tryAgain = async () => {
    if (busy.current) return;
    busy.current = true;
    setState('asking');
    const isOpen = await bridge.authUnlock().catch(() => false);
    busy.current = false;
    // The page starts with what the host holds.
    if (isOpen) location.reload();
    else setState('locked');
  };
  return (
    <>
      <h2 tabIndex={-1}>Your pairing is locked in your keyring</h2>
      <p>Unlock the keyring when your system asks for it, and Brelo goes on with your server.</p>
      <div className={styles.locked}>
        <Button tone="primary" disabled={state === 'asking'} onClick={tryAgain}>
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
