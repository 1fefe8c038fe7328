/** What the overseeing agent has on its desk, and a busy day of it. */
import type { CtoSubmission, CtoSubmitInput } from '../../src/shared/cto.ts';
import type { BoxCore } from './core.ts';
import { busyWorks, type Work } from './cto-works-fixture.ts';
import type { ChatSession } from './state.ts';

type Row = Record<string, unknown>;

export interface CtoDesk {
  cards: Row[];
  digest: Row | null;
  finished: Row[];
  held: Row[];
  tonight: Row[];
  window: { state: string; pinnedOrder: string[] };
  works: Work[];
  binding: { sessionId: string; generation: number } | null;
  submissions: (CtoSubmission & { input: CtoSubmitInput })[];
}

/**
 * Builds new arrays on every call, so that two desks never share rows.
 */
export const emptyCtoDesk = (): CtoDesk => ({
  cards: [],
  digest: null,
  finished: [],
  held: [],
  tonight: [],
  window: { state: 'scheduled', pinnedOrder: [] },
  works: [],
  binding: null,
  submissions: [],
});

/** Publishes the agent's state, whose counts follow the desk. */
export function tellCto({ state, send }: BoxCore, change: Partial<BoxCore['state']['cto']> = {}): void {
  const { cards, tonight } = state.ctoDesk;
  // The counts come last, so `change` can't override them. They are read from the desk at this
  // moment: change the desk first, then call this.
  Object.assign(state.cto, change, { needsYouCount: cards.length, tonightCount: tonight.length });
  // `send` works without its core because it is an arrow function there. The payload is
  // `state.cto` itself, not a copy.
  send({ kind: 'ctoState', payload: state.cto });
}

/** A blocker goes once what it waits for has come: the answer in a session, or the secret that it names. */
export function unblock(core: BoxCore, given: { sessionId: string } | { key: string }): void {
  const desk = core.state.ctoDesk;
  // Takes the first match only, so one call frees at most one card. The quotes are part of the
  // comparison: "TRACKER_TOKEN" frees the probe card of `busyCto`, while the key "TOKEN" would
  // not. By session only a card's own `sessionID` counts; suggestions mention the session just in
  // `evidence` or a payload and stay.
  const freed = desk.cards.find(({ sessionID, body }) =>
    'key' in given ? String(body).includes(`"${given.key}"`) : sessionID === given.sessionId,
  );
  // Without a match nothing has changed, and no frame is sent.
  if (!freed) return;
  desk.cards = desk.cards.filter(card => card !== freed);
  tellCto(core);
}

const MINUTE = 60_000;

/**
 * Fills the desk in place but sends nothing; clients hear of it through a later `tellCto`. The
 * window, the binding and the submissions stay as they were. The blocked session lends its id and
 * directory to the rows that refer to a session.
 */
export function busyCto({ state }: BoxCore, blocked: ChatSession) {
  // Every time below is an offset from this one reading, so the ages keep their distances to each
  // other.
  const now = Date.now();
  const desk = state.ctoDesk;
  const option = (label: string, type: string, payload: Row) => ({ label, action: { type, payload } });
  // The class doubles as the card's id, so each suggestion needs a class of its own.
  const suggestion = (cls: string, title: string, why: string, ...options: Row[]) => ({
    id: cls,
    variant: 'decision',
    cls,
    score: 0.82,
    title,
    why,
    options,
    evidence: [blocked.id, 'https://example.com/runs/482'],
  });
  // Nine cards: three blockers, a veto and five suggestions. The permission and the probe carry no
  // options, and `unblock` can clear them by session or by key; the health card brings its own way
  // to be dismissed. The blockers have waited 12 minutes, 3 h 10 min and 28 h 20 min, which gives
  // three sizes of age to show.
  desk.cards = [
    {
      id: 'permission',
      variant: 'blocker',
      sourceKind: 'permission',
      sessionID: blocked.id,
      pendingSince: now - 12 * MINUTE,
      title: 'Deploy billing service waits for a permission',
      body: 'The migration on staging touches the invoice table.',
    },
    {
      id: 'probe',
      variant: 'blocker',
      sourceKind: 'probe',
      pendingSince: now - 190 * MINUTE,
      repeatCount: 3,
      title: 'The error tracker refuses its probe',
      body: 'Add "TRACKER_TOKEN" on the secrets surface.',
    },
    {
      id: 'health',
      variant: 'blocker',
      sourceKind: 'health',
      pendingSince: now - 1700 * MINUTE,
      title: 'The summaries fell behind',
      body: 'They have caught up since.',
      options: [option('Got it', 'dismiss-card', {})],
    },
    {
      id: 'veto',
      variant: 'veto',
      dueMs: now + 28 * MINUTE,
      title: 'Three tasks are planned for tonight',
      body: 'They run on branches of their own. Nothing is merged without you.',
    },
    suggestion(
      'flaky-test',
      'Quarantine the flaky checkout test',
      'It failed 6 of the last 20 runs without a change nearby.',
      option('Start a job', 'start-job', {
        prompt: 'Quarantine the checkout test',
        sessionID: blocked.id,
        directory: blocked.directory,
      }),
    ),
    suggestion(
      'decision',
      'Record that invoices round once, at the total',
      'You decided this in two conversations.',
      option('Record the decision', 'record-decision', { statement: 'Invoices round once, at the total.' }),
    ),
    suggestion(
      'cleanup',
      'Drop the old invoice endpoint',
      'Nothing has called it for a month.',
      option('Queue for tonight', 'queue-tonight', { name: 'Drop the old invoice endpoint' }),
    ),
    suggestion(
      'setting',
      'Let sessions name themselves',
      'Four sessions are still called "new session".',
      option('Turn it on', 'config-change', {
        patch: { autoRenameSessions: true },
        diff: 'Better names, nothing else.',
      }),
    ),
    suggestion(
      'upgrade',
      'Upgrade the mail library in two steps',
      'The one-step upgrade failed.',
      option('Run the plan', 'plan', { planId: 'mail' }),
    ),
  ];
  // `heldSuggestions` is written by hand and agrees with the three rows of `desk.held` below;
  // change both together.
  desk.digest = {
    generated: now - 40 * MINUTE,
    heldSuggestions: 3,
    items: [
      {
        tier: 'high',
        text: 'Billing is merged and on its way to staging.',
        sub: 'The old endpoint stays until the backfill is through.',
        refs: [blocked.id],
        deep: 'Merged as 9f2c41d after 6 checks.',
      },
      { tier: 'low', text: 'The database keys were rotated.', refs: ['commit:4be81a0'] },
    ],
  };
  desk.finished = [
    { kind: 'turn', ts: now - 18 * MINUTE, sessionID: blocked.id, oneLiner: 'Moved the invoice routes' },
    {
      kind: 'job',
      ts: now - 130 * MINUTE,
      name: 'Upgrade the mail library',
      status: 'failed',
      branch: 'cto/mail-upgrade',
      detail: '3 tests failed.',
    },
  ];
  // Ids come from the place in the list, here "held-0" to "held-2", so reordering the texts gives
  // them other ids.
  desk.held = ['Split the orders module', 'Pin the base image', 'Archive the old landing page'].map(
    (text, at) => ({
      id: `held-${at}`,
      text,
      class: 'cleanup',
      score: 0.4,
      reason: 'below the bar',
      ts: now - 90 * MINUTE,
    }),
  );
  // The name serves as the prompt too. These three rows are what `tonightCount` counts.
  desk.tonight = [
    'Find out why the checkout test is flaky',
    'Remove the unused export flags',
    'Update the billing guide',
  ].map((name, at) => ({ id: `task-${at}`, name, prompt: name, cls: 'cleanup' }));
  desk.works = busyWorks();
  // Must follow the cards and tonight's tasks, whose lengths it reads: 9 and 3. This puts a new
  // object in place of the old one, so a reference taken earlier no longer follows the state,
  // whereas `tellCto` updates the object it finds.
  state.cto = {
    dot: 'active',
    tier: 'high',
    needsYouCount: desk.cards.length,
    tonightCount: desk.tonight.length,
  };
}
