/*
 * Setters for what the page knows of its link to the box; the last two share `runEpoch`, which
 * pairs the box's epoch with a count of connections.
 */
import type { Slice } from './slice.ts';

export const createConnection: Slice<
  | 'setConnectionState'
  | 'setBoxRefuses'
  | 'setBoxCapabilities'
  | 'setOpencodeRestartNeeded'
  | 'setRunEpoch'
  | 'beginRunConnection'
> = set => ({
  setConnectionState: connectionState => set({ connectionState }),
  setBoxRefuses: boxRefuses => set({ boxRefuses }),
  setBoxCapabilities: boxCapabilities => set({ boxCapabilities }),
  setOpencodeRestartNeeded: opencodeRestartNeeded => set({ opencodeRestartNeeded }),
  // A repeated epoch hands back the held record, so that whoever selects `runEpoch` sees no
  // change.
  setRunEpoch: epoch =>
    set(({ runEpoch }) => ({ runEpoch: runEpoch.epoch === epoch ? runEpoch : { ...runEpoch, epoch } })),
  // The epoch is unknown again until it is next told. The count goes up, say from 3 to 4, so the
  // record differs even if the same epoch returns.
  beginRunConnection: () =>
    set(({ runEpoch }) => ({ runEpoch: { epoch: null, connGen: runEpoch.connGen + 1 } })),
});
