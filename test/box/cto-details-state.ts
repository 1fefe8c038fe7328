/** The background budget, and what the overseeing agent shows of its inner life. */
import type { BudgetStatus, QuotaPayload } from '../../src/shared/background-work.ts';
import type {
  CtoFact,
  CtoHealth,
  LedgerRow,
  ProfileRender,
  ToolIntegration,
} from '../../src/shared/cto-details.ts';

export interface Board {
  active: CtoFact[];
  superseded: CtoFact[];
  /** Newest first. */
  archive: CtoFact[];
}

export interface CtoDetailsState {
  /** What the configuration holds of it wins. */
  budget: BudgetStatus;
  /** The box stores no higher daily cap than this. */
  capLimitUsd: number;
  quota: QuotaPayload['quota'];
  health: CtoHealth;
  /** Newest first. */
  ledger: LedgerRow[];
  profile: Pick<ProfileRender, 'skills' | 'sensitive' | 'journal'> & Partial<ProfileRender>;
  boards: Map<string, Board>;
  tools: ToolIntegration[];
}

export const emptyCtoDetails = (): CtoDetailsState => ({
  budget: {
    level: 'light',
    runWhenBusy: false,
    dailyCapUsd: 5,
    plans: [],
    payg: { providers: [], usdToday: 0, usdMonth: 0 },
    waitingBatch: [],
    byWork: [],
  },
  capLimitUsd: 100,
  quota: {},
  health: { stats: [], calibration: null },
  ledger: [],
  profile: { skills: [], sensitive: [], journal: [] },
  boards: new Map(),
  tools: [],
});
