/*
 * Reads the box's providers, lists them with their sign-in state, and lets the user go on once at
 * least one is connected. The reading goes through `useRead`, and the rows, the alert and the
 * footer's button all derive from its result. One piece of state names the row whose sign-in is
 * open. A finished sign-in or a saved custom endpoint closes its form and then reads the list
 * again, so what is shown as connected comes from the server's reply and not from the form.
 */
import { Check } from 'lucide-react';
import { useState } from 'react';
import { installedApi } from '../foundation/api.ts';
import { Button, LINK_BTN } from '../foundation/kit/buttons.tsx';
import { StatusDot } from '../foundation/kit/labels.tsx';
import { BreloLoader } from '../foundation/kit/progress.tsx';
import { useRead } from '../foundation/use-read.ts';
import { isNonEmptyText, listOf, textIn } from '../rules/values.ts';
import { CustomProviderForm } from '../seats/accounts/custom-provider-form.tsx';
import { askProviderAuth, providersOnline } from '../seats/sign-in/connect-flow.ts';
import { ConnectProvider } from '../seats/sign-in/connect-provider.tsx';
import styles from './providers-step.module.css';
import { StepFooter } from './step-footer.tsx';

/**
 * Throws when the call isn't offered or brings no reply, since an empty list would pass a failed
 * check off as a box without providers.
 */
async function readProviders() {
  if (!installedApi().opencodeProviderAuth) throw new Error("Couldn't reach the server to check providers.");
  const reply = await askProviderAuth({ action: 'status' });
  if (!reply) throw new Error('Unexpected response from the server.');
  // Entries without a usable id are dropped, because the id serves as the row's key and tells
  // which sign-in is open. Only a literal `true` counts as connected: a 1 or a "true" leaves the
  // row unconnected and doesn't unlock the footer.
  return listOf(reply.providers)
    .filter(provider => isNonEmptyText(provider?.id))
    .map(({ id, label, plan, connected }) => ({
      id,
      label: textIn(label, id),
      plan: textIn(plan),
      connected: connected === true,
    }));
}

/** The second step: the box gets a model to work with. */
export function ProvidersStep({ onBack, onContinue }: { onBack: () => void; onContinue: () => void }) {
  const { data, loading, error, reload } = useRead('onboarding-providers', readProviders, {
    changes: (_, changed) => [providersOnline.subscribe(changed)],
  });
  const [refreshing, setRefreshing] = useState(false);
  // Holds a single id, so no two sign-in forms are open together.
  const [connectingId, setConnectingId] = useState<string | null>(null);
  const [customShown, setCustomShown] = useState(false);
  // An error hides even data read earlier, which also keeps the footer's button disabled until a
  // reading succeeds.
  const providers = error === null ? (data ?? []) : [];
  // Looked up in the list rather than tested against null: if "a" is being connected and a new
  // reading lists only "b", the button of "b" stays usable.
  const isConnecting = providers.some(({ id }) => id === connectingId);
  // Has its own flag beside `loading`, so the status line stands in for an old alert during a
  // retry while the rows stay in place.
  const refresh = async () => {
    setRefreshing(true);
    await reload();
    setRefreshing(false);
  };

  return (
    <>
      <h2 tabIndex={-1}>Connect your subscriptions</h2>
      <p>Sign in with a subscription you already pay for. You can add more later.</p>
      <div className={styles.providers}>
        {loading || refreshing ? (
          <p className={styles.line} role="status">
            <BreloLoader />
            Checking connected providers…
          </p>
        ) : (
          error !== null && (
            <p className={styles.alert} role="alert">
              {error}{' '}
              <button type="button" className={LINK_BTN} onClick={refresh}>
                Retry
              </button>
            </p>
          )
        )}
        {providers.map(({ id, label, plan, connected }) => (
          <section key={id} className={styles.provider} aria-label={label}>
            <div className={styles.head}>
              <div>
                <p className={styles.name}>
                  <b>{label}</b>
                  {plan && ` · ${plan}`}
                </p>
                <p className={styles.line}>
                  <StatusDot tone={connected ? 'ok' : 'idle'} />
                  {connected ? 'connected' : 'not connected'}
                </p>
              </div>
              {id !== connectingId &&
                (connected ? (
                  <Check size={14} className={styles.check} aria-hidden="true" />
                ) : (
                  <Button tone="default" disabled={isConnecting} onClick={() => setConnectingId(id)}>
                    Connect
                  </Button>
                ))}
            </div>
            {id === connectingId && (
              <ConnectProvider
                id={id}
                label={label}
                onDone={() => {
                  // Closed first, so the row is back to its status line while the new reading
                  // runs.
                  setConnectingId(null);
                  void refresh();
                }}
                onCancel={() => setConnectingId(null)}
              />
            )}
          </section>
        ))}
        {!loading && providers.length === 0 && <p className={styles.line}>No providers available.</p>}
        <p className={styles.custom}>
          <button type="button" className={LINK_BTN} onClick={() => setCustomShown(!customShown)}>
            {customShown ? 'Hide custom endpoint' : 'Use your own API endpoint instead'}
          </button>
        </p>
        {customShown && (
          <CustomProviderForm
            subscriptions={providers.map(({ id }) => id)}
            onSaved={() => {
              setCustomShown(false);
              // Returned, so the form gets a promise that settles only after the list has been
              // read again.
              return refresh();
            }}
          />
        )}
      </div>
      <StepFooter
        onBack={onBack}
        onContinue={onContinue}
        continueLabel="Start using Brelo"
        continueDisabled={!providers.some(({ connected }) => connected)}
      />
    </>
  );
}
