/*
 * Joins an InstallFlow to the connect panel: the flow holds the install's state, and this
 * component holds what the user types about the target. A start resolves the current selection and
 * hands the target to the flow, or shows why it can't be used. From then on the flow's state
 * decides what the panel draws, the prompts it asks and the moment the focus moves on. The panel
 * reports actions by name, and `acts` leads them back to the flow or to the parent.
 */
import { useEffect, useRef, useState } from 'react';
import type { BreloPreload } from '../../../shared/bridge.ts';
import { nowMs, subscribeTick, WORKING_TICK_MS } from '../../foundation/clock.ts';
import { LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { useRead } from '../../foundation/use-read.ts';
import { useFlow } from '../../seats/sign-in/flow.ts';
import { ConnectPanel } from '../connect-panel.tsx';
import { deriveConnectPanel, type PanelAction } from '../connect-panel-model.ts';
import { CUSTOM_HOST_VALUE, resolveInstallTarget, type TargetError } from '../install-target.ts';
import { TargetSummary } from '../target-summary.tsx';
import { HostPicker } from './host-picker.tsx';
import styles from './install.module.css';
import { InstallFlow } from './install-flow.ts';
import { SecretPrompt, TrustPrompt } from './prompts.tsx';

/**
 * `onPaired` runs when the user presses on after pairing, not when the claim succeeds.
 */
interface SshInstallStepProps {
  bridge: BreloPreload;
  onPaired: () => Promise<void>;
  onPairManually: () => void;
  /** Given when there is a pairing to go back to. */
  onKeep?: () => void;
}

/** Installs the box's software on a host of the user's, and pairs with it. */
export function SshInstallStep({ bridge, onPaired, onPairManually, onKeep }: SshInstallStepProps) {
  const [flow, install] = useFlow(() => new InstallFlow(bridge));
  const { running, paired, prompt, lines, hostLabel } = install;
  // Counts time only while an install runs. The unsubscribe function is the effect's cleanup, so
  // the clock stops with the install or the step.
  useEffect(() => {
    if (!running) return;
    let last = nowMs();
    // A hidden window has no ticks, and the install goes on.
    return subscribeTick(WORKING_TICK_MS, () => {
      const now = nowMs();
      // Adds the time that really passed, not the tick's length: after 90 seconds without ticks,
      // the next one adds 90.
      flow.tick((now - last) / 1000);
      last = now;
    });
  }, [flow, running]);

  const list = useRead('ssh-hosts', () => bridge.installerListHosts());
  // Null means that the hosts are still being read. A read that ended without data gives an empty
  // list, which still lets the user type a host.
  const hosts = list.loading ? null : (list.data ?? []);
  // The empty alias stands for no choice yet; the line for `selection` fills it in.
  const [typed, setTyped] = useState({ alias: '', host: '', port: '', user: 'root', identityFile: '' });
  const [targetError, setTargetError] = useState<TargetError | null>(null);
  const isOffered = typed.alias === CUSTOM_HOST_VALUE || hosts?.some(({ alias }) => alias === typed.alias);
  // Derived at each render, so it follows the list. With a first host "prod" and nothing chosen it
  // is "prod"; a chosen host that a refresh no longer lists gives way to the first one; with no
  // hosts it is the custom entry.
  const selection = isOffered ? typed : { ...typed, alias: hosts?.[0]?.alias ?? CUSTOM_HOST_VALUE };

  const primary = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // Lets a keyboard user go on with Enter once the box is paired.
    if (paired) primary.current?.focus();
  }, [paired]);

  const start = () => {
    // Takes `selection` and not `typed`, whose alias may be empty or no longer on the list.
    const resolved = resolveInstallTarget(selection);
    if (resolved.ok) flow.install(resolved.target);
    else setTargetError(resolved.error);
  };
  // A retry resolves the selection afresh, so it uses edits made since the failure. An action
  // without an entry here does nothing.
  const acts: Partial<Record<PanelAction, () => unknown>> = {
    install: start,
    retry: start,
    cancel: () => flow.cancel(),
    editTarget: () => flow.editTarget(),
    pairManually: onPairManually,
    next: onPaired,
  };

  // The flow's fields go in whole, and those that the panel's model wants in another form are
  // added after them. The `key` on the secret prompt mounts a new one when the kind changes, so a
  // typed passphrase can't stay in the field for the sudo password.
  return (
    <ConnectPanel
      state={deriveConnectPanel({
        ...install,
        mode: 'ssh',
        hostsLoaded: hosts !== null,
        targetError: targetError?.message ?? null,
        logLineCount: lines.length,
        awaitingPrompt: prompt !== null,
      })}
      target={
        <div className={styles.target}>
          <HostPicker
            bridge={bridge}
            hosts={hosts}
            onRefresh={list.reload}
            selection={selection}
            error={targetError}
            onEdit={change => {
              // A file is chosen in a window of its own, while the form can still be typed in.
              setTyped(held => ({ ...held, alias: selection.alias, ...change }));
              // The error was about the selection before this edit.
              setTargetError(null);
            }}
            onSubmit={start}
          />
          {targetError && <ErrorLine message={targetError.message} />}
          <div className={styles.caption}>
            <button type="button" className={LINK_BTN} onClick={onPairManually}>
              Enter a pairing code instead
            </button>
            {onKeep && (
              <button type="button" className={LINK_BTN} onClick={onKeep}>
                Keep the current server
              </button>
            )}
          </div>
        </div>
      }
      targetSummary={<TargetSummary name={hostLabel || 'your server'} connected={paired} />}
      logLines={lines}
      onAction={action => acts[action]?.()}
      onCopyDiagnostics={() => flow.copyDiagnostics().catch(() => {})}
      primaryRef={primary}
    >
      {prompt &&
        ('fingerprint' in prompt ? (
          <TrustPrompt fingerprint={prompt.fingerprint} onAnswer={trust => flow.trustHostDecision(trust)} />
        ) : (
          <SecretPrompt
            key={prompt.secretKind}
            host={hostLabel}
            kind={prompt.secretKind}
            onAnswer={secret => flow.submitSecret(secret)}
          />
        ))}
    </ConnectPanel>
  );
}
