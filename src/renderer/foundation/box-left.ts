/** What a module keeps of a box outside the store is forgotten with it. */
import { useStore } from './store/store.ts';

/** Once for each module, for as long as the page lives. */
export const onBoxLeft = (forget: () => void): void =>
  void useStore.subscribe(({ boxSeq }, before) => boxSeq !== before.boxSeq && forget());
