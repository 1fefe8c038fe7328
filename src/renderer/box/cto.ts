/** The requests that read and steer the box's overseeing agent. */
import type { WindowApi } from '../../shared/api.ts';
import type { Loose } from '../../shared/box-calls.ts';
import { isFiniteNum, isNonEmptyText, isObj, listOf, recordOf } from '../rules/values.ts';
import { boxFetch, httpError, orAnswer, parseRecord, readRecord, replyError } from './rpc.ts';

const LEDGER_PAGE = 100;
const LEDGER_MAX = 500;

const recordsIn = (value: unknown): Loose[] => listOf(value).filter(isObj);
const whole = (value: unknown): number | undefined => (isFiniteNum(value) ? Math.floor(value) : undefined);

/** The path with the parameters that there are, in their order. */
function withQuery(path: string, parameters: Record<string, unknown>): string {
  const query = Object.entries(parameters)
    .filter(([, value]) => value !== undefined && value !== null && value !== '')
    .map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`);
  return query.length === 0 ? path : `${path}?${query.join('&')}`;
}

const get = (path: string): Promise<Response> => boxFetch(`/api/cto${path}`);

const post = (path: string, body?: Loose): Promise<Response> =>
  boxFetch(`/api/cto${path}`, {
    method: 'POST',
    ...(body && { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }),
  });

async function read<Reply>(path: string): Promise<Reply> {
  const response = await get(path);
  if (!response.ok) throw new Error(httpError(response.status));
  return response.json();
}

/** A list that couldn't be read is not an empty one: it fails. */
const readList = async (path: string): Promise<Loose> => recordOf(await read(path));

type Outcome = Loose & { ok: boolean; error?: string };

/** Done only when the box accepted the request and doesn't say otherwise in its reply. */
function outcomeOf(response: Response, reply: Loose): Outcome {
  if (response.ok && reply.ok !== false) return { ok: true };
  if (response.ok && !isNonEmptyText(reply.error)) return { ok: false };
  return { ok: false, error: replyError(response.status, reply) };
}

/** The outcome, with those fields of the reply that the caller reads. */
async function act(path: string, body?: Loose, fields: string[] = []): Promise<Outcome> {
  const response = await post(path, body);
  const reply = await readRecord(response);
  const extra = fields.filter(name => name in reply).map(name => [name, reply[name]]);
  return { ...Object.fromEntries(extra), ...outcomeOf(response, reply) };
}

const failed = (error: string): Outcome => ({ ok: false, error });
const offline = (): Outcome => failed('network error');

/** For notes that the user never waits for: whatever goes wrong, they never reject. */
const quietly = (request: Promise<Outcome>): Promise<Outcome> => request.catch(() => ({ ok: false }));

/** What the profile view draws while the box gives no profile. */
export const emptyProfileRender = (): Loose => ({
  compiledAt: 0,
  skills: [],
  rhythm: {
    tzOffset: null,
    tzConfidence: 0,
    lowConfidence: true,
    dayCount: 0,
    histogram: [],
    components: [],
    rBar: 0,
    weekendRatio: 0,
  },
  interaction: {
    promptFreqEwma: null,
    sessionLenMedian: null,
    questionMix: {},
    correctionRate: { corrected: 0, total: 0 },
    verbosityPref: { value: 0, source: 'inferred' },
    depthPref: { value: 0, source: 'inferred' },
  },
  repository: [],
  sensitive: [],
  journal: [],
});

/** The whole reply with its outcome. One that is no record counts as a failure. */
async function wholeReply(request: Promise<Response>): Promise<Outcome> {
  const response = await request;
  const reply = await parseRecord(response);
  if (reply === null) return failed(httpError(response.status));
  return { ...reply, ...outcomeOf(response, reply) };
}

/** Answers the fresh profile. */
async function changeProfile(path: string, body: Loose): Promise<Outcome> {
  return { ...emptyProfileRender(), ...(await orAnswer(wholeReply(post(path, body)), offline)) };
}

export const ctoMembers = {
  ctoStateGet: () => read('/state'),
  ctoCardsGet: () => read('/cards'),
  ctoFinishedGet: () => read('/finished'),
  ctoProfileGet: () => read('/profile'),
  ctoToolsGet: () => read('/tools'),
  ctoFactsGet: ({ project, asOf }) => read(withQuery('/facts', { project, asOf: whole(asOf) })),
  ctoDigestGet: async () => {
    const reply = await read<Awaited<ReturnType<WindowApi['ctoDigestGet']>>>('/digest');
    const generated = reply.digest?.generated;
    // What the user opens is noted under this id.
    if (reply.digest && typeof generated === 'number') reply.digest.id = String(generated);
    return reply;
  },

  ctoHealthGet: async () => {
    const { stats, calibration } = await readList('/health');
    return { stats: recordsIn(stats), calibration: isObj(calibration) ? calibration : null };
  },
  ctoLedgerGet: async ({ before, actor, kind, limit = LEDGER_PAGE } = {}) => {
    const size = Math.min(LEDGER_MAX, Math.max(1, limit));
    const { rows, nextBefore } = await readList(withQuery('/ledger', { before, actor, kind, limit: size }));
    return { rows: recordsIn(rows), nextBefore: nextBefore ?? null };
  },
  ctoHeldList: async ({ before, limit } = {}) => {
    const { rows, count } = await readList(withQuery('/suggest/held', { before, limit }));
    return { rows: recordsIn(rows), count: isFiniteNum(count) ? count : 0 };
  },
  ctoTonightGet: async () => {
    const reply = await readList('/tonight');
    return { ...reply, tasks: recordsIn(reply.tasks), window: isObj(reply.window) ? reply.window : null };
  },
  ctoFactsArchiveGet: async ({ project, before, limit } = {}) => {
    const path = withQuery('/facts/archive', { project, before: whole(before), limit: whole(limit) });
    const reply = await orAnswer(wholeReply(get(path)), offline);
    const { ok, error, project: shown, entries, nextBefore, total } = reply;
    return {
      ok,
      ...(error !== undefined && { error }),
      ...(typeof shown === 'string' && { project: shown }),
      entries: recordsIn(entries),
      nextBefore: nextBefore ?? null,
      total: isFiniteNum(total) ? total : 0,
    };
  },

  // These three reject when the box can't be reached; their callers report it.
  ctoPause: () => act('/pause'),
  ctoResume: () => act('/resume'),
  ctoCardDismiss: id => act('/cards/dismiss', { id }),

  ctoDigestNow: () => orAnswer(act('/digest'), failed),
  ctoWorkRun: (tool, args = {}) => orAnswer(act('', { tool, args }, ['data']), failed),
  ctoFact: ({ project, kind, statement, refs, valid_until, supersedes }) => {
    const fact = {
      ...(project !== undefined && { project }),
      kind: kind ?? 'decision',
      statement,
      ...(Array.isArray(refs) && { refs }),
      ...(valid_until != null && { valid_until }),
      ...(supersedes != null && { supersedes }),
    };
    return orAnswer(act('/facts', fact), failed);
  },
  ctoHeldVerdict: ({ id, verdict, never }) => orAnswer(act('/suggest/held', { id, verdict, never }), failed),
  ctoTonightAct: input => {
    // Here the box says in the reply alone whether it went along.
    const answer = async () => {
      const { ok, error, task, pinned } = await readRecord(await post('/tonight', input));
      return { ok: ok === true, task, pinned, ...(isNonEmptyText(error) && { error }) };
    };
    return orAnswer<Outcome>(answer(), failed);
  },
  ctoFactCorrect: ({ project, factId, statement }) =>
    orAnswer(
      act('/facts/correct', { project, factId, statement }, ['proposalId', 'queued', 'supersededBy']),
      offline,
    ),
  ctoFactPin: ({ project, factId }) => orAnswer(act('/facts/pin', { project, factId }, ['touched']), offline),

  ctoProfileEdit: ({ dimension, value, label }) =>
    changeProfile('/profile/edit', { dimension, value, ...(label && { label }) }),
  ctoProfileSuppress: ({ inference }) => changeProfile('/profile/suppress', { inference }),

  ctoDigestOpened: ({ item, expand, digestId }) =>
    quietly(act('/digest/opened', { item, ...(expand === true && { expand }), digestId: digestId ?? null })),
  ctoVerdict: ({ subject, verdict, never }) =>
    quietly(act('/verdict', { subject, verdict, never }, ['effects'])),
  ctoJournalDelete: ({ id }) => quietly(act('/journal/delete', { id })),
} satisfies Partial<WindowApi>;
