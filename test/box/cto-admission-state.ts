/** How the overseeing agent's queue admits sends, and what goes wrong with the next ones. */
import type { CtoConversationState } from '../../src/shared/cto.ts';

export type Mishap =
  /** It is admitted, and the answer comes later than any client waits. */
  | 'late-answer'
  /** It hangs as long, and is never admitted. */
  | 'lost'
  /** Another device binds the conversation anew just before. */
  | 'rebind';

export interface CtoAdmission {
  /** One for each of the next sends; null lets one pass. */
  mishaps: (Mishap | null)[];
  /** So many of the next aborts have no known outcome, and hold the queue for a while. */
  uncertainAborts: number;
  /** So many may wait. A human's send beyond it takes the place of the oldest background delivery. */
  cap: number;
  dropped: CtoConversationState['droppedByPolicy'];
}

export const calmAdmission = (): CtoAdmission => ({ mishaps: [], uncertainAborts: 0, cap: 20, dropped: [] });
