/** The overseeing agent, which has nothing to say yet beyond its state. */
import type { BoxCore, Family, PathReply } from '../core.ts';

export function cto({ state, send, now }: BoxCore): Family {
  const tell = (change: Partial<typeof state.cto>): PathReply => {
    Object.assign(state.cto, change);
    send({ kind: 'ctoState', payload: state.cto });
    return { json: { ok: true } };
  };
  return {
    paths: {
      'GET /api/cto/state': () => ({ json: state.cto }),
      'GET /api/cto/digest': () => ({ json: { digest: null, stale: false } }),
      'GET /api/cto/cards': () => ({ json: { cards: [] } }),
      'GET /api/cto/finished': () => ({ json: { items: [] } }),
      'GET /api/cto/suggest/held': () => ({ json: { rows: [], count: 0 } }),
      'GET /api/cto/tonight': () => ({ json: { tasks: [], window: null } }),
      'POST /api/cto/pause': () => tell({ dot: 'paused', pausedAt: now() }),
      'POST /api/cto/resume': () => tell({ dot: 'active', pausedAt: null }),
    },
  };
}
