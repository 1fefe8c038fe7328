/** What the page asks the box about its sessions beside the live frames: who waits, and who spoke when. */
import { isAssistantTurnInProgress } from '../../rules/parts.ts';
import { sessionOwners } from '../../rules/place.ts';
import { isFiniteNum, listOf } from '../../rules/values.ts';
import { installedApi } from '../api.ts';
import type { Slice } from './slice.ts';
import { withMessageTimes } from './status-rules.ts';

/** Requests in flight at once, so that 500 sessions don't crowd out what the user asks for. */
const OPENCODE_FANOUT_CONCURRENCY = 4;

/** A worker must not fail. */
async function runWithConcurrency<T>(
  items: Iterable<T>,
  limit: number,
  worker: (item: T) => Promise<void>,
): Promise<void> {
  const queue = [...items].values();
  const lane = async () => {
    for (const item of queue) await worker(item);
  };
  await Promise.all(Array.from({ length: limit }, lane));
}

/** The answered list. A call that fails, or answers anything else, counts as an empty one. */
async function listFrom<T>(ask: () => Promise<T[]> | undefined): Promise<T[]> {
  try {
    return listOf(await ask());
  } catch {
    return [];
  }
}

export const createBackgroundSync: Slice<
  'replayChatAttention' | 'markWaitingSessions' | 'backfillLastMessageTimes' | 'runBackgroundSync'
> = (set, get) => {
  async function replaySession(sessionId: string, mayReject: boolean): Promise<void> {
    const api = installedApi();
    const asked = await Promise.all([
      listFrom(() => api.opencodeQuestions?.(sessionId)),
      listFrom(() => api.opencodePermissions?.(sessionId)),
    ]);
    const questions = asked[0].filter(item => item.sessionID === sessionId);
    const permissions = asked[1].filter(item => item.sessionID === sessionId);
    if (questions.length === 0 && permissions.length === 0) return;
    const messages = await api.opencodeMessages?.(sessionId, { limit: 20 });
    if (!messages) return;
    // A prompt that steers the agent may stand last, behind the message that asks.
    if (isAssistantTurnInProgress(messages) || get().liveRunning[sessionId]) {
      get().setChatAttention(sessionId, questions.length > 0 ? 'question' : 'permission');
      return;
    }
    if (!mayReject) return;
    // The turn that asked is over, so nobody waits for the answer any more.
    for (const { requestId } of questions) {
      if (requestId) api.opencodeQuestionReject?.(requestId, sessionId).catch(() => {});
    }
  }

  async function replay(sessionIds: Iterable<string>, { mayReject }: { mayReject: boolean }): Promise<void> {
    const api = installedApi();
    if (!api.opencodeQuestions && !api.opencodePermissions) return;
    await runWithConcurrency(sessionIds, OPENCODE_FANOUT_CONCURRENCY, sessionId =>
      replaySession(sessionId, mayReject).catch(() => {}),
    );
  }

  return {
    replayChatAttention: () => replay(sessionOwners(get().projects).keys(), { mayReject: true }),
    markWaitingSessions: sessionIds => replay(sessionIds, { mayReject: false }),

    async backfillLastMessageTimes() {
      if (!installedApi().opencodeListSessions) return;
      const folders = new Set([...sessionOwners(get().projects).values()].map(owner => owner.cwd));
      const updatedAt = new Map<string, number>();
      const costs: Record<string, number> = {};
      await runWithConcurrency(folders, OPENCODE_FANOUT_CONCURRENCY, async folder => {
        const sessions = await listFrom(() => installedApi().opencodeListSessions?.(folder));
        for (const { id, time, cost } of sessions) {
          if (isFiniteNum(time?.updated) && time.updated > 0) updatedAt.set(id, time.updated);
          if (isFiniteNum(cost)) costs[id] = cost;
        }
      });
      set(state => ({
        status: withMessageTimes(state, updatedAt),
        ...(Object.entries(costs).some(([id, cost]) => state.sessionCost[id] !== cost) && {
          sessionCost: { ...state.sessionCost, ...costs },
        }),
      }));
    },

    async runBackgroundSync() {
      set({ backgroundSyncing: true });
      await Promise.all([get().replayChatAttention(), get().backfillLastMessageTimes()]);
      set({ backgroundSyncing: false });
    },
  };
};
