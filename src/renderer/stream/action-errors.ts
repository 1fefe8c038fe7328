/** A session has one line for errors: its agent, its sends and whatever else the user does there tell theirs on it. */

export interface ErrorPlace {
  readonly fields: { readonly sendError: string | null };
  setSendError: (error: string | null) => void;
}

/** For what has been told and isn't true any more. */
export function withdrawError(place: ErrorPlace, error: string | null | undefined): void {
  if (error && place.fields.sendError === error) place.setSendError(null);
}

/** What an action has last told there. */
const told = new WeakMap<ErrorPlace, string>();

/** Takes away what an earlier action has told, and nothing else. Returns the way to tell why this one has failed. */
export function beginAction(place: ErrorPlace): (error: string) => void {
  if (place.fields.sendError === told.get(place)) place.setSendError(null);
  return error => {
    told.set(place, error);
    place.setSendError(error);
  };
}
