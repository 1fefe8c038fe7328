/** Messages that wait for a busy agent: how they are called, what their card says, and what becomes of the writing. */
import type { InboxItem } from '../../../shared/chat.ts';
import { countOf } from '../../rules/format.ts';

export interface PendingMessage extends InboxItem {
  /** On its way to the box, which doesn't list it yet. */
  sending?: true;
}

/** The box's copy of a prompt has the id that the page gave it. */
export const mintMessageId = (): string => `msg_${crypto.randomUUID().replaceAll('-', '')}`;

export const pendingHeaderText = (count: number): string => `Pending · ${countOf(count, 'message')}`;

const isQueued = ({ delivery }: Pick<PendingMessage, 'delivery'>): boolean => delivery === 'queue';

export const inboxBadgeLabel = (item: Pick<PendingMessage, 'delivery'>): string =>
  isQueued(item) ? 'After this turn' : '';

export function inboxRowNote(item: Pick<PendingMessage, 'delivery'>, running: boolean): string | null {
  if (isQueued(item)) return null;
  return running ? 'sent after this step' : 'runs next';
}

export const STOPPED_FOOTER_TEXT = 'Agent stopped — these are waiting. Send now, or ×.';

export const showStoppedFooter = (
  items: readonly Pick<PendingMessage, 'delivery'>[],
  running: boolean,
): boolean => !running && items.some(isQueued);

/** Only what was sent leaves the composer, not what the user has written since. */
export const shouldClearDraft = (sent: string | null, input: string): boolean => sent === input;
