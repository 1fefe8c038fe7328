/*
 * Shows a GitHub sign-in by device code, from its preparation to a failure or an expired code. One
 * component begins a sign-in of its own and ends it when unmounted; the other draws a sign-in that
 * somebody else owns, as the cloning card does. Both read the stage from the sign-in's store, and
 * a retry calls its start again. Success has no stage here: it is reported through the callback
 * given to DeviceSignIn.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import { boxApi } from '../../foundation/api.ts';
import { useClockTick, WORKING_TICK_MS } from '../../foundation/clock.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { DeviceCodeSteps, withoutScheme } from '../../foundation/kit/device-code-steps.tsx';
import { Callout } from '../../foundation/kit/notes.tsx';
import { countdownLabel, DeviceSignIn, type SignInStage } from './device-sign-in.ts';
import styles from './github.module.css';
import { PanelHeader, PanelStep } from './panel-parts.tsx';

interface ConnectGithubPanelProps {
  /** Also called, at once, for a box that is signed in already. */
  onConnected: () => void;
  onCancel: () => void;
}

/** The sign-in ends with the panel. */
export function ConnectGithubPanel({ onConnected, onCancel }: ConnectGithubPanelProps) {
  // The effect below runs once for each mount, yet this calls the onConnected of the latest
  // drawing.
  const connected = useEffectEvent(onConnected);
  // Null until the effect has run, and nothing is drawn until then.
  const [signIn, setSignIn] = useState<DeviceSignIn | null>(null);
  useEffect(() => {
    // Begun in the effect and not while drawing, so that each start has a cleanup to stop it. The
    // method can be returned as it is because it is an arrow function bound to its instance.
    const begun = new DeviceSignIn(() => connected());
    begun.start();
    setSignIn(begun);
    return begun.stop;
  }, []);
  return signIn && <SignInPanel signIn={signIn} onCancel={onCancel} />;
}

export function SignInPanel({ signIn, onCancel }: { signIn: DeviceSignIn; onCancel: () => void }) {
  // The stage is also the key of the step below. A new stage mounts a new step, which may take the
  // focus, while a change within the stage, such as autoCopied, leaves the step in place.
  const shown = useStoreOf(signIn.store);
  return (
    <PanelStep key={shown.stage}>
      <Stage shown={shown} onRetry={signIn.start} onCancel={onCancel} />
    </PanelStep>
  );
}

/**
 * Has a component of its own, so that the clock redraws this label and not the whole panel. The
 * time left is worked out anew from the deadline at each drawing, so late ticks add no error.
 */
function Countdown({ deadline }: { deadline: number }) {
  useClockTick(WORKING_TICK_MS);
  return <span className={styles.countdown}>{countdownLabel(deadline - Date.now())} remaining</span>;
}

interface StageProps {
  shown: SignInStage;
  onRetry: () => void;
  onCancel: () => void;
}

/**
 * Handles the stages one by one; what remains for the last return is "error" or "expired".
 */
function Stage({ shown, onRetry, onCancel }: StageProps) {
  if (shown.stage === 'starting') return <p className={styles.waiting}>Preparing sign-in…</p>;
  if (shown.stage === 'code') {
    const { grantId, userCode, verificationUri: url } = shown.grant;
    // Tells the box to drop the grant, which stopping the sign-in doesn't do. The answer isn't
    // waited for, and a failure is ignored, since the user leaves either way.
    const cancel = () => {
      boxApi()
        .forgeDeviceCancel({ grantId })
        .catch(() => {});
      onCancel();
    };
    return (
      <>
        <PanelHeader
          title="Connect GitHub · Waiting for sign-in"
          trailing={<Countdown deadline={shown.deadline} />}
        />
        <div className={styles.body}>
          <DeviceCodeSteps
            url={url}
            displayUrl={withoutScheme(url)}
            code={userCode}
            autoCopied={shown.autoCopied}
          />
        </div>
        <div className={styles.footer}>
          <div className={styles.actions}>
            <Button tone="ghost" hook={styles.atEdge} onClick={cancel}>
              Cancel
            </Button>
          </div>
        </div>
      </>
    );
  }
  if (shown.stage === 'not-configured') {
    return (
      <>
        <PanelHeader title="Connect GitHub" />
        <div className={styles.body}>
          <Callout tone="warn">GitHub sign-in isn't configured on this server yet.</Callout>
          <div className={styles.actions}>
            <Button tone="ghost" hook={styles.atEdge} onClick={onCancel}>
              Back
            </Button>
          </div>
        </div>
      </>
    );
  }
  return (
    <>
      <PanelHeader title="Connect GitHub · Failed" />
      <div className={styles.body}>
        <Callout tone="danger">
          {shown.stage === 'error'
            ? `Couldn't sign in: ${shown.message}`
            : 'The sign-in code expired before it was entered.'}
        </Callout>
        <div className={styles.actions}>
          <Button tone="primary" onClick={onRetry}>
            Try again
          </Button>
          <Button tone="ghost" onClick={onCancel}>
            {shown.stage === 'error' ? 'Cancel' : 'Skip for now'}
          </Button>
        </div>
      </div>
    </>
  );
}
