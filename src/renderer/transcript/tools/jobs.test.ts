import { expect, test } from 'vitest';
import type { DelegateJob } from '../../../shared/box-services.ts';
import type { Message } from '../../../shared/transcript.ts';
import {
  anchorBackgroundCards,
  type BackgroundCard,
  collectFinishedKeys,
  deriveBackgroundCards,
  isCardCandidate,
  openJobSession,
} from './jobs.ts';

const job = (fields: Partial<DelegateJob>): DelegateJob => ({
  id: 'j',
  status: 'running',
  childSessionID: 'c',
  parentSessionID: 's',
  createdAt: 1,
  ...fields,
});
/**
 * Marks a completed job whose result is still to be delivered; in the table below this alone
 * separates a settling card from none.
 */
const owed = { completionOwner: 'brelo', completionDelivery: 'pending' };

// A paused job stays of the kind 'running'. A failed one has a card when its launch was still
// being submitted, or when a command left it without a child session, but not once it was running.
// Jobs that were superseded or belong to another session have none.
test.each([
  [{}, 'running'],
  [{ status: 'paused' }, 'running'],
  [{ launchState: 'uncertain' }, 'uncertain'],
  [{ status: 'failed', launchState: 'submitting' }, 'failed'],
  [{ status: 'failed', origin: 'command', childSessionID: '' }, 'failed'],
  [{ status: 'failed', launchState: 'running' }, undefined],
  [{ status: 'completed', ...owed }, 'settling'],
  [{ status: 'completed' }, undefined],
  [{ supersededBy: 'k' }, undefined],
  [{ parentSessionID: 'other' }, undefined],
])('a job with %o has the card %s', (fields, kind) => {
  const given = job(fields);
  // The quick test and the full derivation must agree, so each row asks both.
  expect(isCardCandidate(given, 's')).toBe(kind !== undefined);
  const [card] = deriveBackgroundCards([given], 's', collectFinishedKeys(null));
  expect(card?.kind).toBe(kind);
});

test('cards stand by age, without those whose result has arrived', () => {
  // The result names the child session and no job, so the job 'done' is matched through 'c2'.
  const result = { type: 'background-result', childSessionId: 'c2' };
  const finished = collectFinishedKeys([{ info: {}, parts: [result] } as never]);
  const jobs = [
    job({ id: 'late', createdAt: 3 }),
    job({ id: 'done', childSessionID: 'c2' }),
    job({ id: 'early', createdAt: 2 }),
  ];
  expect(deriveBackgroundCards(jobs, 's', finished).map(({ jobId }) => jobId)).toEqual(['early', 'late']);
});

test('a card stands under the last row before it, and keeps its list while nothing changes', () => {
  // The middle row has no time and takes no card. The card from 10 is older than every row and
  // goes to the first; 30 falls between 20 and 40 and stays under m0; 50 and 60 go under m2.
  const rows = [20, undefined, 40].map((created, i) => ({
    info: { id: `m${i}`, time: { created } },
    parts: [],
  }));
  const cards = [10, 30, 50, 60].map(
    createdAt => ({ kind: 'settling', jobId: `j${createdAt}`, createdAt }) as BackgroundCard,
  );
  const anchors = anchorBackgroundCards(cards, rows as unknown as Message[]);
  const ids = [...anchors].map(([id, list]) => `${id}: ${list.map(({ jobId }) => jobId).join(' ')}`);
  expect(ids).toEqual(['m0: j10 j30', 'm2: j50 j60']);
  // The cards are copied, so they are equal but not identical. Given the earlier anchors, the same
  // list comes back, which lets a memoised component skip its redraw.
  const again = anchorBackgroundCards(
    cards.map(card => ({ ...card })),
    rows as unknown as Message[],
    anchors,
  );
  expect(again.get('m2')).toBe(anchors.get('m2'));
});

const place = { ok: true, tmuxSession: 'p', windowIndex: 2 };

// A rejected request, a refusal and an answer of the wrong shape all end as a result with a text,
// not as an exception. A window index of 2.5 counts as the wrong shape, and so does null.
test.each([
  [() => Promise.resolve(place), undefined],
  [() => Promise.reject(new Error('gone')), "Couldn't open the session: gone"],
  [() => Promise.resolve({ ok: false }), "Couldn't open the session"],
  [
    () => Promise.resolve({ ...place, windowIndex: 2.5 }),
    "Couldn't open the session — the box gave an unexpected answer",
  ],
  [() => Promise.resolve(null), "Couldn't open the session — the box gave an unexpected answer"],
])('opening a job, case %#', async (open, error) => {
  const result = await openJobSession('j', { open, select: async () => {} });
  expect(result).toEqual(error ? { ok: false, error } : { ok: true });
});
