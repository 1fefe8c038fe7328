/** Subscriptions: their accounts and seats. */
import type { ProviderView } from '../../../src/shared/box-services.ts';
import type { BoxCore, Family } from '../core.ts';

export function accounts(core: BoxCore): Family {
  const { state } = core;
  // The way for all edits: the view is changed in place, then told, then returned. An unknown
  // provider yields an error value instead, and no event goes out.
  const change = (name: string, edit: (view: ProviderView) => void) => {
    const view = state.providers.find(({ provider }) => provider === name);
    if (!view) return { error: 'unknown-provider', message: `No ${name} account is connected.` };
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
          // Seats lie inside accounts, so they are gathered from all of them before the id is
          // looked up. An unknown id changes nothing.
          const named = kind === 'account' ? view.accounts : view.accounts.flatMap(({ seats }) => seats);
          const found = named.find(each => each.id === id);
          if (found) found.label = label;
        }),
      'accounts:remove-seat': ({ provider, seatId }) =>
        change(provider, view => {
          for (const account of view.accounts)
            account.seats = account.seats.filter(({ id }) => id !== seatId);
          // An account that has lost its last seat goes too.
          view.accounts = view.accounts.filter(({ seats }) => seats.length > 0);
          const usable = view.accounts.flatMap(({ seats }) => seats).filter(({ status }) => status === 'ok');
          // The active seat stays if it is still there and ok; otherwise the first ok seat takes
          // over. With none left, the active seat becomes null.
          const heir = usable.find(({ id }) => id === view.activeSeatId) ?? usable[0];
          view.activeSeatId = heir?.id ?? null;
          // Marks the heir as live only if no usable seat is, so an existing mark is not doubled.
          if (heir && !usable.some(({ live }) => live)) heir.live = true;
        }),
    },
  };
}
