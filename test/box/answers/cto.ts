/** The overseeing agent's state and overview. */
import { recordOf } from '../../../src/shared/records.ts';
import type { BoxCore, Family, PathReply } from '../core.ts';
import { tellCto } from '../cto-desk.ts';

const DIGEST_TAKES_MS = 300;

export function cto(core: BoxCore): Family {
  const { state, now } = core;
  const desk = state.ctoDesk;
  // Handlers that changed only the desk end here too, with an empty change, so that tellCto is
  // called after them as well.
  const tell = (change: Partial<typeof state.cto> = {}): PathReply => {
    tellCto(core, change);
    return { json: { ok: true } };
  };
  const refuse = (error: string): PathReply => ({ status: 400, json: { ok: false, error } });
  // Checks before removing, so dismissing the same row twice gets a 400 the second time and tells
  // nobody.
  const drop = (list: 'cards' | 'held' | 'tonight', id: unknown): PathReply => {
    if (!desk[list].some(row => row.id === id)) return refuse('it is no longer there');
    desk[list] = desk[list].filter(row => row.id !== id);
    return tell();
  };

  // Each action that is carried out ends in one tell; an unknown one, or a reorder without a list
  // of ids, is refused before anything changes.
  function changeTonight({ action, id, ids, task }: Record<string, unknown>): PathReply {
    if (action === 'remove') return drop('tonight', id);
    // The new id comes after the spread, so it replaces any id the task brought along.
    if (action === 'add') desk.tonight.push({ ...recordOf(task), id: core.id('task') });
    else if (action === 'reorder' && Array.isArray(ids)) {
      // Tasks are sorted by their place in the given ids. One that isn't named gets -1 and goes to
      // the front: a, b, c with the ids c, a become b, c, a.
      desk.tonight.sort((a, b) => ids.indexOf(a.id) - ids.indexOf(b.id));
      desk.window.pinnedOrder = ids;
    } else if (action === 'cancel' || action === 'run-now') {
      // Cancelling and running now both settle the matter, so the veto cards go either way.
      // Cancelling then empties the list, while running now keeps the tasks and opens the window.
      desk.cards = desk.cards.filter(({ variant }) => variant !== 'veto');
      if (action === 'cancel') desk.tonight = [];
      else desk.window.state = 'open';
    } else return refuse('unknown action');
    return tell();
  }

  return {
    paths: {
      'GET /api/cto/state': () => ({ json: state.cto }),
      'GET /api/cto/digest': () => ({ json: { digest: desk.digest, stale: false } }),
      'GET /api/cto/cards': () => ({ json: { cards: desk.cards } }),
      'GET /api/cto/finished': () => ({ json: { items: desk.finished } }),
      'GET /api/cto/suggest/held': () => ({ json: { rows: desk.held, count: desk.held.length } }),
      'GET /api/cto/tonight': () => ({ json: { tasks: desk.tonight, window: desk.window } }),
      'POST /api/cto/pause': () => tell({ dot: 'paused', pausedAt: now() }),
      'POST /api/cto/resume': () => tell({ dot: 'active', pausedAt: null }),
      'POST /api/cto/cards/dismiss': ({ json }) => drop('cards', json.id),
      'POST /api/cto/verdict': ({ json }) => drop('cards', recordOf(json.subject).id),
      'POST /api/cto/suggest/held': ({ json }) => drop('held', json.id),
      'POST /api/cto/tonight': ({ json }) => changeTonight(json),
      'POST /api/cto/facts': ({ json }) => (json.statement ? tell() : refuse('a fact needs a statement')),
      'POST /api/cto/digest/opened': () => ({ json: { ok: true } }),
      'POST /api/cto/digest': () => {
        // The request is answered at once with generation in flight, and this timer ends it 300 ms
        // later. Being unreferenced, it doesn't keep the process alive.
        setTimeout(() => {
          // What was read or had finished is behind the user now.
          desk.finished = [];
          // The held suggestions are counted when the digest is done, so one dropped in the
          // meantime isn't included.
          desk.digest = { generated: now(), items: [], heldSuggestions: desk.held.length };
          tell({ generationInFlight: false });
        }, DIGEST_TAKES_MS).unref();
        return tell({ generationInFlight: true });
      },
      'POST /api/cto': ({ json: { tool, args } }) => {
        // Any tool other than work_list is taken as an inspection of the work named in the
        // arguments. Without such a work, or without an inspection on it, the answer is a 400.
        const inspected = desk.works.find(({ id }) => id === recordOf(args).work);
        const data = tool === 'work_list' ? { works: desk.works } : inspected?.inspection;
        return data ? { json: { ok: true, data } } : refuse('no such work');
      },
    },
  };
}
