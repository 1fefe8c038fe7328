/*
 * Calls members of `pathMembers` and `ctoMembers` by name over a mocked `fetch`, and checks what
 * they make of a reply, which address they ask and what body they send. Three tables cover most
 * cases; two longer tests look at uploads, their headers and their time limit. A test first gives
 * the shared `request` mock its reply, then calls the member, then compares the outcome or reads
 * `request.mock.lastCall`. The mock, the storage and the credentials are set anew before every
 * test, so the order of tests doesn't matter.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { saveCredentials } from '../foundation/credentials.ts';
import { memoryStorage, replacePageStorage } from '../foundation/page-storage.ts';
import { isUnanswered } from '../rules/failures.ts';
import { ctoMembers } from './cto.ts';
import { pathMembers } from './paths.ts';
import { answerListeners } from './rpc.ts';

/**
 * The cast lets table rows name a member by text and hand it input of the wrong type. Were a name
 * in both tables, the one from `ctoMembers` would win.
 */
const members = { ...pathMembers, ...ctoMembers } as unknown as Record<
  string,
  (...args: unknown[]) => Promise<unknown>
>;
const request = vi.fn<typeof fetch>();

/** 0: the box can't be reached. */
const answer = (status: number, body?: unknown) =>
  request.mockImplementation(async () => {
    // `Response` can't be built with status 0, so 0 is free to mean a failed connection. The
    // message matters: rows below expect it word for word where a member passes it on.
    if (status === 0) throw new TypeError('Failed to fetch');
    // Text goes out unchanged, so '' is an empty body and '<html>' is no JSON, while null becomes
    // the JSON text `null`. Each call gets a new `Response`, since a body can be read only once.
    return new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });
  });

beforeEach(() => {
  // Before the credentials, which are kept in this storage and would otherwise be lost with the
  // old one.
  replacePageStorage(memoryStorage());
  saveCredentials({ brelo_server: 'http://box', brelo_token: 'a'.repeat(32) });
  // `mockReset` drops earlier calls and the reply, and returns the mock itself. A test that sets
  // no reply gets none from the test before.
  vi.stubGlobal('fetch', request.mockReset());
});

const fails = (message: string) => `fails: ${message}`;
const emptyArchive = { entries: [], nextBefore: null, total: 0 };
/**
 * The empty `mime` must come out as 'audio/webm', and the single peak byte 7 as the base64 text
 * 'Bw=='.
 */
const clip = {
  sessionId: 's1',
  buffer: new Blob(['x']),
  mime: '',
  durationMs: 900,
  peaks: new Uint8Array([7]),
};

// The last column tells two kinds of failure apart: `fails(...)` is a rejection, an `ok: false`
// record is a normal result. Members differ here on purpose of the table: a 401 rejects for
// `upgradeRollback` but resolves for `ctoVerdict`. Malformed parts of a good reply are dropped or
// replaced, not fatal: capabilities `['a', 5, 'b']` become `['a', 'b']`.
test.each<[member: string, input: unknown, status: number, body: unknown, result: unknown]>([
  ['uploadBuffer', { projectName: 'a', filename: 'b', buffer: new Blob() }, 200, {}, ''],
  [
    'uploadBuffer',
    { projectName: 'a', filename: 'b', buffer: new Blob() },
    200,
    { error: 'disk full' },
    fails('disk full'),
  ],
  ['uploadBuffer', { projectName: 'a', filename: 'b', buffer: new Blob() }, 413, '<html>', fails('HTTP 413')],

  [
    'apiVersion',
    undefined,
    200,
    { version: '1.2.0', opencode: { version: '0.9' }, capabilities: ['a', 5, 'b'] },
    { version: '1.2.0', minClient: '', opencodeVersion: '0.9', capabilities: ['a', 'b'] },
  ],
  ['apiVersion', undefined, 200, {}, { version: '', minClient: '', opencodeVersion: '' }],

  ['upgradeStatus', undefined, 404, '', null],
  ['upgradeStatus', undefined, 502, '', fails('HTTP 502')],
  ['upgradeStatus', undefined, 200, { state: 'dancing' }, fails('unrecognised upgrade status')],
  ['upgradeRetry', undefined, 200, '', { ok: true }],
  ['upgradeRetry', undefined, 200, '<html>', { ok: false, error: expect.stringContaining('network error') }],
  ['upgradeRetry', undefined, 409, { error: 'not failed' }, { ok: false, error: 'not failed' }],
  ['upgradeRollback', undefined, 0, '', { ok: false, error: 'Failed to fetch' }],
  ['upgradeRollback', undefined, 401, '', fails('authentication required')],
  ['upgradeReclaim', undefined, 200, {}, { ok: false, error: 'HTTP 200' }],
  ['upgradeReclaim', undefined, 200, { ok: true }, { ok: true, freedBytes: 0 }],
  ['upgradeReclaimStatus', undefined, 404, '', null],
  [
    'upgradeReclaimStatus',
    undefined,
    200,
    { available: true, mode: 'sideways', bytes: 12 },
    { available: true, reason: null, mode: null, bytes: 12, state: 'none' },
  ],

  [
    'voiceUploadNote',
    clip,
    409,
    { id: 'n1' },
    { ok: false, status: 409, id: 'n1', error: 'Transcription failed' },
  ],
  ['voiceUploadNote', clip, 0, '', { ok: false, status: 0, error: 'Failed to fetch' }],
  [
    'voiceUploadNote',
    clip,
    200,
    { id: 'n1', transcript: 'Hello' },
    {
      ok: true,
      note: expect.objectContaining({ id: 'n1', transcript: 'Hello', mime: 'audio/webm', expiresAt: null }),
    },
  ],
  [
    'voiceListNotes',
    's1',
    200,
    { result: [{ id: 'n1', peaks: 'not base64!' }, null] },
    [expect.objectContaining({ id: 'n1', peaks: new Uint8Array(), audioAvailable: true })],
  ],
  ['voiceRetryNote', 'n1', 200, {}, { ok: true, id: 'n1', transcript: '' }],

  ['ctoStateGet', undefined, 500, {}, fails('HTTP 500')],
  [
    'ctoDigestGet',
    undefined,
    200,
    { digest: { generated: 42 } },
    { digest: { id: '42', items: [], heldSuggestions: 0 }, stale: false },
  ],
  ['ctoCardsGet', undefined, 200, {}, { cards: [] }],
  ['ctoLedgerGet', undefined, 200, null, fails('Your box sent an unexpected answer.')],
  ['ctoHealthGet', undefined, 500, { stats: [1] }, fails('HTTP 500')],
  ['ctoHealthGet', undefined, 401, {}, fails('authentication required')],
  ['ctoHeldList', undefined, 500, { error: 'no' }, fails('HTTP 500')],
  ['ctoTonightGet', undefined, 200, { tasks: [1] }, { tasks: [], window: null }],
  ['ctoFactsArchiveGet', undefined, 502, '<html>', { ok: false, error: 'HTTP 502', ...emptyArchive }],
  ['ctoFactsArchiveGet', undefined, 0, '', { ok: false, error: 'network error', ...emptyArchive }],

  ['ctoPause', undefined, 0, '', fails('Failed to fetch')],
  ['ctoPause', undefined, 500, '', { ok: false, error: 'HTTP 500' }],
  ['ctoWorkRun', 'work_list', 200, { data: { works: [] } }, { ok: true, data: { works: [] } }],
  [
    'ctoTonightAct',
    { action: 'cancel' },
    400,
    { ok: false, error: 'running' },
    { ok: false, error: 'running' },
  ],
  ['ctoTonightAct', { action: 'cancel' }, 200, {}, { ok: false }],
  ['ctoTonightAct', { action: 'add' }, 524, '<html>', { ok: false, error: 'HTTP 524' }],
  ['ctoFactPin', { factId: 'f' }, 0, '', { ok: false, error: 'network error' }],
  ['ctoVerdict', {}, 401, '', { ok: false, error: 'authentication required' }],
  ['ctoVerdict', {}, 409, { effects: ['x'] }, { ok: false, error: 'HTTP 409', effects: ['x'] }],
  ['ctoJournalDelete', { id: 'j' }, 0, '', { ok: false, error: 'Failed to fetch' }],

  // A refused change of the profile is never taken for done.
  [
    'ctoProfileSuppress',
    {},
    200,
    { sensitive: [{ class: 'x' }, 7] },
    expect.objectContaining({ ok: true, sensitive: [{ class: 'x', label: '', text: '' }] }),
  ],
  [
    'ctoProfileSuppress',
    {},
    400,
    {},
    expect.objectContaining({ ok: false, error: 'HTTP 400', sensitive: [], skills: [] }),
  ],
  ['ctoProfileEdit', {}, 400, { error: 'locked' }, expect.objectContaining({ ok: false, error: 'locked' })],
  ['ctoProfileEdit', {}, 200, '<html>', expect.objectContaining({ ok: false, error: 'HTTP 200' })],
  ['ctoProfileEdit', {}, 0, '', expect.objectContaining({ ok: false, error: 'network error' })],
])('%s(%j) with %s %j', async (member, input, status, body, result) => {
  answer(status, body);
  const outcome = await members[member]!(input).catch((error: Error) => fails(error.message));
  // `toEqual` takes a key holding undefined for a missing one, so rows needn't list such keys.
  expect(outcome).toEqual(result);
});

// Numbers are rounded down and kept in range: `before` 12.9 asks for 12, `asOf` -0.5 for -1, and a
// `limit` of 0 or 5000 becomes 1 or 500. A `before` of 0 must survive although it is falsy, while
// empty texts and NaN are left out.
test.each<[member: string, input: unknown, query: string]>([
  [
    'uploadBuffer',
    { projectName: 'a b/c', filename: 'x', buffer: new Blob() },
    '/api/upload?session=a%20b%2Fc',
  ],
  ['ctoLedgerGet', undefined, '/api/cto/ledger?limit=100'],
  [
    'ctoLedgerGet',
    { before: 0, actor: '', kind: 'a&b', limit: 0 },
    '/api/cto/ledger?before=0&kind=a%26b&limit=1',
  ],
  ['ctoLedgerGet', { limit: 5000 }, '/api/cto/ledger?limit=500'],
  ['ctoFactsGet', { asOf: -0.5 }, '/api/cto/facts?asOf=-1'],
  ['ctoFactsGet', { project: '', asOf: Number.NaN }, '/api/cto/facts'],
  ['ctoFactsArchiveGet', { project: 'shop', before: 12.9 }, '/api/cto/facts/archive?project=shop&before=12'],
])('%s(%j) asks %s', async (member, input, query) => {
  answer(200, {});
  await members[member]!(input);
  // Compared as whole text, so the order of the parameters counts, too.
  expect(request.mock.lastCall?.[0]).toBe(`http://box${query}`);
});

// Fields of the wrong type don't reach the box: `refs: 'none'` and the null `valid_until`
// disappear, and `expand: 'yes'` turns into false rather than true. A missing `kind` is sent as
// 'decision', a missing `digestId` as null.
test.each<[member: string, input: unknown, body: unknown]>([
  [
    'ctoFact',
    { statement: 'We ship on Fridays', refs: 'none', valid_until: null },
    { kind: 'decision', statement: 'We ship on Fridays' },
  ],
  ['ctoDigestOpened', { item: 'a', expand: 'yes' }, { item: 'a', expand: false, digestId: null }],
  ['ctoProfileEdit', { dimension: 'd', value: 1, label: '' }, { dimension: 'd', value: 1 }],
])('%s(%j) sends %j', async (member, input, body) => {
  answer(200, {});
  await members[member]!(input);
  expect(JSON.parse(String(request.mock.lastCall?.[1]?.body))).toEqual(body);
});

test('a file travels as it is, with its name, and a clip with its waveform', async () => {
  answer(200, { path: '/srv/up/a.txt' });
  // The name isn't plain ASCII, so the header must carry its UTF-8 bytes percent-encoded. With
  // five bytes the file is far below the size at which `send` hands over to `sendFile`.
  const file = new File(['hello'], 'ä.txt');
  expect(await pathMembers.uploadBuffer({ projectName: 'shop', filename: 'ä.txt', buffer: file })).toBe(
    '/srv/up/a.txt',
  );
  expect(request.mock.lastCall?.[1]).toMatchObject({
    method: 'POST',
    body: file,
    headers: { 'x-filename': '%C3%A4.txt', authorization: `Bearer ${'a'.repeat(32)}` },
  });
  await pathMembers.voiceUploadNote(clip);
  expect(request.mock.lastCall?.[1]).toMatchObject({
    body: clip.buffer,
    headers: { 'x-mime': 'audio/webm', 'x-duration-ms': '900', 'x-peaks': 'Bw==' },
  });
});

test('a box that stays silent is given up when a slow line would have carried the file, or its user takes it back', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Like a real `fetch` on a silent line: it settles only when its signal aborts, and then rejects
  // with that signal's reason.
  request.mockImplementation(
    (_, { signal } = {}) =>
      new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason))),
  );
  // Returns at once with an object that is filled in later, so the test can look at a pending
  // upload between two steps of the clock.
  const upload = (signal?: AbortSignal) => {
    const ending = { error: null as unknown };
    pathMembers
      .uploadBuffer({ projectName: 'a', filename: 'b', buffer: new Uint8Array(300_000), signal })
      .catch(error => (ending.error = error));
    return ending;
  };
  const ending = upload();
  // For these 300,000 bytes the limit must lie between five minutes, when the upload is still
  // pending, and eight, when it has failed. A fixed short limit would cut off slow lines.
  await vi.advanceTimersByTimeAsync(300_000);
  expect(ending.error).toBeNull();
  await vi.advanceTimersByTimeAsync(3 * 60_000);
  expect(isUnanswered(ending.error)).toBe(true);

  const told = vi.fn();
  // Added only now, because `boxFetch` reports a request that ran out of time as status 0, and the
  // upload above has just done so.
  answerListeners.add(told);
  onTestFinished(() => void answerListeners.delete(told));
  const taking = new AbortController();
  const taken = upload(taking.signal);
  taking.abort();
  // Moves the clock by nothing, but lets the rejection travel through the waiting promises to
  // `ending`.
  await vi.advanceTimersByTimeAsync(0);
  // The very same object, so the caller can recognise its own abort.
  expect(taken.error).toBe(taking.signal.reason);
  expect(told, 'nobody takes the line for broken').not.toHaveBeenCalled();
});
