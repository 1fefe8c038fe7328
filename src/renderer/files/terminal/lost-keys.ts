/**
 * Whether a pty has all that was typed. After a hole in a command the rest of it must not run, so nothing more goes out
 * until the user has pressed Enter.
 */
import { createStore } from 'zustand/vanilla';

/** So long the note stays after that Enter: whoever types on without looking has just lost a command. */
const LINGER_MS = 5000;

type Loss = 'holds-back' | 'goes-on';

/** By the pty's key. Those with all their keys aren't in it. */
export const losses = createStore<ReadonlyMap<string, Loss>>(() => new Map());

export const holdsKeysBack = (sessionKey: string): boolean =>
  losses.getState().get(sessionKey) === 'holds-back';

function note(sessionKey: string, loss: Loss | null): void {
  const noted = new Map(losses.getState());
  if (loss) noted.set(sessionKey, loss);
  else noted.delete(sessionKey);
  losses.setState(noted, true);
}

export const holdKeysBack = (sessionKey: string): void => note(sessionKey, 'holds-back');

export function letKeysGoOn(sessionKey: string): void {
  if (!holdsKeysBack(sessionKey)) return;
  note(sessionKey, 'goes-on');
  setTimeout(() => holdsKeysBack(sessionKey) || note(sessionKey, null), LINGER_MS);
}
