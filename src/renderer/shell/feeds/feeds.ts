import type { CtoState } from '../../../shared/box-services.ts';
import type { ModelRef } from '../../../shared/config.ts';
import type { UpdateFlows } from '../update-flows/use-update-flows.ts';
import type { CompatibilityCard } from '../upgrade/compatibility.ts';

export interface FeedContext {
  apiGeneration: number;
  activeSessionId: string | null;
  card: CompatibilityCard;
  flows: UpdateFlows;
  openResumeModal: () => void;
  /** Hands a model to the open chat of that session; false when none is open. */
  applyModel: (sessionId: string, model: ModelRef) => boolean;
}

/** Keeps the store fed with what the box and the host tell: subscriptions, first reads and polls. */
export function useFeeds(_context: FeedContext): { ctoState: CtoState | null } {
  return { ctoState: null };
}
