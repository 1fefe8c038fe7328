import { useStore } from '../foundation/store/store.ts';
import { providerViewOrError, unansweredText } from './seat-words.ts';

/**
 * Makes a call that answers with the provider's new view, and keeps that view. Gives null then, else what to tell the
 * user: the box's refusal after `refusalLead`, or that it didn't answer.
 */
export async function changeSeats(
  call: () => Promise<unknown>,
  whatFailed: string,
  refusalLead = '',
): Promise<string | null> {
  try {
    const reply = providerViewOrError(await call());
    if ('error' in reply) return refusalLead + reply.error;
    useStore.getState().upsertProviderView(reply.view);
    return null;
  } catch {
    return unansweredText(whatFailed);
  }
}
