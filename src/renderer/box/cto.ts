/** The requests that read and steer the box's overseeing agent. */
import type { WindowApi } from '../../shared/api.ts';
import type { CtoReply } from '../../shared/cto.ts';
import { messageOf } from '../rules/failures.ts';
import { isFiniteNum, isNonEmptyText, isObj, numOrNull, strOrNull } from '../rules/values.ts';
import {
  boardIn,
  cardsIn,
  digestIn,
  factsIn,
  finishedIn,
  healthIn,
  heldIn,
  ledgerRowsIn,
  profileIn,
  tasksIn,
  toolsIn,
  windowIn,
} from './cto-answers.ts';
import { LIMIT_MS, LONG_LIMIT_MS } from './limits.ts';
import { boxFetch, httpError, orAnswer, parseRecord, readRecord, replyError } from './rpc.ts';

/**
 * The size of a ledger page when the caller names none.
 */
const LEDGER_PAGE = 100;
const LEDGER_MAX = 500;

/** A reply that has not been read yet. */
type Unread = Record<string, unknown>;

/**
 * Rounds down, so 12.9 gives 12. Anything that is no finite number gives undefined, which
 * `withQuery` then leaves out.
 */
const whole = (value: unknown): number | undefined => (isFiniteNum(value) ? Math.floor(value) : undefined);

/** The path with the parameters that there are, in their order. */
function withQuery(path: string, parameters: Record<string, unknown>): string {
  // Only undefined, null and the empty text are dropped; 0 and false are sent. So { project: 'a
  // b', kind: '' } gives "project=a%20b".
  const query = Object.entries(parameters)
    .filter(([, value]) => value !== undefined && value !== null && value !== '')
    .map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`);
  return query.length === 0 ? path : `${path}?${query.join('&')}`;
}

const get = (path: string): Promise<Response> => boxFetch(`/api/cto${path}`);

/** The work tools and the digest, which the agent writes at once. */
const SLOW = ['', '/digest'];

/**
 * Without a body the request carries no content type either. The time limit hangs on the exact
 * path, so a new slow operation has to be added to `SLOW`.
 */
const post = (path: string, body?: object): Promise<Response> =>
  boxFetch(`/api/cto${path}`, {
    method: 'POST',
    timeoutMs: SLOW.includes(path) ? LONG_LIMIT_MS : LIMIT_MS,
    ...(body && { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }),
  });

/**
 * Rejects when the box can't be reached, when it answers with an error status and when the body is
 * no JSON. `Reply` is only the caller's claim; the shape isn't checked here.
 */
async function read<Reply = unknown>(path: string): Promise<Reply> {
  const response = await get(path);
  if (!response.ok) throw new Error(httpError(response.status));
  return response.json();
}

/** A list that couldn't be read is not an empty one: it fails. */
async function readList(path: string): Promise<Unread> {
  const reply = await read(path);
  // A reply that is plain text has no `cards`, for example, and would look like a record in which
  // the field is merely absent.
  if (!isObj(reply)) throw new Error('Your box sent an unexpected answer.');
  return reply;
}

type Outcome = Unread & CtoReply;

/** Done only when the box accepted the request and doesn't say otherwise in its reply. */
function outcomeOf(response: Response, reply: Unread): Outcome {
  // A reply that doesn't mention `ok` counts as done; only a literal false speaks against an
  // accepted request.
  if (response.ok && reply.ok !== false) return { ok: true };
  // The box refused without giving a reason, so `error` is left out. A status of 200 has no
  // failure to describe.
  if (response.ok && !isNonEmptyText(reply.error)) return { ok: false };
  return { ok: false, error: replyError(response.status, reply) };
}

/** The outcome, with those fields of the reply that the caller reads. */
async function act(path: string, body?: object, fields: string[] = []): Promise<Outcome> {
  // A request that gets no response rejects here; whether that reaches the page is up to the
  // member that calls.
  const response = await post(path, body);
  const reply = await readRecord(response);
  // Fields that the reply lacks are left out, not set to undefined.
  const extra = fields.filter(name => name in reply).map(name => [name, reply[name]]);
  // The outcome is spread last, so no copied field can replace its `ok`.
  return { ...Object.fromEntries(extra), ...outcomeOf(response, reply) };
}

const failed = (error: string): Outcome => ({ ok: false, error });
/**
 * Takes no argument, so it gives the same text whatever went wrong, whereas `failed` keeps the
 * error that it is handed.
 */
const offline = (): Outcome => failed('network error');

/** Whatever goes wrong, it never rejects. */
const quietly = (request: Promise<Outcome>): Promise<Outcome> =>
  request.catch(error => failed(messageOf(error)));

/** The whole reply with its outcome. One that is no record counts as a failure. */
async function wholeReply(request: Promise<Response>): Promise<Outcome> {
  const response = await request;
  const reply = await parseRecord(response);
  if (reply === null) return failed(httpError(response.status));
  // The reply's own `error` is cleared before the outcome is added. { ok: true, error: 'old' }
  // therefore ends without an error, and a refusal gets its text from `outcomeOf` alone.
  return { ...reply, error: undefined, ...outcomeOf(response, reply) };
}

/** Returns the profile as it is after the change. */
async function changeProfile(path: string, body: object) {
  // `ok` and `error` are taken off so that the rest can be read as a profile. After a failure that
  // rest may hold nothing, and the result is then a profile of fallback values; callers must look
  // at `ok` before they show it.
  const { ok, error, ...profile } = await orAnswer(wholeReply(post(path, body)), offline);
  return { ...profileIn(profile), ok, error };
}

/**
 * Failures travel in two ways. Members that only go through `read` or `readList` reject, while
 * those wrapped in `orAnswer` or `quietly` answer with `ok` false and an error text.
 */
export const ctoMembers = {
  ctoStateGet: () => read('/state'),
  ctoCardsGet: async () => ({ cards: cardsIn((await readList('/cards')).cards) }),
  ctoFinishedGet: async () => ({ items: finishedIn((await readList('/finished')).items) }),
  ctoProfileGet: async () => profileIn(await read('/profile')),
  ctoToolsGet: async () => ({ tools: toolsIn(await read('/tools')) }),
  ctoFactsGet: async ({ project, asOf }) =>
    boardIn(await read(withQuery('/facts', { project, asOf: whole(asOf) }))),
  ctoDigestGet: async () => {
    // `stale` needs a literal true, and a digest that is no record becomes null.
    const { digest, stale } = await readList('/digest');
    return { digest: digestIn(digest), stale: stale === true };
  },

  ctoHealthGet: async () => healthIn(await readList('/health')),
  ctoLedgerGet: async ({ before, actor, kind, limit = LEDGER_PAGE } = {}) => {
    // Keeps the size between 1 and 500: 0 asks for 1 row and 2000 asks for 500.
    const size = Math.min(LEDGER_MAX, Math.max(1, limit));
    const { rows, nextBefore } = await readList(withQuery('/ledger', { before, actor, kind, limit: size }));
    // The mark for the next page may be a number or a text and keeps its kind, so it can go back
    // as `before` unchanged.
    return { rows: ledgerRowsIn(rows), nextBefore: numOrNull(nextBefore) ?? strOrNull(nextBefore) };
  },
  // Unlike the ledger, `before` and `limit` are passed on as they come, without a default or
  // bounds.
  ctoHeldList: async ({ before, limit } = {}) => {
    const { rows, count } = await readList(withQuery('/suggest/held', { before, limit }));
    return { rows: heldIn(rows), count: numOrNull(count) ?? 0 };
  },
  ctoTonightGet: async () => {
    const { tasks, window } = await readList('/tonight');
    return { tasks: tasksIn(tasks), window: windowIn(window) };
  },
  ctoFactsArchiveGet: async ({ project, before, limit } = {}) => {
    // Fractions are cut off, and values that are no numbers are dropped from the query.
    const path = withQuery('/facts/archive', { project, before: whole(before), limit: whole(limit) });
    // Unlike the other lists this one doesn't reject: the failure is in `ok` and `error`, next to
    // whatever entries could be read.
    const reply = await orAnswer(wholeReply(get(path)), offline);
    return {
      ok: reply.ok,
      error: reply.error,
      project: strOrNull(reply.project) ?? undefined,
      entries: factsIn(reply.entries),
      nextBefore: numOrNull(reply.nextBefore),
      total: numOrNull(reply.total) ?? 0,
    };
  },

  // These three reject when the box can't be reached; their callers report it.
  ctoPause: () => act('/pause'),
  ctoResume: () => act('/resume'),
  ctoCardDismiss: id => act('/cards/dismiss', { id }),

  ctoDigestNow: () => orAnswer(act('/digest'), failed),
  // The empty path is the agent's own address, which has the long time limit. Of the reply only
  // `data` is kept.
  ctoWorkRun: (tool, args = {}) => orAnswer(act('', { tool, args }, ['data']), failed),
  ctoFact: ({ project, kind, statement, refs, valid_until, supersedes }) => {
    // Optional fields are added only when given. JSON drops undefined by itself but would write
    // null, hence the looser test on `valid_until` and `supersedes`.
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
      const response = await post('/tonight', input);
      const reply = await readRecord(response);
      const { ok, task, pinned } = reply;
      // An accepted request may still carry a refusal in its reply, so that text is used as it
      // stands; for an error status it is built from the status and the reply.
      const error = response.ok ? reply.error : replyError(response.status, reply);
      // Stricter than `outcomeOf`: without a literal true in `ok` the request counts as not done.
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

  // `digestId` is sent as null when there is none, because JSON would drop an undefined field.
  ctoDigestOpened: ({ item, expand, digestId }) =>
    quietly(act('/digest/opened', { item, expand: expand === true, digestId: digestId ?? null })),
  ctoVerdict: ({ subject, verdict, never }) =>
    quietly(act('/verdict', { subject, verdict, never }, ['effects'])),
  // A rejected request becomes an ordinary outcome here, so callers need no catch of their own.
  ctoJournalDelete: ({ id }) => quietly(act('/journal/delete', { id })),
} satisfies Partial<WindowApi>;
