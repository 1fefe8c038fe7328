/** An overseeing agent that has watched for some weeks, and the budget that it works in. */
import type { CtoFact } from '../../src/shared/cto-details.ts';
import type { BoxCore } from './core.ts';

/**
 * Fills `core.state.ctoDetails` with an ordinary state first and, where wanted, a strained budget
 * on top. `addCtoDetails` counts its times back or forward from one reading of the box's clock, so
 * they stay in step. `strainBudget` reuses the plans and `payg` figures it finds, so it has to run
 * second; on an empty state there would be no plan to pause.
 */
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/**
 * `more` is spread last, so it beats the defaults: f2 comes out expired with confidence 0.48,
 * while f3 passes nothing and keeps 0.8.
 */
const fact = (id: string, kind: string, statement: string, more: Partial<CtoFact> = {}): CtoFact => ({
  id,
  kind,
  statement,
  confidence: 0.8,
  senderLabel: 'CTO',
  ageMs: 2 * DAY,
  expired: false,
  supersededBy: '',
  refs: [],
  ...more,
});

export function addCtoDetails(core: BoxCore): void {
  const own = core.state.ctoDetails;
  const now = core.now();
  // Only plans, payg and byWork are replaced; level, dailyCapUsd and the rest keep what the state
  // already held. `bgPct` stays under `cap` in both windows, 4 of 5 and 1.4 of 2.
  own.budget.plans = [
    {
      adapter: 'codex',
      planLabel: 'Team',
      fallback: false,
      windows: [
        { key: 'session', kind: 'session', pct: 41, bgPct: 4, cap: 5, resetsAt: now + 2 * HOUR },
        { key: 'weekly', kind: 'weekly', pct: 37, bgPct: 1.4, cap: 2, resetsAt: now + 3 * DAY },
      ],
    },
  ];
  own.budget.payg = { providers: ['kimi'], usdToday: 0.25, usdMonth: 6.1 };
  own.budget.byWork = [
    { workType: 'cto-ambient', calls: 12, tokens: 48_200 },
    { workType: 'knowledge-capture', calls: 1, tokens: 900 },
  ];
  own.quota = { codex: { provider: 'codex', mode: 'windowed', reserve: 0.9, mape14: 0.123 } };
  // The last stat has n 3, below its min of 5, and a null value; the two before it reach their
  // min. Each class value equals (successes + 1) / (outcomes + 2): 29 / 32 gives 0.91 and 18 / 24
  // gives 0.75, both above tau.
  own.health = {
    stats: [
      { id: 'ambientSpendToday', label: 'Ambient spend today', value: '$0.38', n: 12, min: 1 },
      { id: 'digestOpens', label: 'Digest opens · 7d', value: '11', n: 11, min: 1 },
      { id: 'roi', label: 'ROI · self-report', value: null, n: 3, min: 5 },
    ],
    calibration: {
      tau: 0.7,
      classes: [
        { cls: 'record-decision', value: 0.91, successes: 28, outcomes: 30 },
        { cls: 'start-job', value: 0.75, successes: 17, outcomes: 22 },
      ],
    },
  };

  const entries = [
    { kind: 'verdict', actor: 'user', reason: 'accepted “Write the rollback runbook”', sessionID: '' },
    {
      kind: 'job.failed',
      actor: 'job',
      reason: 'the mail library needs a newer runtime',
      sessionID: 'ses_b20e77d1',
    },
    { kind: 'digest', actor: 'cto', reason: 'generated before your usual start', sessionID: '' },
  ];
  // The three entries repeat in turn, 40 times each. Row 0 is one hour old and row 119 is 120
  // hours old, which keeps the newest-first order of the ledger.
  own.ledger = Array.from({ length: 120 }, (_, i) => ({
    ...entries[i % entries.length]!,
    ts: now - (i + 1) * HOUR,
  }));

  // The histogram has 24 counts. Its peaks at indexes 10 and 16 lie near the two components, 10.2
  // and 15.8, and the zeros at 1 to 6 fall inside the sleep window, so these belong together when
  // one changes.
  own.profile = {
    skills: [
      {
        dimension: 'typescript',
        label: 'expert',
        mu: 0.86,
        sigma: 0.06,
        expertise: 0.85,
        source: 'stated',
        statedValue: 0.85,
        topEvidence: [],
      },
      {
        dimension: 'postgres',
        label: 'proficient',
        mu: 0.64,
        sigma: 0.14,
        expertise: 0.5,
        source: 'inferred',
        topEvidence: ['infra#482'],
      },
    ],
    sensitive: [{ label: 'sleep window', text: 'Usually away from 23:30 to 7:30.', class: 'sleep' }],
    journal: [
      {
        id: 'j1',
        text: 'Asks for the rollback before the rollout; lead with it.',
        created: now - 3 * HOUR,
        refs: ['infra#482'],
      },
    ],
    interaction: {
      promptFreqEwma: 4.2,
      sessionLenMedian: 95 * MINUTE,
      questionMix: { why: 3, how: 5, review: 2, what: 1 },
      correctionRate: { corrected: 3, total: 8 },
      verbosityPref: { value: -0.4, source: 'inferred' },
    },
    rhythm: {
      tzOffset: 1,
      tzConfidence: 0.8,
      lowConfidence: false,
      dayCount: 23,
      histogram: [1, 0, 0, 0, 0, 0, 0, 2, 8, 19, 25, 21, 9, 7, 13, 18, 20, 15, 7, 3, 4, 6, 4, 2],
      components: [
        { mu_hour: 10.2, kappa: 4, w: 0.58 },
        { mu_hour: 15.8, kappa: 3, w: 0.42 },
      ],
    },
  };

  // The keys are project names from `workday`. f0 names f1, active on the same board, as its
  // successor. The archive has to run newest first: a0 is batch 25 from an hour ago, a24 is batch
  // 1 from 25 hours ago.
  own.boards.set('infra', {
    active: [
      fact('f1', 'decision', 'Invoices are rounded once, at the total.', {
        confidence: 0.94,
        refs: ['infra#482'],
      }),
      fact('f2', 'preference', 'Migrations run on Fridays.', { confidence: 0.48, expired: true }),
    ],
    superseded: [fact('f0', 'event', 'Billing runs inside the storefront.', { supersededBy: 'f1' })],
    archive: Array.from({ length: 25 }, (_, i) =>
      fact(`a${i}`, 'status', `The backfill has reached batch ${25 - i}.`, {
        archivedAt: now - (i + 1) * HOUR,
      }),
    ),
  });
  own.boards.set('lumerant', {
    active: [fact('f3', 'insight', 'Most 500s come from the orders endpoint.')],
    superseded: [],
    archive: [],
  });

  const checks = {
    name: 'checks',
    effectiveMs: 15 * MINUTE,
    lastAt: now - 4 * MINUTE,
    lastOk: true,
    lastStatus: '',
    lastError: '',
  };
  own.tools = [
    {
      tool: 'github',
      displayName: 'GitHub',
      status: 'active',
      derivedRole: 'both',
      uses: 214,
      weeksActive: 9,
      ewmaPerWeek: 23.5,
      vitality: { ewma: 6.2, last_event: now - 12 * MINUTE },
      accessKey: 'GITHUB_TOKEN',
      probes: { configured: true, consented: true, probes: [checks] },
    },
    {
      tool: 'tracker',
      displayName: 'Tracker',
      status: 'observed',
      derivedRole: 'dead',
      uses: 6,
      weeksActive: 2,
      ewmaPerWeek: 0.333,
      vitality: { ewma: null, last_event: null },
      accessKey: '',
      probes: { configured: false, consented: false, probes: [] },
    },
  ];
}

/** One plan paused, one whose usage can't be read, and the API keys at their cap. */
export function strainBudget(core: BoxCore): void {
  const { budget } = core.state.ctoDetails;
  const paused = { reason: 'level-cap', windowKey: 'weekly', resumesAt: core.now() + 3 * DAY };
  // Copies each plan and adds `paused`, then appends one without windows. A second call would
  // pause that one too and append another.
  budget.plans = [
    ...budget.plans.map(plan => ({ ...plan, paused })),
    { adapter: 'codex', planLabel: 'Work', fallback: true, windows: [] },
  ];
  // The spread keeps providers and usdMonth. The empty state has a dailyCapUsd of 5, so the day's
  // spending stands exactly at the cap.
  budget.payg = { ...budget.payg, usdToday: 5, paused: { reason: 'usd-cap' } };
  budget.waitingBatch = [{ workType: 'knowledge-tidy' }];
}
