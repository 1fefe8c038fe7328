import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { BreloPreload } from '../../shared/bridge.ts';
import { cancelClaim } from '../box/pairing.ts';
import { getBreloPreload } from '../foundation/bridge.ts';
import { savedServer } from '../foundation/credentials.ts';
import { useStore } from '../foundation/store/store.ts';
import { parsePairPayload } from '../rules/pairing.ts';
import { LockedPairing } from './install/locked-pairing.tsx';
import { SshInstallStep } from './install/ssh-install-step.tsx';
import { ManualPairPanel } from './manual-pair-panel.tsx';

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

  const heading = useRef<HTMLHeadingElement>(null);
  // Anybody may have sent the link, and the next Enter may be meant for a message to an agent.
  const keepKeysFromForm = useEffectEvent(() => onKeep && heading.current?.focus());
  useEffect(() => {
    if (link !== null) keepKeysFromForm();
  }, [link]);

  const bridge = getBreloPreload();
  const installer = bridge?.installerStart ? (bridge as BreloPreload) : undefined;
  const pairingAgain = useStore(state => state.pairingAgain);
  const [isManual, setManual] = useState(pairingAgain);
  const hasLink = useStore(state => state.pendingPairLink !== null || state.pairLinkError !== null);
  if (hasLink && !isManual) setManual(true);
  const backToPicker = () => {
    cancelClaim();
    useStore.getState().setPendingPairLink(null);
    setManual(false);
  };

  // The host keeps a token whose key it can't get, and gives none.
  const isLocked = useStore(({ serverUrl, boxId, boxToken }) => Boolean(serverUrl && boxId && !boxToken));
  const [pairsAnew, setPairsAnew] = useState(false);
  if (installer && isLocked && !pairsAnew && !hasLink)
    return <LockedPairing bridge={installer} onPairAnew={() => setPairsAnew(true)} />;

  return (
    <>
      <h2 ref={heading} tabIndex={-1}>
        Connect your server
      </h2>
      <p>
        {pairingAgain && isManual
          ? "Your box no longer accepts this device's old pairing. A new code pairs it again."
          : 'Pick the machine you want to run Brelo on. It installs itself over SSH and pairs with this app — no terminal needed.'}
      </p>
      {installer && !isManual ? (
        <SshInstallStep
          bridge={installer}
          onPaired={onPaired}
          onPairManually={() => setManual(true)}
          onKeep={onKeep}
        />
      ) : (
        <ManualPairPanel
          key={form.key}
          prefill={parsePairPayload(link)}
          knownServer={pairingAgain ? savedServer() : ''}
          fromClipboard={link !== null && link === clipboardLink}
          onPaired={onPaired}
          onKeep={onKeep}
          onBackToPicker={installer && backToPicker}
        />
      )}
    </>
  );
}

/** Looks for a pair link on the clipboard whenever the user comes to the window. Returns the last one that it took. */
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
