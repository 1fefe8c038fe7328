/** For what comes from outside: a file that the user may have edited, or a box that is older or newer than we are. */

export const isObj = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The record, or an empty one for anything else. */
export const recordOf = (value: unknown): Record<string, unknown> => (isObj(value) ? value : {});
