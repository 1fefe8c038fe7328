import type { ProviderView } from '../../shared/box-services.ts';
import { keepProviderView, refreshAccounts } from '../foundation/accounts.ts';
import { carryOut, type Ending } from '../foundation/carry-out.ts';
import { useStore } from '../foundation/store/store.ts';
import { listOf } from '../rules/values.ts';
import { wholeView } from './seat-choice.ts';
import { providerViewOrError } from './seat-words.ts';

interface SeatChange {
  provider: string;
  whatFailed: string;
  /** Stands before the box's own words. */
  refusalLead?: string;
  /** Finds the change in the provider's view, for when its answer was lost. */
  isDone: (view: ProviderView) => boolean;
}

/** Makes a call that answers with the provider's new view, and keeps that view. */
export async function changeSeats(
  call: () => Promise<unknown>,
  { provider, whatFailed, refusalLead = '', isDone }: SeatChange,
): Promise<Ending> {
  let refusal: string | undefined;
  const ending = await carryOut(
    async () => {
      const reply = providerViewOrError(await call());
      if ('view' in reply) keepProviderView(reply.view);
      else refusal = refusalLead + reply.error;
    },
    {
      whatFailed,
      reload: async () => ((await refreshAccounts()) ? listOf(useStore.getState().accounts) : null),
      isDone: views => views.some(view => view?.provider === provider && isDone(wholeView(view))),
    },
  );
  return refusal === undefined ? ending : { done: false, message: refusal };
}
