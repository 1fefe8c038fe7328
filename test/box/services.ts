/** The box's smaller services: routines, schedules, secrets, webhooks, pull requests, voice notes, the CTO. */
import type { VoiceNote } from '../../src/shared/box-services.ts';
import type { BoxCore, Family, PathReply, Paths } from './core.ts';
import { HOME } from './state.ts';

/**
 * The peaks stay the string that the upload's header carried, and the audio is kept beside the
 * note's data.
 */
type StoredNote = Omit<VoiceNote, 'peaks'> & { peaks: string; audio: Uint8Array };

/**
 * Uploading, transcribing and retrying all answer with this sentence, whatever the audio holds.
 */
const TRANSCRIPT = 'Please have a look at the totals for March.';

/** Takes the entry out of a list and says whether it was there. */
function remove<T extends { id?: unknown }>(list: T[], id: string): { deleted: boolean } {
  // Only the first match goes, and it is spliced out in place, so the list in the state itself
  // changes. An unknown id leaves the list alone and gives `deleted: false`.
  const at = list.findIndex(each => each.id === id);
  if (at >= 0) list.splice(at, 1);
  return { deleted: at >= 0 };
}

/**
 * Builds the handlers for calls and for HTTP paths around one shared state. Listing schedules
 * without a session id returns all of them. `forge:probe` reports only worktrees whose path is
 * their own repository, so a second worktree of the same repository is left out; a path ending in
 * `/projects/infra` gets the name `infra`.
 */
export function services(core: BoxCore): Family {
  // The handlers read the fields of this object when they are called, so a list that a fixture
  // assigns later is still found.
  const { state } = core;
  // Voice notes live in this closure and not in the state: a new call of `services` begins without
  // any, and fixtures cannot fill them from outside.
  const notes = new Map<string, StoredNote>();

  return {
    calls: {
      'routines:summary': () => state.routines,
      'schedule:list': sessionId =>
        state.schedules.filter(({ sessionID }) => !sessionId || sessionID === sessionId),
      'schedule:delete': id => remove(state.schedules, id),
      'secrets:list': (sessionId, all) =>
        state.secrets.filter(({ sessionID, scope }) => all || scope !== 'session' || sessionID === sessionId),
      'secrets:set': ({ value: _, ...about }) => {
        const meta = { id: core.id('sec'), updatedAt: core.now(), ...about };
        state.secrets.push(meta);
        return { ok: true, meta };
      },
      'secrets:delete': id => remove(state.secrets, id),
      'webhook:list': () => state.webhooks,
      'webhook:delete': id => remove(state.webhooks, id),
      'artifacts:list': ({ sessionId }) => {
        // A session without artifacts gets an empty list and four zeros instead of an error.
        const items = state.artifacts.get(sessionId) ?? [];
        // Two links and one image give link 2, image 1, file 0 and plan 0. An item of any other
        // kind stays in `items` but appears in no count.
        const count = (kind: string) => items.filter(item => item.kind === kind).length;
        return {
          sessionId,
          items,
          counts: { link: count('link'), image: count('image'), file: count('file'), plan: count('plan') },
        };
      },
      'handoff:list': ({ sessionId }) => ({
        records: state.handoffs.filter(({ fromSessionId }) => fromSessionId === sessionId),
        links: null,
        continuation: null,
        mode: 'suggest',
        modeIsDefault: true,
      }),
      'progress:get': sessionId => core.session(sessionId).progress,
      'serve-page:list': () => [],
      'outbox:list': () => [],
      'forge:probe': () => ({
        repos: state.worktrees
          .filter(({ path, repository }) => path === repository)
          .map(({ path, branch }) => ({
            path,
            name: path.replace(/^.*\//, ''),
            branch,
            originUrl: `git@github.com:acme${path.slice(path.lastIndexOf('/'))}.git`,
            lastCommitAt: core.now() - 3_600_000,
          })),
        cli: { authenticated: true, login: 'dev' },
        homeDir: HOME,
        proposedRoot: `${HOME}/projects`,
      }),
      'forge:status': () => ({ connected: state.pullRequests.size > 0, login: 'dev' }),
      'forge:pull-request': ({ cwd }) =>
        state.pullRequests.get(cwd) ?? {
          pr: null,
          checks: [],
          branch: null,
          base: null,
          aheadCount: 0,
          view: { panel: 'none' },
        },
      'voice:transcribe': () => ({ text: TRANSCRIPT }),
      'voice:list-notes': ({ sessionId }) =>
        [...notes.values()]
          .filter(note => note.sessionId === sessionId)
          .map(({ audio: _, ...note }) => ({ ...note })),
    },
    paths: {
      'POST /api/voice': ({ query, headers, bytes }) => {
        // What describes the recording comes from the query and the headers, while the body is the
        // audio alone. Missing values get defaults: an empty session id, `audio/webm`, a duration
        // of 0 and empty peaks.
        const note: StoredNote = {
          id: core.id('voi'),
          sessionId: query.get('session') ?? '',
          transcript: TRANSCRIPT,
          mime: String(headers['x-mime'] ?? 'audio/webm'),
          durationMs: Number(headers['x-duration-ms'] ?? 0),
          peaks: String(headers['x-peaks'] ?? ''),
          createdAt: core.now(),
          expiresAt: null,
          audioAvailable: true,
          audio: bytes,
        };
        // The audio is stored with the note because `GET /api/voice/:id` serves it from here. The
        // reply names only a few fields, and `voice:list-notes` strips the audio before it
        // answers.
        notes.set(note.id, note);
        return { json: { id: note.id, transcript: note.transcript, expiresAt: null } };
      },
      'POST /api/voice/:id/retry': ({ id }) =>
        notes.has(id)
          ? { json: { id, transcript: TRANSCRIPT } }
          : { status: 404, json: { error: 'no such note' } },
      'GET /api/voice/:id': ({ id }) => {
        // Unknown ids get the same 404 as a retry. For a known one the type given at upload
        // becomes the content type of the download.
        const note = notes.get(id);
        if (!note) return { status: 404, json: { error: 'no such note' } };
        return { bytes: note.audio, headers: { 'content-type': note.mime } };
      },
      ...overseer(core),
    },
  };
}

/** The overseeing agent has nothing to say yet beyond its state. */
function overseer({ state, send, now }: BoxCore): Paths {
  // Merges the change into the existing state, so fields it does not mention, such as
  // `needsYouCount`, survive. The merge comes before the event, so that clients receive the new
  // state. Pausing sets the dot and the time together, and resuming must clear the time with an
  // explicit null, since a key left out would keep its old value.
  const tell = (change: Partial<typeof state.cto>): PathReply => {
    Object.assign(state.cto, change);
    send({ kind: 'ctoState', payload: state.cto });
    return { json: { ok: true } };
  };
  // Apart from the state and the two switches, these are fixed, empty answers in the shape of each
  // path's reply.
  return {
    'GET /api/cto/state': () => ({ json: state.cto }),
    'GET /api/cto/digest': () => ({ json: { digest: null, stale: false } }),
    'GET /api/cto/cards': () => ({ json: { cards: [] } }),
    'GET /api/cto/finished': () => ({ json: { items: [] } }),
    'GET /api/cto/health': () => ({ json: { stats: [], calibration: null } }),
    'GET /api/cto/ledger': () => ({ json: { rows: [], nextBefore: null } }),
    'GET /api/cto/suggest/held': () => ({ json: { rows: [], count: 0 } }),
    'GET /api/cto/tonight': () => ({ json: { tasks: [], window: null } }),
    'POST /api/cto/pause': () => tell({ dot: 'paused', pausedAt: now() }),
    'POST /api/cto/resume': () => tell({ dot: 'active', pausedAt: null }),
  };
}
