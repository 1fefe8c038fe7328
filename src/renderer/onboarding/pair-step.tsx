import { useEffect, useEffectEvent, useState } from 'react';
import { getBreloPreload } from '../foundation/bridge.ts';
import { useStore } from '../foundation/store/store.ts';
import { parsePairPayload } from '../rules/pairing.ts';
import { ManualPairPanel } from './manual-pair-panel.tsx';
import styles from './onboarding.module.css';

interface PairStepProps {
  onPaired: () => Promise<void>;
  onKeep?: () => void;
}

/** The first step: the client gets its box. */
export function PairStep({ onPaired, onKeep }: PairStepProps) {
  const clipboardLink = useClipboardLink();
  const link = useStore(state => state.pendingPairLink);
  // Each link takes a new form, which stays when the link has served.
  const [form, setForm] = useState({ link, key: 0 });
  if (link !== form.link) setForm({ link, key: link === null ? form.key : form.key + 1 });
  return (
    <section className={styles.step}>
      <h2>Connect your server</h2>
      <ManualPairPanel
        key={form.key}
        prefill={parsePairPayload(link)}
        fromClipboard={link !== null && link === clipboardLink}
        onPaired={onPaired}
        onKeep={onKeep}
      />
    </section>
  );
}

/** Looks for a pair link whenever the user comes to the window, and answers the last one that it took. */
function useClipboardLink(): string | null {
  const [taken, setTaken] = useState<string | null>(null);
  const take = useEffectEvent((text: string) => {
    const link = text.trim();
    if (link === taken || !parsePairPayload(link)) return;
    const { pendingPairLink, setPendingPairLink } = useStore.getState();
    // A link that the user has opened goes before one that merely lies there.
    if (pendingPairLink !== null && pendingPairLink !== taken) return;
    setTaken(link);
    setPendingPairLink(link);
  });
  useEffect(() => {
    const bridge = getBreloPreload();
    if (!bridge?.readClipboardText) return;
    let ended = false;
    const look = () => {
      bridge.readClipboardText?.().then(
        text => ended || take(text),
        () => {},
      );
    };
    look();
    window.addEventListener('focus', look);
    return () => {
      ended = true;
      window.removeEventListener('focus', look);
    };
  }, []);
  return taken;
}
