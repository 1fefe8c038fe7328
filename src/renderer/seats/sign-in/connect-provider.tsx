/** The card that connects one of the chat engine's providers. Its host removes it when it is done or left. */
import { useEffect, useEffectEvent } from 'react';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ExternalLink } from '../../foundation/markdown/external-link.tsx';
import { CLAUDE_SITE_URL } from '../../rules/hosts.ts';
import looks from '../looks.module.css';
import { ENDS_TURNS, SAVED_BUT_ENDS_TURNS } from '../restart-engine.ts';
import {
  ClaudeLoginBlock,
  FlowFrame,
  Halt,
  Preparing,
  ServerTerminal,
  SignInLink,
  Succeeded,
  WaitingBlockBody,
} from './blocks.tsx';
import {
  CLAUDE_INSTALL_POLL_LIMIT_MS,
  ConnectFlow,
  type ConnectPhase,
  connectPhaseLabel,
  DEVICE_POLL_LIMIT_MS,
} from './connect-flow.ts';
import { CodeInput, CredentialInput } from './credential-input.tsx';
import { useFlow } from './flow.ts';
import { Wait } from './process-panel.tsx';

interface ConnectProviderProps {
  /** The chat engine's provider id. Another provider needs another card. */
  id: string;
  label: string;
  onDone: () => void;
  onCancel: () => void;
}

/**
 * `useFlow` builds the flow on the first render and keeps it, so a later change of `id` would
 * alter nothing in the running flow. Leaving takes no call on the flow: the host removes the card,
 * the unmount runs the stop function that `start` returned, and that ends the current step with
 * its polls.
 */
export function ConnectProvider({ id, label, onDone, onCancel }: ConnectProviderProps) {
  const [flow, { phase, since }] = useFlow(() => new ConnectFlow(id));
  // An effect event sees the newest `onDone`, so a host that passes a new function on a render
  // doesn't make the effect below run again and report twice.
  const tellDone = useEffectEvent(onDone);
  useEffect(() => {
    if (phase.kind === 'done') tellDone();
  }, [phase.kind]);
  return (
    <FlowFrame
      title={`Connect ${label}`}
      note={connectPhaseLabel(phase)}
      kind={phase.kind}
      closeLabel="Close"
      onClose={onCancel}
    >
      <PhaseBody flow={flow} phase={phase} since={since} onCancel={onCancel} />
    </FlowFrame>
  );
}

interface PhaseBodyProps {
  flow: ConnectFlow;
  phase: ConnectPhase;
  /**
   * When the current phase was entered, in milliseconds. A patch of the phase leaves it alone, so
   * a countdown isn't set back.
   */
  since: number;
  onCancel: () => void;
}

/**
 * Has no default case: a new kind of phase needs a case of its own, or the frame stays empty.
 */
function PhaseBody({ flow, phase, since, onCancel }: PhaseBodyProps) {
  const wait = { stage: connectPhaseLabel(phase), since, onCancel };
  switch (phase.kind) {
    case 'starting':
      return <Preparing />;
    // The limit only feeds the countdown. `Wait` ends nothing at zero; giving up is left to the
    // flow.
    case 'waiting':
      return (
        <Wait {...wait} limitMs={DEVICE_POLL_LIMIT_MS}>
          <WaitingBlockBody url={phase.url} instructions={phase.instructions} />
        </Wait>
      );
    case 'needsCode':
      return (
        <>
          {phase.instructions && <p className={looks.muted}>{phase.instructions}</p>}
          {phase.url && <SignInLink url={phase.url} />}
          <CodeInput error={phase.inputError} onSubmit={flow.submit} />
        </>
      );
    // A refused key comes back as `inputError` on the same kind of phase, so the input stays
    // mounted and keeps what was typed.
    case 'needsKey':
      return (
        <>
          {phase.consoleUrl && (
            <p>
              <ExternalLink href={phase.consoleUrl}>Get a key</ExternalLink>
            </p>
          )}
          <CredentialInput
            label="API key"
            type="password"
            placeholder="paste your API key"
            submitLabel="Save"
            error={phase.inputError}
            onSubmit={flow.submit}
          />
        </>
      );
    case 'needsClaudeLogin':
      return <ClaudeLoginBlock login={phase} onSubmitCode={flow.submit} />;
    case 'installingClaudeCli':
      return (
        <Wait {...wait} limitMs={CLAUDE_INSTALL_POLL_LIMIT_MS}>
          <p className={looks.muted}>
            The <b>claude</b> CLI isn't on this server yet. Installing it now via the official installer — no
            action needed.
          </p>
          <ServerTerminal sessionKey={phase.sessionKey} cwd={phase.cwd} launcherId="claude-cli-install" />
        </Wait>
      );
    // With `isSaved` the credential is stored already and just the restart is left, so leaving
    // means `Later`. Without it the sign-in hasn't begun, and leaving drops it.
    case 'endsTurns':
      return (
        <Halt tone="warn" message={phase.isSaved ? SAVED_BUT_ENDS_TURNS : ENDS_TURNS}>
          <Button tone="primary" onClick={phase.goOn}>
            {phase.isSaved ? 'Restart now' : 'Sign in & restart'}
          </Button>
          <Button tone="ghost" onClick={onCancel}>
            {phase.isSaved ? 'Later' : 'Cancel'}
          </Button>
        </Halt>
      );
    // Gets neither `limitMs` nor `onCancel`, so its clock counts up and the panel has no Cancel
    // button.
    case 'applying':
      return <Wait stage="Restarting opencode" since={since} />;
    case 'done':
      return <Succeeded message="Connected." />;
    // `retry` is an arrow field, so it can be passed bare; it ends the failed step and begins
    // again from `starting`.
    case 'failed':
      return (
        <Halt tone="danger" message={phase.message}>
          <Button tone="default" onClick={flow.retry}>
            Retry
          </Button>
        </Halt>
      );
    case 'installFailed':
      return (
        <Halt tone="danger" message={phase.message}>
          <Button tone="default" onClick={flow.retry}>
            Try again
          </Button>
          <Button tone="default" onClick={onCancel}>
            Use a different model
          </Button>
          <ExternalLink href={CLAUDE_SITE_URL}>Install manually</ExternalLink>
        </Halt>
      );
  }
}
