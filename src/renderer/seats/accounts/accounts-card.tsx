/** Every way to reach a model that costs something and can run out, in one list. */
import { useEffect, useMemo, useRef, useState } from 'react';
import { refreshAccounts } from '../../foundation/accounts.ts';
import { boxApi, installedApi } from '../../foundation/api.ts';
import { useBoxCapability } from '../../foundation/capabilities.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { ErrorLine, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { BreloLoader } from '../../foundation/kit/progress.tsx';
import { refreshModelCatalog } from '../../foundation/model-catalog.ts';
import { useRowTurns } from '../../foundation/row-turns.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useCachedResource } from '../../foundation/use-cached-resource.ts';
import { useFirstReads } from '../../foundation/use-first-reads.ts';
import { useRead } from '../../foundation/use-read.ts';
import { useRoutingCatalog } from '../../models/identity/routing-catalog.ts';
import { messageOf } from '../../rules/failures.ts';
import { listOf } from '../../rules/values.ts';
import looks from '../looks.module.css';
import { bringIntoView } from '../pieces.tsx';
import { providersOnline } from '../sign-in/connect-flow.ts';
import {
  type Accounts,
  buildAccountRows,
  fallbackRowState,
  isConnected,
  mapOf,
  readAccounts,
} from './account-rows.ts';
import styles from './accounts.module.css';
import { CustomProviderForm } from './custom-provider-form.tsx';
import { EndpointRow } from './endpoint-row.tsx';
import { UnpricedModelsPanel } from './model-prices.tsx';
import type { AccountList } from './row-controls.tsx';
import { SubscriptionRow } from './subscription-row.tsx';

/**
 * Returns the rows together with the accounts they were asked for, so that the card can later tell
 * whether a connection has changed since. A failure is logged with its message and thrown on,
 * because the card shows only a fixed sentence for it.
 */
async function readRowStates(accounts: Accounts | null) {
  try {
    return { accounts, rows: mapOf((await boxApi().accountsRowStates()).rows) };
  } catch (error) {
    console.warn('[accounts] row states read failed:', messageOf(error));
    throw error;
  }
}

/** The box's own words for each row, beside the accounts as they were then. They follow from these and from usage. */
function useRowStates(accounts: Accounts | null, isKnown: boolean) {
  // Usage isn't sent with the read. It is followed only because the box's words can change with
  // it.
  const usage = useStore(state => state.usage);
  // Null when the box is known to be too old or the installed api lacks the call, so that there is
  // nothing to read under. The card then shows fallback states.
  const key = isKnown && installedApi().accountsRowStates ? 'account row states' : null;
  const states = useRead(key, () => readRowStates(accounts), { remember: true });
  // The accounts and usage that the last run of the effect saw.
  const read = useRef({ accounts, usage });
  const { reload } = states;
  useEffect(() => {
    // On the first run both are the same as in the ref, so the effect doesn't add a second read to
    // the one that `useRead` makes. It reloads only when one of the two has been replaced; a new
    // `reload` function alone starts nothing.
    if (read.current.accounts !== accounts || read.current.usage !== usage) void reload();
    read.current = { accounts, usage };
  }, [accounts, usage, reload]);
  return states;
}

export function AccountsCard() {
  // Read again when the box reports new accounts or when `providersOnline` changes. The optional
  // call allows for an api that has no such event.
  const resource = useCachedResource('accounts', readAccounts, (api, changed) => [
    api.onAccountsUpdated?.(changed),
    providersOnline.subscribe(changed),
  ]);
  const accounts = resource.data;
  const { matcher } = useRoutingCatalog();
  // Compared with false on purpose: while the answer is still undefined, the box doesn't count as
  // too old and the note to update it stays away.
  const isTooOld = useBoxCapability('accounts-copy-1') === false;
  const states = useRowStates(accounts, !isTooOld);
  const told = states.data;
  const prices = useRead('optimizer prices', () => boxApi().optimizerPrices(), { remember: true });
  // Until this is true the loader shows, and the rows, the prices panel and the form are all held
  // back, so that they appear together.
  const isWhole = useFirstReads([resource, states, prices]);
  const turns = useRowTurns('accounts');
  const [connecting, setConnecting] = useState<string | null>(null);
  const [confirming, setConfirming] = useState<string | null>(null);
  // Also empty while there are no accounts yet, which is why the line about no accounts checks
  // `accounts` as well.
  const rows = useMemo(() => (accounts ? buildAccountRows(accounts, matcher) : []), [accounts, matcher]);
  useEffect(() => void refreshAccounts(), []);

  // A change to an account can add or remove models, so both the catalogue and the list of prices
  // are read again. Neither is waited for.
  const modelsChanged = () => {
    refreshModelCatalog();
    void prices.reload();
  };
  // What the rows get to act through. `connecting` and `confirming` hold one id each for the whole
  // card, so starting either on one row ends it on another.
  const list: AccountList = {
    ...turns,
    reload: resource.refresh,
    // Returns the promise of the refresh: the form waits for it before it empties itself.
    reloadModels() {
      modelsChanged();
      return resource.refresh();
    },
    // Runs a change as the turn of its row. `act` does the work, and `isDone` tells from the
    // accounts whether it took effect.
    change: (id, { act, isDone, follow }) =>
      turns.run(id, async () => {
        // The id must belong to a row of this render; for another one, taking the name would
        // throw.
        const { name } = rows.find(row => row.id === id)!;
        // `follow` runs only when the change went through, such as an endpoint's row noting that a
        // restart is needed. The models are refreshed even if `mutate` returns false, since the
        // box may hold something else by then.
        if (await resource.mutate(`Couldn't change ${name}.`, act, isDone)) follow?.();
        modelsChanged();
      }),
    connecting,
    setConnecting,
    confirming,
    setConfirming,
  };

  return (
    <div className={styles.zones}>
      <div className={classes(looks.pile, looks.close)}>
        <p className={looks.faint}>
          Subscriptions and custom endpoints are both a way to reach a model that costs something and can run
          out.
        </p>
        {resource.error && (
          <div key={resource.error} ref={bringIntoView}>
            <ErrorLine message={resource.error} />
          </div>
        )}
        {isTooOld && <UpdateBoxNote />}
        {states.error && (
          <div className={looks.line}>
            <ErrorLine message="Couldn't load account states." />
            <Button tone="default" size="sm" onClick={() => void states.reload()}>
              Retry
            </Button>
          </div>
        )}
        {(resource.loading || !isWhole) && <BreloLoader label="Loading accounts" />}
        {accounts && rows.length === 0 && <p className={looks.faint}>No accounts configured yet.</p>}
      </div>
      {isWhole &&
        accounts &&
        rows.map(row => {
          // Words from before it was connected or disconnected don't count.
          const isTold = isConnected(told?.accounts ?? accounts, row.id) === isConnected(accounts, row.id);
          // If the words were read while a subscription was connected and it has been disconnected
          // since, the row falls back and offers "connect" instead of the old "disconnect".
          // Endpoints are never in `statuses`, so for them the two sides agree and the box's words
          // are used whenever there are any.
          const state = (isTold && told?.rows.get(row.id)) || fallbackRowState(row, accounts);
          return (
            <section key={row.id} aria-label={row.name} className={looks.pile}>
              <ErrorBoundary data={[row, state.text]}>
                {row.kind === 'subscription' ? (
                  <SubscriptionRow row={row} state={state} list={list} status={row.status} />
                ) : (
                  <EndpointRow
                    row={row}
                    state={state}
                    list={list}
                    endpoint={row.endpoint}
                    accounts={accounts}
                  />
                )}
              </ErrorBoundary>
            </section>
          );
        })}
      {isWhole && (
        <>
          <UnpricedModelsPanel names={new Map(rows.map(({ id, name }) => [id, name]))} prices={prices} />
          <CustomProviderForm
            subscriptions={listOf(accounts?.statuses).map(({ id }) => id)}
            onSaved={list.reloadModels}
          />
          <p className={looks.help}>
            One list: subscriptions and custom endpoints are both a way to reach a model that costs something
            and can run out. Supported rows show real numbers; custom rows show none, and say what Auto still
            needs.
          </p>
        </>
      )}
    </div>
  );
}
