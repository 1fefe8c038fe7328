import { useEffect, useRef, useState } from 'react';
import { desktopHttpClientSeed, resolveTransportMode } from '../../shared/transport.ts';
import { adoptPairing, cancelClaim } from '../box/pairing.ts';
import { getBreloPreload } from '../foundation/bridge.ts';
import { BreloMark } from '../foundation/kit/mark.tsx';
import { useStore } from '../foundation/store/store.ts';
import { useTitleBarOverlaySync } from '../foundation/theme/title-bar.ts';
import styles from './onboarding.module.css';
import { usePairLinks } from './pair-links.ts';
import { PairStep } from './pair-step.tsx';
import { ProgressRail } from './progress-rail.tsx';
import { ProvidersStep } from './providers-step.tsx';

/** Stands in the whole window until the client has what it needs to work. */
export function Onboarding({ onDone }: { onDone: () => void }) {
  usePairLinks();
  useTitleBarOverlaySync('none');
  const isPaired = useStore(state => resolveTransportMode(state) === 'http');

  const hasLink = useStore(state => state.pendingPairLink !== null || state.pairLinkError !== null);
  const pairingAgain = useStore(state => state.pairingAgain);
  // A box that refuses this device is none to go on with, or to go back to.
  const hasBox = isPaired && !pairingAgain;
  const [step, setStep] = useState(hasBox ? 2 : 1);
  if (hasLink && step !== 1) setStep(1);

  const screen = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step brings its own heading.
  useEffect(() => {
    // A form that a link has filled keeps the focus that it took.
    if (!screen.current?.contains(document.activeElement)) screen.current?.querySelector('h2')?.focus();
  }, [step]);

  const enter = async () => {
    useStore.getState().setPendingPairLink(null);
    await prepareBox();
    useStore.setState({ pairingAgain: false });
    setStep(2);
  };
  const keepServer = async () => {
    cancelClaim();
    useStore.getState().setPendingPairLink(null);
    // An install may have paired the host already.
    await takeHeldPairing();
    onDone();
  };

  return (
    <main className={styles.window}>
      <div className={styles.column}>
        <h1 className={styles.brand}>
          <BreloMark size={36} />
          Brelo
        </h1>
        <ProgressRail current={step} />
        <section key={step} ref={screen} className={styles.step}>
          {step === 1 ? (
            <PairStep onPaired={enter} {...(hasBox && { onKeep: keepServer })} />
          ) : (
            <ProvidersStep onBack={() => setStep(1)} onContinue={onDone} />
          )}
        </section>
      </div>
    </main>
  );
}

/** The host's word and not the API's, which may still be that of another box. */
async function takeHeldPairing(): Promise<void> {
  const held = await getBreloPreload()?.configGet?.();
  const seed = desktopHttpClientSeed(held);
  if (seed) adoptPairing(seed.brelo_server, { boxId: held?.boxId ?? '', boxToken: seed.brelo_token });
}

/** After a pairing: whatever goes wrong here, the next screen finds out and says. */
async function prepareBox(): Promise<void> {
  try {
    await takeHeldPairing();
    await useStore.getState().refresh();
  } catch (error) {
    console.warn('[brelo] post-pair pre-flight failed; advancing anyway:', error);
  }
}
