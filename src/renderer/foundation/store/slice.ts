import type { StateCreator } from 'zustand';
import type { StoreActions, StoreState } from './state.ts';

/** One subject's share of the store's actions. */
export type Slice<K extends keyof StoreActions> = StateCreator<StoreState, [], [], Pick<StoreActions, K>>;

const changesNothing = (state: StoreState, patch: Partial<StoreState>): boolean =>
  (Object.keys(patch) as (keyof StoreState)[]).every(key => Object.is(patch[key], state[key]));

/** Writes that leave every field as it is notify nobody, wherever they come from. */
export const quiet =
  (create: StateCreator<StoreState>): StateCreator<StoreState> =>
  (_set, get, store) => {
    const write = store.setState;
    store.setState = (next: Parameters<typeof write>[0], replace?: boolean) => {
      if (replace) return write(next as StoreState, true);
      const state = get();
      const patch = typeof next === 'function' ? next(state) : next;
      if (!changesNothing(state, patch)) write(patch);
    };
    return create(store.setState, get, store);
  };
