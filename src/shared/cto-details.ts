/** The overseeing agent's settings, and what it shows of its inner life. */

export interface CtoSettings {
  ctoEnabled?: boolean;
  ctoTier?: 'low' | 'medium' | 'high';
  ctoAutonomyThreshold?: number;
  ctoDigestPush?: boolean;
  ctoOvernight?: boolean;
  ctoStyle?: 'executive' | 'balanced' | 'handson';
  ctoHouseRules?: string;
  /** Only in the box's replies: a new style or new rules wait for a restart of its agents. */
  ctoDoctrineRestartPending?: boolean;
}

export interface HealthStat {
  id: string;
  label: string;
  value: string | null;
  /** Observations so far, and how many the value needs to count. */
  n: number;
  min: number;
  collectingText?: string;
}

export interface CalibrationTable {
  classes: { cls: string; value: number; successes: number; outcomes: number }[];
  /** The autonomy bar in force. */
  tau: number | null;
}

export interface CtoHealth {
  stats: HealthStat[];
  calibration: CalibrationTable | null;
}

/** Names the next older page. Only the box reads it. */
export type LedgerCursor = number | string;

export interface LedgerRow {
  ts: number;
  kind: string;
  reason: string;
  actor: string;
  sessionID: string;
}

export interface Skill {
  dimension: string;
  label: string;
  mu: number;
  sigma: number;
  expertise: number;
  source: string;
  statedValue?: number | string;
  topEvidence: string[];
}

export interface Rhythm {
  /** Hours from UTC. */
  tzOffset: number | null;
  tzConfidence: number;
  lowConfidence: boolean;
  dayCount: number;
  /** Activity by hour of the day. */
  histogram: number[];
  components: { mu_hour: number; kappa: number | null; w: number | null }[];
}

export interface Interaction {
  promptFreqEwma: number | null;
  sessionLenMedian: number | null;
  questionMix: Record<string, unknown>;
  correctionRate: { corrected: number; total: number };
  /** Below 0 is terse. */
  verbosityPref: { value: number; source: string };
}

export interface ProfileRender {
  skills: Skill[];
  rhythm: Rhythm;
  interaction: Interaction;
  sensitive: { label: string; text: string; class: string }[];
  journal: { id: string; text: string; created: number; refs: string[] }[];
}

export interface CtoFact {
  id: string;
  kind: string;
  statement: string;
  confidence: number;
  senderLabel: string;
  ageMs: number;
  expired: boolean;
  supersededBy: string;
  refs: string[];
  /** A fact is in the archive once for each time it was displaced. */
  archivedAt?: number;
}

export interface NewFact {
  project?: string;
  kind?: string;
  statement: string;
  refs?: unknown[];
  valid_until?: number | null;
  supersedes?: string | null;
}

export interface FactArchivePage {
  project?: string;
  /** Newest first. */
  entries: CtoFact[];
  nextBefore: number | null;
  total: number;
}

export interface BlackboardRender {
  project: string | null;
  projects: string[];
  active: CtoFact[];
  superseded: CtoFact[];
}

export interface ToolProbe {
  name: string;
  effectiveMs: number | null;
  lastAt: number | null;
  lastOk: boolean;
  lastStatus: string;
  lastError: string;
}

export interface ToolIntegration {
  tool: string;
  displayName: string;
  status: string;
  derivedRole: string;
  uses: number;
  weeksActive: number;
  ewmaPerWeek: number;
  vitality: { ewma: number | null; last_event: number | null };
  /** The name of the secret that grants access. */
  accessKey: string;
  probes: { configured: boolean; consented: boolean; probes: ToolProbe[] };
}
