/** What a module keeps of a box outside the store is forgotten with it. */

type Forget = () => void;

/** A map, a set or a zustand store. */
type Kept = { clear(): void } | { getInitialState(): unknown; setState(state: never, replace: true): void };

const forgetters: Forget[] = [];

/** For what has to be ended, not only forgotten. Once for each module, for as long as the page lives. */
export const onBoxLeft = (forget: Forget): void => void forgetters.push(forget);

/** Makes what a module keeps of a box: it is as at first when the box is left. */
export function ofBox<T extends Kept>(kept: T): T {
  onBoxLeft(() => ('clear' in kept ? kept.clear() : kept.setState(kept.getInitialState() as never, true)));
  return kept;
}

/** Only for the store, when it has forgotten the box itself. */
export const tellBoxLeft = (): void => {
  for (const forget of forgetters) forget();
};
