/*
 * Joins the store's projects, statuses and session costs into one flat list, with a card for each
 * window that runs or is blocked. The hook follows all three slices, so a change in one of them
 * draws its caller again.
 */
import { nowMs } from '../../foundation/clock.ts';
import { useStore } from '../../foundation/store/store.ts';
import { nowCostLabel, nowRailMeta } from '../cto.ts';
import { relativeTime } from '../details/wording.ts';

export interface NowCard {
  id: string;
  sessionId: string | null | undefined;
  name: string;
  blocked: boolean;
  line: string;
}

const BLOCKING: readonly unknown[] = ['blocked', 'question', 'permission'];

/** The chats that work, or wait for the user. */
export function useNowCards(): NowCard[] {
  const projects = useStore(state => state.projects);
  const statuses = useStore(state => state.status);
  const costs = useStore(state => state.sessionCost);
  return projects.flatMap(({ tmuxSession: project, windows }) =>
    windows.flatMap(({ index, name, opencodeSessionId: sessionId }) => {
      const status = statuses[project]?.[index];
      const blocked = BLOCKING.includes(status?.attentionKind);
      if (!status || !(blocked || status.running)) return [];
      const elapsed = status.lastMessageAt ? relativeTime(status.lastMessageAt, nowMs()) : null;
      const step =
        status.progressLabel || nowRailMeta(project, nowCostLabel(sessionId && costs[sessionId]), elapsed);
      // Being blocked wins over running, even when a progress label is there.
      const line = blocked ? 'blocked — question above ↑' : step;
      // Without a session id, window 2 of project `api` gets the id `api-2`.
      return { id: sessionId ?? `${project}-${index}`, sessionId, name, blocked, line };
    }),
  );
}
