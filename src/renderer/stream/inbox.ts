/**
 * What waits for a busy agent. The box sends it whole each time, in frames and in replies, and either may have
 * been overtaken by the other: only the newest shows.
 */

import type { InboxItem, InboxSnapshot } from '../../shared/chat.ts';
import { ofBox } from '../foundation/box-left.ts';
import { isFiniteNum, isNonEmptyText, isObj, recordOf } from '../rules/values.ts';

/** Epochs that another one has followed, in whichever session: what they say is over. */
const retiredEpochs = ofBox(new Set<string>());

function parseInboxSnapshot(raw: unknown): InboxSnapshot | null {
  const { epoch, rev, items } = recordOf(raw);
  if (!isNonEmptyText(epoch) || !isFiniteNum(rev) || !Array.isArray(items)) return null;
  return { epoch, rev, items: items.filter(item => isObj(item) && typeof item.id === 'string') };
}

function acceptInbox(
  shown: InboxSnapshot | null,
  incoming: InboxSnapshot | null,
  retired: Set<string> = retiredEpochs,
): { next: InboxSnapshot | null; accepted: boolean } {
  const refused = { next: shown, accepted: false };
  if (!incoming || retired.has(incoming.epoch)) return refused;
  if (shown?.epoch === incoming.epoch && incoming.rev <= shown.rev) return refused;
  if (shown && shown.epoch !== incoming.epoch) retired.add(shown.epoch);
  return { next: incoming, accepted: true };
}

export interface InboxTracker {
  shown(): InboxSnapshot | null;
  offerFrame(payload: unknown): boolean;
  /** Returns a stamp, to be handed in with the reply. */
  beginRequest(): number;
  offerResponse(stamp: number, payload: unknown): boolean;
  /** The line was down: replies to what was asked before it no longer count. */
  markResync(): void;
  dispose(): void;
}

export function createInboxTracker(
  onChange: (items: InboxItem[]) => void,
  retired: Set<string> = retiredEpochs,
): InboxTracker {
  let shown: InboxSnapshot | null = null;
  let generation = 0;
  let disposed = false;

  const offer = (payload: unknown): boolean => {
    if (disposed) return false;
    const { next, accepted } = acceptInbox(shown, parseInboxSnapshot(payload), retired);
    shown = next;
    if (next && accepted) onChange(next.items);
    return accepted;
  };

  return {
    shown: () => shown,
    offerFrame: offer,
    beginRequest: () => generation,
    offerResponse: (stamp, payload) => stamp === generation && offer(payload),
    markResync: () => {
      generation += 1;
    },
    dispose: () => {
      disposed = true;
    },
  };
}
