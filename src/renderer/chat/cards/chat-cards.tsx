/** Which cards stand above a session's composer, and in what order. */
import { memo, type ReactNode, useMemo, useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import type { ProgressRecord } from '../../../shared/box-services.ts';
import { isSomebodyWriting } from '../../foundation/kit/take-focus.ts';
import { late } from '../../foundation/late.tsx';
import { useLive } from '../../stream/use-live.ts';
import type { ChatParts } from '../chat-parts.ts';
import { type KindName, MAY } from '../kind.ts';
import type { SessionResources } from '../resources/use-session-resources.ts';
import type { Sender } from '../send/send.ts';
import type { StackCard } from './arrange-cards.ts';
import { CardArea, useKeysIntoCards } from './card-area.tsx';
import { CardStack } from './card-stack.tsx';
import { DelegateApprovalCard } from './job-approval-card.tsx';
import { useJobApprovals } from './job-approvals.ts';
import styles from './notice-cards.module.css';
import { BlockedProgressCard, CompactionCard, RetryCard } from './notice-cards.tsx';
import { PermissionCard } from './permission-card.tsx';
import { makePermissionReplyHandler } from './replies.ts';
import { SendErrorCard } from './send-error-card.tsx';

/**
 * The dynamic import keeps the resource cards' code out of what this module loads at its start.
 */
export const OpenResourceCard = late(() =>
  import('../resources/resource-cards.tsx').then(code => code.OpenResourceCard),
);

/** The places of all cards that hold nobody up. The last three are the session's own lists, which the user opens. */
const AMBIENT_CARD = {
  retry: { tier: 'ambient', order: 7, label: '↻ retry' },
  compaction: { tier: 'ambient', order: 6, label: '↧ compaction' },
  'send-error': { tier: 'ambient', order: 5, label: '⚠ error' },
  pending: { tier: 'ambient', order: 4, label: '⏳ pending' },
  'compaction-notice': { tier: 'ambient', order: 3, label: '⟳ compaction' },
  schedules: { tier: 'management', order: 3 },
  secrets: { tier: 'management', order: 2 },
  webhooks: { tier: 'management', order: 1 },
} as const satisfies Record<string, Omit<StackCard, 'id' | 'render'>>;

/**
 * The focused element exists once `isSomebodyWriting` is true, hence the `!`. Writing in the
 * composer's field doesn't count, as that lies in no card that asks.
 */
const isCardWrittenOn = (): boolean =>
  isSomebodyWriting() && document.activeElement!.closest('[data-asks]') !== null;

/**
 * Numbers requests as they come, so that the newest shows. One that comes back has its old place, and one that comes
 * while somebody writes on a card waits behind that: the rest of their words would go to the agent.
 */
function orderOf(arrivals: Map<string, number>, id: string): number {
  // The map only grows, so its size gives each new id a number of its own. After two requests with
  // 0 and 1 the third gets 2 and shows; if somebody is writing on a card it gets -2 and waits
  // behind both, and the next such one -3. Removing entries would make numbers repeat and lose old
  // places.
  const order = arrivals.get(id) ?? (isCardWrittenOn() ? -arrivals.size : arrivals.size);
  arrivals.set(id, order);
  return order;
}

interface ChatCardsProps {
  parts: ChatParts;
  sender: Pick<Sender, 'store' | 'resetHealth'>;
  isActive: boolean;
  kind: KindName;
  /**
   * Only the state "blocked" makes a card of it.
   */
  progress: ProgressRecord | null;
  /** The card of messages that wait for the agent, while there are any. */
  pending: ReactNode;
  resources?: SessionResources;
}

/**
 * Draws again when a prop changes or one of the stores read here does. `CardArea` depends on that:
 * it is drawn along with the cards, and so notices when the one that held the focus has left.
 */
export const ChatCards = memo(function ChatCards({
  parts: { transcript, stream, composer },
  sender,
  isActive,
  kind,
  progress,
  pending,
  resources,
}: ChatCardsProps) {
  const { sessionId } = transcript;
  const permissions = useLive(stream.store, fields => fields.permissions);
  const retryInfo = useLive(stream.store, fields => fields.retryInfo);
  const compactionState = useLive(stream.store, fields => fields.compactionState);
  const compactionNotice = useLive(stream.store, fields => fields.compactionNotice);
  const sendError = useLive(stream.store, fields => fields.sendError);
  const approvals = useJobApprovals(sessionId, isActive);
  const { approval, error: approvalError } = useStoreOf(approvals.store);
  const replyPermission = useMemo(
    () => makePermissionReplyHandler({ stream, sessionId }),
    [stream, sessionId],
  );
  // Kept for as long as the component is mounted and changed in place while drawing, which causes
  // no further draw. Drawing twice is harmless, since a known id keeps its number.
  const [arrivals] = useState(() => new Map<string, number>());
  useKeysIntoCards(composer);

  const cards: StackCard[] = [];
  // Numbers are given in the order of these calls, so among requests that arrive in the same draw
  // the last one asked shows.
  const ask = (id: string, render: ReactNode) =>
    cards.push({ id, tier: 'blocking', order: orderOf(arrivals, id), render });
  // Nothing is added for an empty `render`, so callers can pass a condition's result as it is. The
  // order of these calls doesn't matter, as `AMBIENT_CARD` holds the places.
  const tell = (id: keyof typeof AMBIENT_CARD, render: ReactNode) =>
    render && cards.push({ id, ...AMBIENT_CARD[id], render });

  if (MAY.answer[kind]) {
    for (const perm of permissions) {
      ask(
        `permission-${perm.id}`,
        <PermissionCard perm={perm} onReply={reply => void replyPermission(perm, reply)} />,
      );
    }
    // The prefixes keep the ids of permissions and jobs apart, as both share one map of arrivals.
    // Approving passes on the rules as the card hands them over, declining those that came with
    // the job.
    if (approval) {
      ask(
        `delegate-${approval.id}`,
        <DelegateApprovalCard
          approval={approval}
          error={approvalError}
          onApprove={rules => void approvals.decide('approve', approval, rules)}
          onDecline={() => void approvals.decide('decline', approval, approval.tools)}
        />,
      );
    }
    // The id is fixed, so an agent that is blocked a second time gets the place of the first.
    if (progress?.state === 'blocked') ask('progress-blocked', <BlockedProgressCard progress={progress} />);
  }
  if (MAY.openResources[kind] && resources?.openPanel)
    tell(resources.openPanel, <OpenResourceCard resources={resources} />);
  // With a retry, a compaction and an error at once, orders 7 and 6 stand open and the error, with
  // 5, is folded away as "⚠ error".
  tell('retry', retryInfo && <RetryCard info={retryInfo} />);
  tell('compaction', compactionState && <CompactionCard state={compactionState} />);
  tell('compaction-notice', compactionNotice && <p className={styles.notice}>{compactionNotice.text}</p>);
  tell('send-error', sendError && <SendErrorCard error={sendError} stream={stream} sender={sender} />);
  tell('pending', pending);

  // The area stays when no card is left, so it can still hand the focus back to the field after
  // the last one.
  return (
    <CardArea inputRef={composer.inputRef} className={styles.area}>
      <CardStack cards={cards} sessionId={sessionId} />
    </CardArea>
  );
});
