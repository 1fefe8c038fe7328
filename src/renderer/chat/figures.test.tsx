/*
 * Checks the header's context figures by putting payloads straight into a session stream's store
 * and rendering the hook on it. Two tests deal with when a cache goes cold and how long it was
 * idle, one with a model that is named incompletely.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import { SessionStream } from '../stream/session-stream.ts';
import { TranscriptState } from '../stream/transcript.ts';
import { useContextFigures } from './figures.ts';

// The last answer was nine hours ago and the cache lived for 300,000 ms. The idle time must be
// those five minutes, not the nine hours.
test('a cache that went cold overnight was idle for its own lifetime, not for the night', () => {
  installFake({});
  const stream = new SessionStream(new TranscriptState('s'));
  const lastCompleted = Date.now() - 9 * 3_600_000;
  const cachePayload = {
    staleAt: lastCompleted + 300_000,
    lastCompleted,
    staleTokens: 48_000,
    ttlMs: 300_000,
  };
  stream.store.setState({ cachePayload });
  const { result } = renderHook(() => useContextFigures(stream, null));
  expect(result.current.staleCache).toEqual({ isStale: true, idleMs: 300_000, staleTokens: 48_000 });
  vi.unstubAllGlobals();
});

test('after the machine has slept, a cache is cold', () => {
  installFake({});
  vi.useFakeTimers({ now: 0 });
  const stream = new SessionStream(new TranscriptState('s'));
  stream.store.setState({
    cachePayload: { staleAt: 300_000, lastCompleted: 0, staleTokens: 1, ttlMs: 300_000 },
  });
  const { result } = renderHook(() => useContextFigures(stream, null));
  expect(result.current.staleCache.isStale).toBe(false);
  // Moves the clock by an hour without running a timer, as sleep does. The ten seconds that follow
  // are far too few for a timer set to 300 seconds, so only a regular tick that reads the clock
  // can notice.
  vi.setSystemTime(3_600_000);
  act(() => void vi.advanceTimersByTime(10_000));
  expect(result.current.staleCache.isStale).toBe(true);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a model that the box only half names is not shown as the one the figures belong to', () => {
  installFake({});
  const stream = new SessionStream(new TranscriptState('s'));
  const counts = { freshInput: 1, cacheRead: 0, cacheWrite: 0, totalInput: 1, pct: null, hasLimit: false };
  // The provider is there but the model's id is missing, and no active model is given to fall back
  // on.
  stream.store.setState({ contextPayload: { ...counts, model: { providerID: 'anthropic' } } });
  const { result } = renderHook(() => useContextFigures(stream, null));
  expect(result.current.modelName).toBeNull();
  vi.unstubAllGlobals();
});
