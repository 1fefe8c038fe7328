/** Readers for what a newer or older box may send in another shape. */

import { isObj, recordOf } from '../../shared/records.ts';

export { isObj, recordOf };

/** The list, or an empty one for anything else. */
export function listOf<T>(value: readonly T[] | null | undefined): T[];
export function listOf(value: unknown): unknown[];
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The records of a list, without whatever else stands in it. */
export function recordsIn<T extends object>(value: readonly T[] | null | undefined): T[];
export function recordsIn(value: unknown): Record<string, unknown>[];
export function recordsIn(value: unknown): unknown[] {
  return listOf(value).filter(isObj);
}

export const textsIn = (value: unknown): string[] => listOf(value).filter(item => typeof item === 'string');

export const isFiniteNum = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value);

export const numOrNull = (value: unknown): number | null => (isFiniteNum(value) ? value : null);

/** The text as it is, unless it is blank. */
export const strOrNull = (value: unknown): string | null =>
  typeof value === 'string' && value.trim() !== '' ? value : null;

/** The text, even an empty one, or the fallback for anything else. */
export const textIn = (value: unknown, fallback = ''): string =>
  typeof value === 'string' ? value : fallback;

export const isNonEmptyText = (value: unknown): value is string => typeof value === 'string' && value !== '';
