/** Subscriptions: their accounts, how much of a plan is used, and who was stopped by a limit. */
import type { ProviderView } from '../../../src/shared/box-services.ts';
import type { BoxCore, Family } from '../core.ts';

export function accounts(core: BoxCore): Family {
  const { state } = core;
  const change = (name: string, edit: (view: ProviderView) => void) => {
    const view = state.providers.find(({ provider }) => provider === name);
    if (!view) return { error: `No ${name} account is connected.` };
    edit(view);
    core.send({ kind: 'accounts.updated', payload: {} });
    return view;
  };
  return {
    calls: {
      'accounts:list': () => ({ providers: state.providers }),
      'accounts:session-seat': ({ sessionId }) => state.sessionSeats.get(sessionId) ?? null,
      'accounts:set-mode': ({ provider, mode }) =>
        change(provider, view => {
          view.mode = mode;
        }),
      'accounts:set-active': ({ provider, seatId }) =>
        change(provider, view => {
          view.activeSeatId = seatId;
        }),
      'accounts:rename': ({ provider, kind, id, label }) =>
        change(provider, view => {
          const named = kind === 'account' ? view.accounts : view.accounts.flatMap(({ seats }) => seats);
          const found = named.find(each => each.id === id);
          if (found) found.label = label;
        }),
      'accounts:health': () => ({
        providers: Object.fromEntries(state.models.map(({ providerID }) => [providerID, { state: 'ok' }])),
        endpoints: {},
      }),
      'accounts:row-states': () => ({ rows: {} }),
      'accounts:retry': () => ({ ok: true }),

      'usage:list': () => state.usage,
      'usage:alerts': () => ({ bootId: core.epoch, revision: 1, alerts: state.usageAlerts }),
      'usage:remind-at-reset': () => ({ ok: true, fireAt: core.now() + 3_600_000 }),
      'usage-stopped:list': () => ({ records: state.usageStopped, lastLooked: null }),
      'usage-stopped:stamp-last-looked': () => undefined,
    },
  };
}
