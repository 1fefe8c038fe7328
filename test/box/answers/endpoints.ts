/**
 * Custom endpoints, their prices, and how each account fares. An address with "down" in it can't be reached, and a key
 * with "wrong" in it is refused.
 */
import type { AccountRowState, UnpricedGroup } from '../../../src/shared/accounts.ts';
import type { BoxCore, Family } from '../core.ts';

const SERVED = ['lab-coder-32b', 'lab-coder-14b', 'lab-coder-7b', 'lab-reasoner-70b', 'lab-embed-small'];
const RATES = ['input', 'output', 'cacheRead', 'cacheWrite'] as const;

export function endpoints(core: BoxCore): Family {
  const { access } = core.state;
  // Keys have the form provider/model. The slash in the prefix keeps the provider "lab" from
  // matching a key of "lab2".
  const failingAt = (id: string) => [...access.failingModels].find(key => key.startsWith(`${id}/`));

  // Worked out afresh on each call from the enabled models and the saved prices, so it needs no
  // updating when either changes. Providers with every enabled model priced are left out.
  const unpriced = (): UnpricedGroup[] =>
    access.endpoints
      .map(({ id, enabledModels }) => ({
        providerID: id,
        models: enabledModels.filter(model => !access.prices.has(`${id}/${model}`)),
      }))
      .filter(({ models }) => models.length > 0);

  // The order sets the priority: an account out of credit says so even when it isn't connected. A
  // custom endpoint has no subscription, so it shows as connected with no control.
  function rowState(id: string): AccountRowState {
    if (access.outOfCredit.has(id)) return { text: 'Out of credit', tone: 'danger', control: 'retry' };
    const subscription = access.subscriptions.find(each => each.id === id);
    // Only an explicit false counts as not connected; a subscription that doesn't say is taken as
    // connected.
    if (subscription?.connected === false)
      return { text: 'Not connected', tone: 'quiet', control: 'connect' };
    return {
      text: 'Connected',
      tone: 'ok',
      control: subscription && !subscription.managedExternally ? 'disconnect' : 'none',
      ...(failingAt(id) && { registerLine: 'One model failed its last request.' }),
    };
  }

  const byProvider = <T>(tell: (id: string) => T) =>
    Object.fromEntries([...access.subscriptions, ...access.endpoints].map(({ id }) => [id, tell(id)]));

  return {
    calls: {
      'opencode:get-providers': () =>
        access.endpoints.map(endpoint => ({
          ...endpoint,
          apiKey: endpoint.apiKey && '••••',
          hasApiKey: !!endpoint.apiKey,
        })),
      'opencode:set-providers': ({ upsert = [], remove = [] }) => {
        // An edit is merged into the endpoint already held, so fields it leaves out, such as the
        // key, keep their values. Removal comes after, so an id in both lists ends up gone.
        for (const endpoint of upsert) {
          const held = access.endpoints.find(({ id }) => id === endpoint.id);
          if (held) Object.assign(held, endpoint);
          else access.endpoints.push(endpoint);
        }
        access.endpoints = access.endpoints.filter(({ id }) => !remove.includes(id));
        return { ok: true };
      },
      'opencode:discover-models': (baseURL, apiKey) => {
        // The address is checked before the key, so when both are bad the answer is that it can't
        // be reached.
        if (baseURL.includes('down'))
          return { ok: false, error: 'unreachable', detail: 'connection refused' };
        if (apiKey.includes('wrong')) return { ok: false, error: 'unauthorized' };
        return { ok: true, models: SERVED.map(id => ({ id })) };
      },
      'opencode:model-catalog': () => ({ supported: true, entries: access.catalogue }),

      'accounts:health': () => ({
        providers: byProvider(id => ({ state: access.outOfCredit.has(id) ? 'out-of-credit' : 'ok' })),
        endpoints: Object.fromEntries(
          [...access.failingModels].map(key => [key, { stateLine: 'Failing since 13:40' }]),
        ),
        providerLines: Object.fromEntries([...access.failingModels].map(key => [key.split('/')[0], { key }])),
      }),
      'accounts:row-states': () => ({ rows: byProvider(rowState) }),
      'accounts:retry': ({ providerID }) => ({ ok: access.outOfCredit.delete(providerID) }),
      'accounts:endpoint-probe': ({ endpointKey }) => {
        // Health and row states read the same set, so both stop reporting this model from the next
        // call on.
        access.failingModels.delete(endpointKey);
        return { ok: true, message: `${endpointKey} answers again.` };
      },

      'optimizer:prices': () => ({ unpricedByProvider: unpriced() }),
      'models:set-price': ({ providerID, modelID, draft }) => {
        // Finds the first rate, in the order of RATES, that isn't a plain decimal. "12", "0.3" and
        // ".3" pass; "3.", "-1" and "1e3" don't. Only cacheWrite may be blank, which counts as 0
        // for this check.
        const field = RATES.find(
          rate => !/^\d*\.?\d+$/.test(draft[rate].trim() || (rate === 'cacheWrite' ? '0' : '')),
        );
        if (field) return { ok: false, field, message: 'Enter a number of dollars, such as 0.3.' };
        // Reached only when all four rates pass, so a refused draft leaves earlier prices alone.
        // The draft is kept as typed, and the list in the reply no longer has this model.
        access.prices.set(`${providerID}/${modelID}`, draft);
        return { ok: true, unpricedByProvider: unpriced(), message: 'Prices saved.' };
      },
    },
  };
}
