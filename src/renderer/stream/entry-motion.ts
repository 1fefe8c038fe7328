/** Which transcript rows slide in: those that arrive before the user's eyes, each once. */

/** The page's own row of a slash command on its way carries such an id until the box's message arrives. */
export const OPTIMISTIC_USER_PREFIX = 'optimistic-user-';

export const isOptimisticUserId = (id: string): boolean => id.startsWith(OPTIMISTIC_USER_PREFIX);

/** One for each transcript, kept from drawing to drawing and changed in place. */
export interface EntryMotionState {
  /** Null before the first rows: those a transcript opens with stand still. */
  seen: Set<string> | null;
  entering: Set<string>;
  hadOptimistic: boolean;
}

export const createEntryMotionState = (): EntryMotionState => ({
  seen: null,
  entering: new Set(),
  hadOptimistic: false,
});

/** The real row takes the place of an optimistic one, which has already come in. */
export const markReconciledFromOptimistic = (state: EntryMotionState, messageId: string): void => {
  state.seen?.add(messageId);
};

export function updateEntryMotion(
  state: EntryMotionState,
  rows: { id: string; role: string }[],
  animate = true,
): EntryMotionState {
  const hasOptimistic = rows.some(({ id }) => isOptimisticUserId(id));
  if (!state.seen) {
    if (rows.length > 0) {
      state.seen = new Set(rows.map(({ id }) => id));
      state.hadOptimistic = hasOptimistic;
    }
    return state;
  }
  let handOver = state.hadOptimistic && !hasOptimistic;
  for (const { id, role } of rows) {
    if (state.seen.has(id)) continue;
    state.seen.add(id);
    if (handOver && role === 'user') handOver = false;
    else if (animate) state.entering.add(id);
  }
  const present = new Set(rows.map(({ id }) => id));
  for (const id of state.entering) if (!present.has(id)) state.entering.delete(id);
  state.hadOptimistic = hasOptimistic;
  return state;
}
