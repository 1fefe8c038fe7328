/*
 * Removes the pairing with a server and leads on to onboarding. useRemoval does the work and holds
 * its outcome, and RemoveServer and RemovalNotice each draw a part of that one Removal: the first
 * the button and an error, the second a token that couldn't be revoked. A confirmed removal goes
 * straight to onboarding; otherwise the notice stands in between and its button or dismissal takes
 * that step.
 */
import { useState } from 'react';
import { forgetBox, installBridge } from '../../box/pairing.ts';
import { getBreloPreload } from '../../foundation/bridge.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ConfirmModal, Modal, Question } from '../../foundation/kit/dialogs.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { useAction } from '../../foundation/use-action.ts';
import { Help, Offer, Zone } from '../page-parts.tsx';
import styles from './sections.module.css';

/**
 * Stands in when the outcome brings no message of its own, so that the notice is never blank.
 */
const NOT_REVOKED = "The server's token could not be revoked remotely. Local credentials were cleared.";

export interface Removal {
  removeBox: () => void;
  underWay: boolean;
  /** Why the pairing is still there. */
  error: string | null;
  /** The pairing is gone here, and this is why the box still knows its token. */
  notRevoked: string | null;
}

/** The host's configuration, now without a pairing, is what leads to onboarding. */
async function goToOnboarding(): Promise<void> {
  const { refresh, applyConfig } = useStore.getState();
  // If the refresh fails, an empty configuration is applied instead, so that the way to onboarding
  // doesn't hang on a successful read.
  await refresh().catch(() => applyConfig({}));
}

/**
 * Call it once and pass the result to both components; a second call would have state of its own,
 * and the notice would not hear of the removal.
 */
export function useRemoval(): Removal {
  const [notRevoked, setNotRevoked] = useState<string | null>(null);
  const { run, busy, error } = useAction(null, async () => {
    const bridge = getBreloPreload();
    // Thrown before anything is changed, so the pairing stays whole and the message reaches the
    // row as `error`.
    if (!bridge?.authUnpair) throw new Error('Removing a server is only supported in the desktop app.');
    // Comes before all local clearing: if it rejects, the store and the box's bridge are left as
    // they were. A resolved outcome that isn't `ok` does go on, since the pairing is then gone
    // here and only the revocation failed.
    const outcome = await bridge.authUnpair();
    // Onboarding waits until a configuration is loaded.
    useStore.setState({ loaded: false });
    // The old box is forgotten before the bridge is installed again, so the new start doesn't
    // follow on the removed server.
    forgetBox();
    installBridge(bridge);
    // Setting the text, rather than moving on, is what opens RemovalNotice; onboarding waits for
    // the user to read it.
    if (outcome.ok) await goToOnboarding();
    else setNotRevoked(outcome.message || NOT_REVOKED);
  });
  return { removeBox: run, underWay: busy, error, notRevoked };
}

export function RemoveServer({ removal: { removeBox, underWay, error } }: { removal: Removal }) {
  const [asking, setAsking] = useState(false);
  return (
    <Zone slim>
      <Offer text="Forget this server on the desktop. If the server is reachable, its current token is revoked too.">
        <Button tone="default" hook={styles.firm} ariaDisabled={underWay} onClick={() => setAsking(true)}>
          {underWay ? 'Removing…' : 'Remove server'}
        </Button>
      </Offer>
      {error && (
        <Help role="alert" tone="warn">
          {error}
        </Help>
      )}
      <ConfirmModal
        open={asking}
        title="Remove this server?"
        body="The desktop will forget its pairing and saved projects. If the server is reachable, its current token is also revoked. If the server is offline, the local credentials are cleared and the server's token will be rotated the next time it starts."
        confirmLabel="Remove"
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          // Closed before the removal starts, so that its progress and any error can be seen in
          // the row.
          setAsking(false);
          removeBox();
        }}
      />
    </Zone>
  );
}

/** Stands between a removal that the box didn't confirm and onboarding: without a box, nothing else here works. */
export const RemovalNotice = ({ removal: { notRevoked } }: { removal: Removal }) =>
  notRevoked !== null && (
    <Modal size="sm" label="Server removed" onDismiss={goToOnboarding}>
      <Question title="Server removed" body={<p role="alert">{notRevoked}</p>}>
        <Button tone="primary" onClick={goToOnboarding}>
          Continue
        </Button>
      </Question>
    </Modal>
  );
