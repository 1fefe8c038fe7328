/*
 * Drives the compatibility hook through a fake window API whose box version can be swapped or made
 * to fail.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { setWindowApi } from '../foundation/api.ts';
import { useCompatibilityCard } from './compatibility.ts';

test('a dismissed verdict comes back after another one, and an unread version changes nothing', async () => {
  let box: string | null = '2.0.0';
  setWindowApi({
    getClientVersion: async () => ({ version: '1.5.0' }),
    getServerVersion: async () => {
      if (!box) throw new Error('HTTP 502');
      return { version: box, minClient: '1.0.0', opencodeVersion: '' };
    },
  });
  // The first render already reads the versions under key 0. Each later `read` raises the key,
  // which is what makes the hook ask again.
  const { result, rerender } = renderHook(useCompatibilityCard, { initialProps: 0 });
  let key = 0;
  const read = async (version: string | null) => {
    box = version;
    key += 1;
    rerender(key);
    // Lets the pending promises settle, so that the answers are in the state before it is looked
    // at.
    await act(async () => {});
    const { serverVersion, variant, showCard } = result.current;
    return `${serverVersion} ${variant}${showCard ? ' shown' : ''}`;
  };
  expect(await read('2.0.0')).toBe('2.0.0 incompatible shown');
  act(() => result.current.dismiss());
  // The failed call leaves 2.0.0 in place, so the verdict doesn't change and the dismissal holds.
  // The match that follows clears it.
  expect(await read(null)).toBe('2.0.0 incompatible');
  expect(await read('1.5.0')).toBe('1.5.0 match');
  expect(await read('2.1.0')).toBe('2.1.0 incompatible shown');
});
