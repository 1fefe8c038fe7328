/*
 * Fills a box's settings in place with sample data that covers differing cases: valid and broken
 * forge rules, projects with and without values of their own, and changes that are undone,
 * dependent or final. It copies the projects already in the state into the saved layout, so it has
 * to run after whatever adds them. Times are counted back from the moment of the call.
 */
import type { Agents } from './agents/agents.ts';
import { HOME } from './state.ts';

const MINUTE = 60_000;

/** What a box in daily use has in its settings: forge rules, a saved layout of its windows, and what it has learned. */
export function settledIn({ core: { state } }: Agents) {
  // Minutes back from now as epoch milliseconds: `ago(190)` lies 3 hours and 10 minutes in the
  // past.
  const ago = (minutes: number) => Date.now() - minutes * MINUTE;
  const { settings } = state;
  // A deep copy, so that projects changed later differ from the saved layout instead of changing
  // it too.
  settings.layout = { capturedAt: ago(4), projects: structuredClone(state.projects) };
  settings.forgeRules = [
    { repoKey: 'acme/infra', valid: true, ruleCount: 3 },
    { repoKey: 'acme/lumerant', valid: false, error: 'rules[0].on: unknown event "pull_request.labelled"' },
  ];

  state.files.set(`${HOME}/.brelo/knowledge/preferences.md`, '# Preferences\n\n- Short commit messages.\n');
  // The first project leaves out `repoRules` and `sharing` and so follows the defaults; the second
  // sets both.
  settings.knowledge.projects = [
    { slug: 'infra', displayName: 'infra', canonicalId: 'github.com/acme/infra', outwardAllowed: true },
    {
      slug: 'marketing',
      displayName: 'marketing',
      canonicalId: `${HOME}/projects/marketing`,
      repoRules: 'direct',
      sharing: 'private',
      outwardAllowed: false,
      outwardReason: 'This project has no remote.',
    },
  ];
  // Listed from 12 to 20,000 minutes ago, because the list must run from newest to oldest. The
  // `kind` values deliberately vary in their separators, and the last entry gives its time as an
  // ISO string where the others use numbers.
  settings.knowledge.changes = [
    {
      id: 'k5',
      needs: 'k3',
      summary: 'Migrations run on staging before they are merged',
      reason: 'You asked for it in three sessions.',
      kind: 'rule-added',
      area: 'repo-block',
      slug: 'infra',
      at: ago(12),
      undoable: true,
    },
    {
      id: 'k4',
      summary: 'Prefers short commit messages in the imperative',
      kind: 'note_updated',
      area: 'user',
      at: ago(190),
      undoable: true,
      undoneAt: ago(60),
    },
    {
      id: 'k3',
      summary: 'How to restore a database snapshot',
      kind: 'skill.added',
      area: 'commons',
      at: ago(3000),
      undoable: true,
    },
    {
      id: 'k2',
      summary: 'Prices come from the billing service',
      kind: 'note-added',
      area: 'project',
      slug: 'marketing',
      at: ago(8000),
      undoable: true,
    },
    {
      id: 'k1',
      summary: 'Merged two notes on deploying',
      kind: 'tidy',
      at: new Date(ago(20_000)).toISOString(),
      undoable: false,
    },
  ];
}
