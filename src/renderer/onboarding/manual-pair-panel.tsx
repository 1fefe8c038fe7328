import { useEffect, useRef, useState } from 'react';
import { cancelClaim, claimBox } from '../box/pairing.ts';
import { useStore } from '../foundation/store/store.ts';
import { useLasting } from '../foundation/use-lasting.ts';
import { canConnectSetup, type PairPayload } from '../rules/pairing.ts';
import { ConnectPanel } from './connect-panel.tsx';
import { deriveConnectPanel, type PanelAction } from './connect-panel-model.ts';
import { addressField, nextField, type PairField, type PairFields, PairForm } from './pair-form.tsx';
import { TargetSummary } from './target-summary.tsx';

/** A claim that is answered sooner leaves the form standing, so that a mistyped code makes nothing jump. */
const FOLD_AFTER_MS = 200;

const EMPTY: PairFields = { serverUrl: '', boxId: '', code: '' };

interface ManualPairPanelProps {
  /** What a pair link says. It is read once: another link takes another panel. */
  prefill: PairPayload | null;
  /** The address to begin with, unless a link names the box. */
  knownServer: string;
  fromClipboard: boolean;
  onPaired: () => Promise<void>;
  /** Given when there is a pairing to go back to. */
  onKeep?: () => void;
  /** Given where there is an installer. */
  onBackToPicker?: () => void;
}

/** Pairs with a box by its address, or its id, and the code that it shows. */
export function ManualPairPanel({
  prefill,
  knownServer,
  fromClipboard,
  onPaired,
  onKeep,
  onBackToPicker,
}: ManualPairPanelProps) {
  const [fields, setFields] = useState<PairFields>({ ...EMPTY, ...(prefill ?? { serverUrl: knownServer }) });
  const [isPrefilled, setPrefilled] = useState(prefill !== null);
  const [focus, setFocus] = useState({ on: nextField(fields) });
  const [failure, setFailure] = useState<{ message: string; on?: PairField } | null>(null);
  const [connectedTo, setConnectedTo] = useState<string | null>(null);
  const [submitting, setSubmitting] = useState(false);
  const isSlow = useLasting(submitting, FOLD_AFTER_MS);
  const [leaving, setLeaving] = useState(false);
  /** The claim that the form waits for. One that was cancelled fails in silence, unless the host has kept it already. */
  const awaited = useRef<symbol>(undefined);
  const nextButton = useRef<HTMLButtonElement>(null);

  const linkError = useStore(state => state.pairLinkError);
  useEffect(() => {
    if (linkError === null) return;
    useStore.getState().setPairLinkError(null);
    setFailure({ message: linkError });
    setFocus({ on: 'code' });
  }, [linkError]);

  useEffect(() => {
    if (connectedTo !== null) nextButton.current?.focus();
  }, [connectedTo]);

  const edit = (change: Partial<PairFields>) => {
    setFields({ ...fields, ...change });
    setFailure(null);
  };

  const serverName = fields.serverUrl.trim() || 'your server';
  const canConnect = canConnectSetup({ ...fields, submitting });

  const connect = async () => {
    if (submitting) return;
    if (!canConnect) return setFocus({ on: nextField(fields) });
    const claim = Symbol();
    awaited.current = claim;
    setSubmitting(true);
    setFailure(null);
    const link = useStore.getState().pendingPairLink;
    const outcome = await claimBox(fields);
    if (outcome.ok) {
      // Another link may have arrived meanwhile.
      if (useStore.getState().pendingPairLink === link) useStore.getState().setPendingPairLink(null);
      setConnectedTo(serverName);
    }
    if (awaited.current !== claim) return;
    setSubmitting(false);
    if (outcome.ok) return;
    const on = outcome.kind === 'network' ? addressField(fields) : 'code';
    setFailure({ message: outcome.message, on });
    setFocus({ on });
  };

  const acts: Partial<Record<PanelAction, () => unknown>> = {
    connect,
    retry: connect,
    cancel: () => {
      cancelClaim();
      awaited.current = undefined;
      setSubmitting(false);
      setFocus({ on: 'code' });
    },
    discard: () => {
      useStore.getState().setPendingPairLink(null);
      setPrefilled(false);
      edit(EMPTY);
      setFocus({ on: 'serverUrl' });
    },
    next: async () => {
      setLeaving(true);
      await onPaired();
      setLeaving(false);
    },
  };

  const model = deriveConnectPanel({
    mode: 'manual',
    paired: connectedTo !== null,
    claimError: failure?.message ?? null,
    submitting,
    prefillPresent: isPrefilled,
    canConnect,
  });
  const isQuiet = submitting && !isSlow;

  return (
    <ConnectPanel
      state={{
        ...model,
        ...(isQuiet && { targetCollapsed: false }),
        ...((isQuiet || leaving) && { disabledActions: model.actions }),
      }}
      target={
        <PairForm
          fields={fields}
          onEdit={edit}
          onSubmit={connect}
          focus={focus}
          refused={failure?.on}
          fromClipboard={fromClipboard && isPrefilled}
          onKeep={onKeep}
          onBackToPicker={onBackToPicker}
        />
      }
      targetSummary={<TargetSummary name={connectedTo ?? serverName} connected={connectedTo !== null} />}
      logLines={[]}
      onAction={action => acts[action]?.()}
      primaryRef={nextButton}
    />
  );
}
