/** Readers for what a newer or older box may send in another shape. */
import { isObj } from '../../shared/records.ts';

export { isObj, recordOf } from '../../shared/records.ts';

/** The list, or an empty one for anything else. */
export function listOf<T>(value: readonly T[] | null | undefined): T[];
export function listOf(value: unknown): unknown[];
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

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

/** What a failure says for itself, or "". */
export const messageOf = (error: unknown): string => {
  const message = error instanceof Error || isObj(error) ? error.message : error;
  return typeof message === 'string' ? message : '';
};

export function describeError(error: unknown, fallback: string): string {
  const message = messageOf(error);
  return message ? `${fallback}: ${message}` : fallback;
}
