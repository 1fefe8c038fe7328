/** Changes of the box's configuration that are under way lie over what the box last told of it. */
import type { AppConfig } from '../../../shared/config.ts';
import { isEqual } from '../../rules/keep-same.ts';
import { isObj, recordOf } from '../../rules/values.ts';

/**
 * The new values by key; a key may be a path, as in "cto.enabled". A function makes the new value of the one that the
 * box holds by then, so that two quick changes of a list both count.
 */
export type ConfigPatch = Readonly<Record<string, unknown>>;

export const valueAt = (record: unknown, key: string): unknown =>
  key.split('.').reduce((at, part) => (isObj(at) ? at[part] : undefined), record);

export function withValue<T>(record: T, key: string, value: unknown): T {
  const [part = '', ...rest] = key.split('.');
  const held = recordOf(record);
  return { ...held, [part]: rest.length > 0 ? withValue(held[part], rest.join('.'), value) : value } as T;
}

/** What is sent to a box that holds this configuration. */
export const valuesOf = (patch: ConfigPatch, config: unknown): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(patch).map(([key, wanted]) => [
      key,
      typeof wanted === 'function' ? wanted(valueAt(config, key)) : wanted,
    ]),
  );

/** The oldest change lies lowest. */
export const layOver = <T>(config: T, changes: readonly ConfigPatch[]): T =>
  changes.reduce(
    (under, patch) =>
      Object.entries(valuesOf(patch, under)).reduce((at, [key, value]) => withValue(at, key, value), under),
    config,
  );

/** A box may keep more in a record than a change names, and nothing at all for null or an empty text. */
const holds = (held: unknown, wanted: unknown): boolean =>
  isObj(wanted)
    ? Object.entries(wanted).every(([key, value]) => holds(recordOf(held)[key], value))
    : isEqual(held || null, wanted || null);

/** Whether the change, made again, would change nothing. */
export const isIn = (config: AppConfig, patch: ConfigPatch): boolean =>
  Object.entries(valuesOf(patch, config)).every(([key, wanted]) => holds(valueAt(config, key), wanted));
