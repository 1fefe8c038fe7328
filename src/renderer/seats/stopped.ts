/** Conversations that a provider's limit stopped. Armed ones go on by themselves when it resets. */

/** Follows the box's armed ones until the user chooses; from then on it only loses what is gone. */
export const reconcileResumeSelection = (input: {
  selection: ReadonlySet<string>;
  /** The user hasn't touched the selection. */
  pristine: boolean;
  ids: readonly string[];
  armedIds: readonly string[];
}): Set<string> => new Set(input.pristine ? input.armedIds : input.ids.filter(id => input.selection.has(id)));

export const unarmedStoppedCount = (records: readonly { armed?: unknown }[]): number =>
  records.filter(({ armed }) => armed !== true).length;
