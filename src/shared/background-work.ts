/** The one budget for the work that the box does on its own. The box measures and decides; the page only tells. */

export type BudgetLevel = 'off' | 'light' | 'normal';

export interface BudgetSettings {
  level: BudgetLevel;
  /** Absent on boxes without the setting. */
  runWhenBusy?: boolean;
  /** 0 means no background work on API keys. */
  dailyCapUsd: number;
}

export interface BudgetPause {
  reason: string;
  windowKey?: string;
  /** The figure behind the reason, in percent. Wins over the window's own. */
  value?: number;
  resumesAt?: number;
}

export interface BudgetWindow {
  key: string;
  kind: string;
  label?: string;
  spanMs?: number;
  /** Used by everything. */
  pct: number;
  projectedPct?: number;
  /** The share that background work may take. */
  cap?: number;
  bgPct: number;
  windowStart?: number;
  resetsAt?: number;
}

export interface Pauses {
  paused?: BudgetPause | null;
  /** Only the larger jobs wait. */
  batchPaused?: BudgetPause | null;
}

export interface BudgetPlan extends Pauses {
  adapter: string;
  planLabel?: string;
  /** Its usage can't be read, so the daily cap limits it. */
  fallback: boolean;
  windows: BudgetWindow[];
}

export interface BudgetStatus extends BudgetSettings {
  plans: BudgetPlan[];
  payg: Pauses & { providers: string[]; usdToday: number; usdMonth: number };
  waitingBatch: { workType: string }[];
  byWork: { workType: string; calls: number; tokens: number }[];
}

export interface QuotaPayload {
  quota?: Record<string, { provider?: string; mode?: string; reserve?: number; mape14?: number } | null>;
}
