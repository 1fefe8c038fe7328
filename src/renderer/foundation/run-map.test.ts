/*
 * Feeds run views to the map of one session, 's', by the ways they arrive in the page: fetched
 * messages, live frames and tracked fetches. It then compares which revisions are held. Connection
 * and epoch live in the shared store, so a test connects first and passes the current connection
 * number with what it ingests. An older number stands for a fetch that was asked for before a
 * reconnect.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { InstalledApi } from '../../shared/api.ts';
import type { Message, RunRef, RunView } from '../../shared/transcript.ts';
import {
  forgetRunSession,
  getRunMap,
  ingestRunFrame,
  ingestRunMessages,
  onRunConnection,
  onRunEpoch,
  opencodeMessagesTracked,
} from './run-map.ts';
import { useStore } from './store/store.ts';

/** "r1@A3.2" is run r1 of epoch A, generation 3, sequence 2; a leading "&" makes it a reference. */
function run(text: string): RunView | RunRef {
  const [, ref, id = '', epoch = '', gen, seq] = /^(&?)(\w+)@(\w)(\d+)\.(\d+)$/.exec(text) ?? [];
  const rev = { epoch, gen: Number(gen), seq: Number(seq) };
  if (ref) return { id, rev, ref: true };
  return { id, rev, ownerMessageId: 'm', label: text, calls: 1, failed: 0, tone: 'ok', live: null };
}

/**
 * An empty text splits into one empty string; without the filter it would become a run with no id
 * and NaN for its numbers.
 */
const runs = (text: string) => text.split(' ').filter(Boolean).map(run);

/** A message that carries these run views, with one part that belongs to run r1 in a generation. */
const message = (views: string, partGen?: number): Message => ({
  info: { id: 'm', sessionID: 's', role: 'assistant' },
  parts: [
    {
      id: 'p',
      messageID: 'm',
      type: 'patch',
      files: [],
      view: { runId: 'r1', ...(partGen && { gen: partGen }) },
    },
  ],
  view: { runs: runs(views) },
});

/**
 * In the map's order: a newer view of a held run keeps its place, a new run goes to the end.
 */
const held = () =>
  [...getRunMap('s').runs.values()].map(({ id, rev }) => `${id}@${rev.epoch}${rev.gen}.${rev.seq}`).join(' ');

const connGen = () => useStore.getState().runEpoch.connGen;

/**
 * Without an epoch the page stays connected but untold, and views that arrive are queued.
 */
function connect(epoch?: string) {
  onRunConnection();
  if (epoch) onRunEpoch(epoch);
}

// This clears the session's map, live ids and retry mark, but not the store's connection number,
// so tests read that number instead of assuming one.
beforeEach(() => forgetRunSession('s'));

// In the first row r1 raises the floor to generation 5, so r2 of generation 4 is refused although
// its own id holds nothing yet.
test.each([
  ['newer generations win, and make older ones unwelcome', 'r1@A5.1 r2@A4.9', 'r1@A5.1'],
  ['within a generation the later sequence wins', 'r1@A1.2 r1@A1.3 r1@A1.1', 'r1@A1.3'],
  ['other epochs and references are passed over', 'r1@B9.1 &r2@A1.1 r3@A1.1', 'r3@A1.1'],
])('%s: %s gives %s', (_, views, expected) => {
  connect('A');
  ingestRunMessages('s', [message(views)], connGen());
  expect(held()).toBe(expected);
});

describe('across a reconnect', () => {
  beforeEach(() => {
    connect('A');
    ingestRunFrame('s', { epoch: 'A', runs: runs('r1@A1.1') });
  });

  test('the runs stay, and what comes before the epoch is known waits for it', () => {
    connect();
    ingestRunFrame('s', { epoch: 'A', runs: runs('r2@A1.1') });
    expect(held()).toBe('r1@A1.1');
    onRunEpoch('A');
    expect(held()).toBe('r1@A1.1 r2@A1.1');
  });

  test('a new epoch starts over, with what was already sent of it', () => {
    connect();
    // Both views are queued unchecked; r2 is dropped only when epoch B becomes known, as it
    // belongs to A.
    ingestRunFrame('s', { epoch: 'B', runs: runs('r2@A1.1 r3@B1.1') });
    onRunEpoch('B');
    expect(held()).toBe('r3@B1.1');
    expect(getRunMap('s')).toMatchObject({ epoch: 'B', minGen: 1, queue: [] });
  });

  test('a fetch that was asked for earlier is refused, and asks for no other', () => {
    const asked = connGen();
    connect('A');
    expect(ingestRunMessages('s', [message('r9@A8.1', 0)], asked)).toBe(false);
    expect(held()).toBe('r1@A1.1');
    connect();
    // The view is queued with its connection number. The next connect raises the current one, so
    // the view is refused when the queue is taken in.
    ingestRunMessages('s', [message('r9@A8.1')], connGen());
    connect('A');
    expect(held()).toBe('r1@A1.1');
  });

  test('the same epoch again leaves the very same map', () => {
    const map = getRunMap('s');
    onRunEpoch('A');
    ingestRunMessages('s', [message('r1@A1.1')], connGen());
    // Identity matters, not just equal content: `useRunMap` hands this object to React, which
    // draws again for a new one.
    expect(getRunMap('s')).toBe(map);
  });
});

test('a rebuild removes runs and outdates the parts of older generations', () => {
  connect('A');
  ingestRunFrame('s', { epoch: 'A', runs: runs('r1@A2.1 r2@A2.1'), layout: null as never });
  // Under epoch B this changes nothing. Under A it removes r2 and lifts the floor from 2 to 7, so
  // a part of generation 6 is outdated and one of 7 is not.
  const rebuilt = { rebuilt: true, gen: 7, retired: ['r2'] };
  expect(ingestRunFrame('s', { epoch: 'B', ...rebuilt })).toBe(false);
  expect(held()).toBe('r1@A2.1 r2@A2.1');
  expect(ingestRunFrame('s', { epoch: 'A', ...rebuilt })).toBe(true);
  expect(held()).toBe('r1@A2.1');
  expect([6, 7].map(gen => ingestRunMessages('s', [message('', gen)], connGen()))).toEqual([true, false]);
});

test('a fetch prunes what neither it nor a live frame names, and an outdated one is repeated once', async () => {
  let answer: Message[] = [];
  vi.stubGlobal('api', { opencodeMessages: async () => answer } satisfies InstalledApi);
  const refetch = vi.fn();
  const fetchWith = (...messages: Message[]) => {
    answer = messages;
    return opencodeMessagesTracked('s', { limit: 100, view: true }, refetch);
  };
  connect('A');
  ingestRunMessages('s', [message('r2@A3.1 r3@A3.1 r4@A3.1')], connGen());
  // Only the layout names r3, which is enough to make it live.
  ingestRunFrame('s', { epoch: 'A', runs: null as never, layout: [{ kind: 'run', id: 'r3' }] });

  // r2 goes, since nothing names it. r4 stays through a mere reference, r3 through the live frame.
  // The part's generation 2 is below the floor of 3, which causes the first refetch.
  await fetchWith(message('r1@A3.1 &r4@A3.1', 2));
  expect(held()).toBe('r3@A3.1 r4@A3.1 r1@A3.1');
  // Even the same epoch clears the live ids, so r3 loses its hold; r1 stays because the part names
  // it.
  onRunEpoch('A');
  await fetchWith(message('', 2));
  expect(held()).toBe('r1@A3.1');
  expect(refetch).toHaveBeenCalledTimes(1);
  // A current transcript lifts the retry mark, so the next outdated one may cause a refetch again.
  await fetchWith(message('', 3));
  await fetchWith(message('', 2));
  expect(refetch).toHaveBeenCalledTimes(2);
  vi.unstubAllGlobals();
});
