/** What the page asks the box about its sessions beside the live frames: who waits, and who spoke when. */
import { isAssistantTurnInProgress } from '../../rules/parts.ts';
import { sessionOwners } from '../../rules/place.ts';
import { orOverdue } from '../../rules/shared-read.ts';
import { isFiniteNum, listOf } from '../../rules/values.ts';
import { installedApi } from '../api.ts';
import type { Slice } from './slice.ts';
import { withMessageTimes } from './status-rules.ts';

/** Requests in flight at once, all told, so that 500 sessions don't crowd out what the user asks for. */
const OPENCODE_FANOUT_CONCURRENCY = 4;

/** A worker must not fail. */
async function forEachOf<T>(items: Iterable<T>, worker: (item: T) => Promise<void>): Promise<void> {
  const queue = [...items].values();
  const lane = async () => {
    for (const item of queue) await worker(item);
  };
  await Promise.all(Array.from({ length: OPENCODE_FANOUT_CONCURRENCY }, lane));
}

/** Each ends the turn of a request that is under way. */
const turns = new Set<() => void>();
const waiting: (() => void)[] = [];

/** Asks when it is this request's turn. One that is overdue answers null and lets the next go. */
async function inTurn<T>(ask: () => Promise<T> | undefined): Promise<T | null | undefined> {
  while (turns.size >= OPENCODE_FANOUT_CONCURRENCY) await new Promise<void>(go => waiting.push(go));
  const endTurn = () => {
    if (turns.delete(endTurn)) waiting.shift()?.();
  };
  turns.add(endTurn);
  try {
    const asked = ask();
    return asked && (await orOverdue(asked));
  } finally {
    endTurn();
  }
}

/** The answered list. A call that fails, or answers anything else, counts as an empty one. */
async function listFrom<T>(ask: () => Promise<T[]> | undefined): Promise<T[]> {
  try {
    return listOf(await inTurn(ask));
  } catch {
    return [];
  }
}

export const createBackgroundSync: Slice<
  'replayChatAttention' | 'markWaitingSessions' | 'backfillLastMessageTimes' | 'runBackgroundSync'
> = (set, get) => {
  async function replaySession(sessionId: string, mayReject: boolean): Promise<void> {
    const api = installedApi();
    // The user may answer while the box is asked, here or on another device.
    let isOutdated = false;
    const stop = api.onStreamEvent?.(frame => {
      isOutdated ||= frame.sub === 'attention' && frame.sessionId === sessionId;
    });
    try {
      await replayOnce(sessionId, mayReject, () => isOutdated);
    } finally {
      stop?.();
    }
    if (isOutdated) await replaySession(sessionId, mayReject);
  }

  async function replayOnce(sessionId: string, mayReject: boolean, isOutdated: () => boolean): Promise<void> {
    const api = installedApi();
    const asked = await Promise.all([
      listFrom(() => api.opencodeQuestions?.(sessionId)),
      listFrom(() => api.opencodePermissions?.(sessionId)),
    ]);
    const questions = asked[0].filter(item => item.sessionID === sessionId);
    const permissions = asked[1].filter(item => item.sessionID === sessionId);
    if (isOutdated() || (questions.length === 0 && permissions.length === 0)) return;
    const mark = () => get().setChatAttention(sessionId, questions.length > 0 ? 'question' : 'permission');
    // At once: to read more takes its time. And a prompt that steers may stand behind the message that asks.
    if (get().liveRunning[sessionId]) return mark();
    const messages = await inTurn(() => api.opencodeMessages?.(sessionId, { limit: 20 }));
    if (isOutdated() || !messages) return;
    if (isAssistantTurnInProgress(messages) || get().liveRunning[sessionId]) return mark();
    if (!mayReject) return;
    // The turn that asked is over, so nobody waits for the answer any more.
    for (const { requestId } of questions) {
      if (requestId) api.opencodeQuestionReject?.(requestId, sessionId).catch(() => {});
    }
  }

  async function replay(sessionIds: Iterable<string>, { mayReject }: { mayReject: boolean }): Promise<void> {
    const api = installedApi();
    if (!api.opencodeQuestions && !api.opencodePermissions) return;
    await forEachOf(sessionIds, sessionId => replaySession(sessionId, mayReject).catch(() => {}));
  }

  return {
    replayChatAttention() {
      const { projects, liveRunning } = get();
      const sessions = [...sessionOwners(projects).keys()];
      // Whoever runs may wait for the user, and that is wanted first.
      const running = sessions.filter(sessionId => liveRunning[sessionId]);
      return replay(new Set([...running, ...sessions]), { mayReject: true });
    },
    markWaitingSessions(sessionIds) {
      // The line may be new. What went down with the old one may never be answered, and holds up nobody.
      for (const endTurn of turns) endTurn();
      return replay(sessionIds, { mayReject: false });
    },

    async backfillLastMessageTimes() {
      if (!installedApi().opencodeListSessions) return;
      const folders = new Set([...sessionOwners(get().projects).values()].map(owner => owner.cwd));
      const updatedAt = new Map<string, number>();
      const costs: Record<string, number> = {};
      await forEachOf(folders, async folder => {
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
