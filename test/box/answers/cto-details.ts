/** The background budget, and the overseeing agent's health, ledger, profile, blackboard and tools. */
import type { BoxCore, Family, PathReply } from '../core.ts';

const ARCHIVE_PAGE = 20;

const refused = (error: string): PathReply => ({ status: 400, json: { ok: false, error } });

/** Of rows that stand newest first, those before the query's cursor. */
function pageOf<Row>(all: Row[], timeOf: (row: Row) => number, query: URLSearchParams, size: number) {
  // Without a cursor the limit is infinity, so the first page starts at the newest row.
  const older = all.filter(row => timeOf(row) < Number(query.get('before') ?? Number.POSITIVE_INFINITY));
  const rows = older.slice(0, Number(query.get('limit') ?? size));
  // The cursor for the next page is the time of the last row given, or null when nothing older
  // remains. An archive of 45 rows with different times comes in pages of 20, 20 and 5, the last
  // with null.
  return { rows, nextBefore: rows.length < older.length ? timeOf(rows.at(-1)!) : null };
}

export function ctoDetails(core: BoxCore): Family {
  const { state } = core;
  const own = state.ctoDetails;
  const boardOf = (project: unknown) => own.boards.get(String(project));
  // Looks among a board's active facts only, so a superseded or archived fact can't be pinned or
  // corrected.
  const factOf = ({ project, factId }: Record<string, unknown>) =>
    boardOf(project)?.active.find(({ id }) => id === factId);
  const profileReply = (): PathReply => ({ json: { ...own.profile, ok: true } });

  return {
    calls: {
      'background:status': () => {
        // Settings from the config win over the budget's own values of the same name.
        const status = { ...own.budget, ...state.config.backgroundWork };
        // At level off each plan is shown as paused for that reason, in place of any pause of its
        // own. These are copies, so the stored plans show their own state again when the level
        // changes.
        const plans = status.plans.map(plan =>
          status.level === 'off' ? { ...plan, paused: { reason: 'off' } } : plan,
        );
        // The cap shown never exceeds the limit: a setting of 50 with a limit of 20 gives 20.
        return { ...status, plans, dailyCapUsd: Math.min(status.dailyCapUsd, own.capLimitUsd) };
      },
      'quota:read': () => ({ quota: own.quota }),
    },
    paths: {
      'GET /api/cto/health': () => ({ json: own.health }),
      'GET /api/cto/tools': () => ({ json: { tools: own.tools } }),
      'GET /api/cto/ledger': ({ query }) => {
        // A filter missing from the query lets every row through; with both given, a row has to
        // match both. Paging comes afterwards, so a page is filled with matching rows only.
        const wanted = own.ledger.filter(row =>
          (['actor', 'kind'] as const).every(name => !query.has(name) || query.get(name) === row[name]),
        );
        return { json: pageOf(wanted, row => row.ts, query, 100) };
      },

      'GET /api/cto/profile': () => ({ json: own.profile }),
      'POST /api/cto/profile/edit': ({ json }) => {
        const skill = own.profile.skills.find(({ dimension }) => dimension === json.dimension);
        if (!skill) return refused('no such skill');
        // Changes the stored skill in place, so the profile in the reply already has the new
        // value.
        Object.assign(skill, { source: 'stated', statedValue: json.value, expertise: json.value });
        return profileReply();
      },
      'POST /api/cto/profile/suppress': ({ json }) => {
        own.profile.sensitive = own.profile.sensitive.filter(each => each.class !== json.inference);
        return profileReply();
      },
      'POST /api/cto/journal/delete': ({ json }) => {
        own.profile.journal = own.profile.journal.filter(({ id }) => id !== json.id);
        return { json: { ok: true } };
      },

      'GET /api/cto/facts': ({ query }) => {
        const projects = [...own.boards.keys()];
        // Without a project in the query the first board is shown. If there are no boards the
        // project is null and both lists are empty.
        const project = query.get('project') ?? projects[0] ?? null;
        const { active = [], superseded = [] } = boardOf(project) ?? {};
        return { json: { project, projects, active, superseded } };
      },
      'GET /api/cto/facts/archive': ({ query }) => {
        const archive = boardOf(query.get('project'))?.archive ?? [];
        const { rows, nextBefore } = pageOf(archive, fact => fact.archivedAt ?? 0, query, ARCHIVE_PAGE);
        // The total is for the whole archive, not for this page or for what is older than the
        // cursor.
        return { json: { ok: true, entries: rows, nextBefore, total: archive.length } };
      },
      'POST /api/cto/facts/pin': ({ json }) =>
        factOf(json) ? { json: { ok: true, touched: 1 } } : refused('no such fact'),
      'POST /api/cto/facts/correct': ({ json }) => {
        const [board, fact] = [boardOf(json.project), factOf(json)];
        if (!board || !fact) return refused('no such fact');
        const id = core.id('fact');
        // Fields not named here, whatever they are, carry over from the old fact. The new id has
        // to come after the spread, or the correction would keep the old one.
        const corrected = {
          ...fact,
          id,
          statement: String(json.statement),
          senderLabel: 'you',
          confidence: 1,
          ageMs: 0,
          expired: false,
        };
        // The correction takes the old fact's place in the list, and the old one goes to the front
        // of the superseded facts with a pointer to its successor.
        board.active = board.active.map(each => (each === fact ? corrected : each));
        board.superseded.unshift({ ...fact, supersededBy: id });
        return { json: { ok: true, supersededBy: id } };
      },
    },
  };
}
