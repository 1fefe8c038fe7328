/*
 * Draws the accounts row of one subscription provider, with its Connect or Disconnect button and,
 * below it, the sign-in under way. Connecting refreshes the accounts first, then picks from the
 * fresh store either the plain provider sign-in or the one that adds a seat. Which row is
 * connecting lives in the list passed in, so one sign-in is open at a time. The settled choice and
 * the last success message are the row's own state.
 */
import { useState } from 'react';
import type { SubscriptionProviderStatus } from '../../../shared/accounts.ts';
import { refreshAccounts } from '../../foundation/accounts.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { useStore } from '../../foundation/store/store.ts';
import looks from '../looks.module.css';
import { OutcomeLine } from '../pieces.tsx';
import { selectProviderView } from '../seat-choice.ts';
import { CLAUDE_LOGIN_COMMAND } from '../seat-words.ts';
import { AddSeatGate } from '../sign-in/add-seat-flow.tsx';
import { Preparing } from '../sign-in/blocks.tsx';
import { askProviderAuth } from '../sign-in/connect-flow.ts';
import { ConnectProvider } from '../sign-in/connect-provider.tsx';
import { isKeyOnlyAuthProvider } from '../sign-in/sign-in.ts';
import { type Accounts, isConnected, UNEXPECTED_RESPONSE } from './account-rows.ts';
import { RowHead, type RowProps } from './row-controls.tsx';
import { SeatsPanel } from './seats-panel.tsx';

export function SubscriptionRow({ status, ...props }: RowProps & { status: SubscriptionProviderStatus }) {
  const { row, state, list } = props;
  const { id, name } = row;
  const view = selectProviderView(
    useStore(store => store.accounts),
    useStore(store => store.usage),
    id,
  );
  /** Settled when it opens: a first sign-in brings the provider's seats while its card is still at work. */
  const [flow, setFlow] = useState<{ seatProvider: string | undefined } | null>(null);
  // The count grows with each added seat, 1 and then 2, so the panel gets a new openSignal even
  // when the message repeats.
  const [added, setAdded] = useState<{ message: string; count: number } | null>(null);
  // closeFlow leaves flow set, so an old choice counts only while this row is the one connecting.
  const openFlow = list.connecting === id ? flow : null;
  const isHeld = list.busy.has(id) || list.connecting !== null;

  // Clears flow before the row claims connecting. Otherwise a second attempt would show the
  // previous card, not Preparing, while the accounts load.
  async function connect() {
    setFlow(null);
    list.setConnecting(id);
    await refreshAccounts();
    // Read from the store after the await, since the view of this render predates the refresh.
    const { accounts, usage } = useStore.getState();
    // Without a view seatProvider is undefined, yet the object itself ends Preparing and leads to
    // ConnectProvider.
    setFlow({ seatProvider: selectProviderView(accounts, usage, id)?.provider });
  }
  const closeFlow = () => list.setConnecting(null);
  function connected() {
    closeFlow();
    void list.reloadModels();
  }
  function seatAdded(message: string) {
    setAdded({ message, count: (added?.count ?? 0) + 1 });
    connected();
  }
  // Throws on a missing reply as well as on a refusal, so a normal return means that the reply was
  // ok.
  async function disconnect() {
    const reply = await askProviderAuth({ action: 'disconnect', id });
    if (!reply) throw new Error(UNEXPECTED_RESPONSE);
    if (!reply.ok) throw new Error(reply.error || 'Disconnect failed.');
  }
  const removal = {
    label: 'Disconnect',
    act: disconnect,
    isDone: (held: Accounts) => !isConnected(held, id),
    // Otherwise the message about an added seat would outlive the login.
    follow: () => setAdded(null),
  };

  const canDisconnect = state.control === 'disconnect';
  return (
    <>
      <RowHead {...props} removal={canDisconnect ? removal : null}>
        {state.control !== 'none' && (
          <Button
            tone="default"
            title={view && !canDisconnect ? `Sign in another ${name} account` : undefined}
            ariaDisabled={isHeld}
            onClick={() => (canDisconnect ? list.setConfirming(id) : void connect())}
          >
            {canDisconnect ? 'Disconnect' : 'Connect'}
          </Button>
        )}
      </RowHead>
      {!view && status.connected && <ReconnectHint status={status} />}
      {list.connecting === id && !flow && <Preparing />}
      {openFlow && !openFlow.seatProvider && (
        <ConnectProvider id={id} label={name} onDone={connected} onCancel={closeFlow} />
      )}
      {openFlow?.seatProvider && (
        <AddSeatGate
          provider={openFlow.seatProvider}
          view={view ?? undefined}
          onDone={seatAdded}
          onCancel={closeFlow}
        />
      )}
      {view && <SeatsPanel view={view} openSignal={added?.count} />}
      {added && <OutcomeLine ok text={added.message} />}
    </>
  );
}

function ReconnectHint({
  status: { id, managedExternally, managedBy },
}: {
  status: SubscriptionProviderStatus;
}) {
  // Comes first, so an externally managed login gets the command whatever its id. Of the rest,
  // only key-only providers get a hint.
  if (managedExternally) {
    return (
      <p className={looks.help}>
        Signed in with {managedBy || 'an external tool'}. If Brelo says it needs to reconnect, run{' '}
        <code className={looks.literal}>{CLAUDE_LOGIN_COMMAND}</code> on the box and sign in with the same
        account.
      </p>
    );
  }
  if (!isKeyOnlyAuthProvider(id)) return null;
  return (
    <p className={looks.help}>
      If Brelo says this needs to reconnect, Disconnect and Connect again with a new key.
    </p>
  );
}
