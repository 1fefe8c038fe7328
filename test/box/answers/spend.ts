/** What was spent and saved, summed up from the box's record of each hour's work. */
import type { ConsumptionSeries, LedgerView, OptimizerView, Spend } from '../../../src/shared/models.ts';
import type { BoxCore, Family } from '../core.ts';

const HOUR = 3_600_000;
/**
 * A day here is a fixed step of 24 hours, counted back from now, and not a calendar day.
 */
const DAY = 24 * HOUR;

/**
 * The keys also type the dollars of a record, and their order is the order of the ledger's
 * segments.
 */
const KINDS = { input: 'Input', output: 'Output', cacheWrite: 'Cache writes', cacheRead: 'Cache reads' };

/**
 * One record of work. Lists of these are kept newest first: the optimizer's activity takes the
 * first three as the latest, while the sums and buckets below work in any order.
 */
export interface Work {
  at: number;
  model: string;
  agent: string;
  turns: number;
  dollars: Record<keyof typeof KINDS, number>;
  tokensSent: number;
  tokensTrimmed: number;
}

const sum = (work: Work[], of: (each: Work) => number) => work.reduce((total, each) => total + of(each), 0);
/**
 * The reduce has no start value, so it relies on dollars having at least one entry. The type
 * requires all four kinds.
 */
const costOf = ({ dollars }: Work) => Object.values(dollars).reduce((a, b) => a + b);
const millions = (tokens: number) => `${(tokens / 1e6).toFixed(1)}M`;

/**
 * Groups the records by one field and puts the costliest group first. Names come from the records
 * themselves, so no group is empty, but the turns of a group must not add up to 0 or costPerTurn
 * is not finite. Three hours from hoursOfWork give build 8 turns for $2 and explore 4 turns for
 * $1, both at $0.25 a turn.
 */
function spendBy(work: Work[], field: 'model' | 'agent'): (Spend & { name: string })[] {
  return [...new Set(work.map(each => each[field]))]
    .map(name => {
      const own = work.filter(each => each[field] === name);
      const [turns, cost] = [sum(own, each => each.turns), sum(own, costOf)];
      return { name, turns, cost, costPerTurn: cost / turns };
    })
    .sort((a, b) => b.cost - a.cost);
}

/**
 * Without work there are no segments at all, because a share of a total of 0 would be NaN.
 */
const ledger = (work: Work[]): LedgerView => ({
  segments: Object.entries(work.length > 0 ? KINDS : {}).map(([kind, label]) => {
    // Shares are rounded one by one, so they need not add up to exactly 100. The dollars in
    // hoursOfWork give 6, 27, 22 and 45.
    const pct = Math.round(
      (100 * sum(work, ({ dollars }) => dollars[kind as keyof typeof KINDS])) / sum(work, costOf),
    );
    return { kind, label: String(label), pct, inline: pct > 4 };
  }),
  caption: 'The last 30 days, by what the tokens were for.',
  topModels: spendBy(work, 'model').map(row => ({
    ...row,
    key: row.name,
    tokensPerSec: row.name.includes('opus') ? 52 : null,
  })),
  emptyModels: 'No turns yet.',
  agents: spendBy(work, 'agent').map(row => ({ ...row, label: row.name, isChild: row.name !== 'build' })),
  emptyAgents: 'No agent has worked yet.',
});

/**
 * Cuts the time up to now into count steps, oldest first, and sums the work in them. Without work,
 * first is Infinity, so no bucket passes the filter and the view reports no activity.
 */
function consumption(work: Work[], now: number, step: number, count: number): ConsumptionSeries {
  const first = Math.min(...work.map(({ at }) => at));
  // A bucket is named by its end and covers the time after t - step up to and including t, so a
  // record on a border counts once. Buckets that end before the first record are dropped; later
  // gaps stay as zeros.
  const buckets = Array.from({ length: count }, (_, i) => now - (count - 1 - i) * step)
    .filter(t => t >= first)
    .map(t => ({ t, own: work.filter(({ at }) => at <= t && at > t - step) }));
  const within = buckets.flatMap(({ own }) => own);
  // Totals cover the buckets only, not older work. The saving is measured against what would have
  // been sent: 1.5M sent and 0.45M trimmed make 0.45 / 1.95, shown as -23%.
  const [sent, saved] = [sum(within, each => each.tokensSent), sum(within, each => each.tokensTrimmed)];
  return {
    supported: true,
    bucket: step === HOUR ? 'hour' : 'day',
    series: buckets.map(({ t, own }) => ({ t, tokensSent: sum(own, each => each.tokensSent) })),
    view: {
      rawValues: buckets.map(({ own }) => sum(own, each => each.tokensSent + each.tokensTrimmed)),
      hasCounterfactual: saved > 0,
      noActivity: sent === 0,
      emptyText: 'Nothing was sent in this window.',
      savingLabel:
        saved > 0 ? { text: `-${Math.round((100 * saved) / (sent + saved))}%`, tone: 'ok' } : undefined,
      legend: { sent: 'Sent', raw: 'Without optimization' },
      trimming: {
        name: 'Trimming',
        text: 'Drops old tool output that the conversation no longer needs.',
        chip: `${millions(saved)} trimmed`,
      },
      stats: [
        { id: 'sent', label: 'Sent', value: millions(sent), detail: 'in this window' },
        {
          id: 'saved',
          label: 'Saved',
          value: millions(saved),
          detail: `of ${millions(sent + saved)}`,
          tone: 'ok',
        },
      ],
    },
  };
}

/**
 * The answers are computed from the state at the time of a call, so changed work or settings show
 * in the next one. The number in a range is its count of buckets: "24h" gives 24 hours, and a
 * range like "7d" would give 7 days.
 */
export function spend({ state, now }: BoxCore): Family {
  const optimizer = (on: boolean): OptimizerView => ({
    switch: {
      on,
      label: on ? 'On' : 'Off',
      body: 'Long conversations are trimmed and paced so that your plan lasts.',
    },
    subrows: [
      {
        id: 'pacing',
        name: 'Pacing',
        text: 'Moves routine turns to a lighter model when a window runs short.',
        chip: on ? 'watching' : 'off',
      },
    ],
    windowsCaption: 'The mark shows where each window is expected to end.',
    windows: state.usage.flatMap(({ provider, windows }) =>
      windows.map(({ kind, pct, resetsAt }) => {
        // The forecast is not capped, so 80 becomes 104. The tone is chosen after rounding: 69
        // gives 89.7, thus 90 and still ok, while 70 gives 91 and warns.
        const forecastPct = Math.round(pct * 1.3);
        const tone = forecastPct > 90 ? 'warn' : 'ok';
        return {
          key: `${provider} ${kind}`,
          title: `${provider} · ${kind}`,
          resetsAt,
          pct,
          band: tone,
          forecastPct,
          forecastWarn: tone === 'warn',
          pctLabel: `${pct}% used`,
          forecastLabel: `${forecastPct}% by the reset`,
          pressure: { tone, text: tone === 'ok' ? 'on track' : 'pacing' },
        };
      }),
    ),
    stats: [
      {
        id: 'turns',
        label: 'Turns',
        value: String(sum(state.work, each => each.turns)),
        detail: 'over 30 days',
      },
    ],
    meteredCaption: 'Billed by the token, outside any plan.',
    metered: state.access.endpoints.map(({ id }) => ({
      name: id,
      role: 'Takes over when a window is full',
      price: 'by its price list',
    })),
    activityCaption: 'Everything the optimizer changed, newest first.',
    activity: state.work.slice(0, 3).map(({ at, agent, tokensTrimmed }, i) => ({
      id: String(i),
      ts: at,
      headline: `Trimmed ${tokensTrimmed / 1000}k tokens of old tool output`,
      detail: agent,
      rolledBack: i === 2,
    })),
    activityEmpty: 'It has changed nothing yet.',
  });
  return {
    calls: {
      'ledger:summary': () => ({ supported: true, view: ledger(state.work) }),
      'optimizer:summary': () => ({
        supported: true,
        bySession: [...state.sessions.keys()].map(sessionID => ({ sessionID, savedPct: 0.23 })),
        view: optimizer(state.config.optimizerEnabled === true),
      }),
      'optimizer:series': ({ range }) =>
        consumption(state.work, now(), range === '24h' ? HOUR : DAY, Number.parseInt(range, 10)),
    },
  };
}

/** So many hours of steady work, newest first: every third is a subagent's on a lighter model. */
export const hoursOfWork = (hours: number, now: number): Work[] =>
  Array.from({ length: hours }, (_, i) => ({
    at: now - i * HOUR - 1000,
    ...(i % 3 === 2
      ? { model: 'anthropic/claude-sonnet-4-6', agent: 'explore' }
      : { model: 'anthropic/claude-opus-4-7', agent: 'build' }),
    turns: 4,
    dollars: { input: 0.06, output: 0.27, cacheWrite: 0.22, cacheRead: 0.45 },
    tokensSent: 100_000 * (1 + (i % 5)),
    tokensTrimmed: 90_000,
  }));
