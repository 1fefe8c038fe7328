/** Whose the terminals are that the user has opened. The box keeps them, so a later start of the client finds them here. */
import { readJson, writeJson } from '../foundation/page-storage.ts';
import { useStore } from '../foundation/store/store.ts';
import { type PlaceOrProject, resolveSessionOwner } from '../rules/place.ts';
import { isObj } from '../rules/values.ts';

/** By the name that each terminal has on the box, which never changes: a chat session's id, or a window's pin id. */
export type TerminalOwners = Readonly<Record<string, string>>;

const KEY = 'brelo:terminals';

export function readOwners(): TerminalOwners {
  const saved = readJson(KEY);
  return isObj(saved) ? (saved as Record<string, string>) : {};
}

export const saveOwners = (owners: TerminalOwners): void => writeJson(KEY, owners);

/** What the question before closing a session, by its id or its place, or a whole project says of their terminals. */
export function terminalNote(closing: string | PlaceOrProject | null): string {
  const { projects } = useStore.getState();
  const within = typeof closing === 'string' ? resolveSessionOwner(projects, closing) : closing;
  const places = Object.values(readOwners()).map(owner => resolveSessionOwner(projects, owner));
  const { length } = places.filter(
    place => place && place.project === within?.project && [undefined, place.window].includes(within.window),
  );
  if (length === 0) return '';
  return length === 1 ? ' Its terminal ends too.' : ' Its terminals end too.';
}
