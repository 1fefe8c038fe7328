/** What an assistant message's row is laid out in, and when two layouts draw the same. */
import type { Message, Part, RunSummary } from '../../shared/transcript.ts';
import { sameItems } from '../rules/keep-same.ts';
import { isRenderableMessage } from '../rules/parts.ts';

/** What a group of tool calls says of itself in one line. */
export type GroupSummary = Pick<RunSummary, 'label' | 'calls' | 'failed' | 'tone' | 'live'>;

export interface ToolGroup {
  id: string;
  items: Part[];
  view: GroupSummary;
  /** Gathers a message's calls where the box offers no runs. */
  fallback?: boolean;
}

export type LayoutBlock = { kind: 'part'; part: Part } | { kind: 'tools'; group: ToolGroup };

export const FALLBACK_VIEW: GroupSummary = {
  label: 'Tool activity',
  calls: 0,
  failed: 0,
  tone: 'ok',
  live: null,
};

export const sameView = (a: GroupSummary, b: GroupSummary): boolean =>
  a === b ||
  (a.label === b.label &&
    a.calls === b.calls &&
    a.failed === b.failed &&
    a.tone === b.tone &&
    a.live?.label === b.live?.label &&
    a.live?.kind === b.live?.kind);

export const sameGroup = (a: ToolGroup, b: ToolGroup): boolean =>
  a.id === b.id &&
  Boolean(a.fallback) === Boolean(b.fallback) &&
  sameView(a.view, b.view) &&
  sameItems(a.items, b.items);

export function sameBlock(a: LayoutBlock, b: LayoutBlock): boolean {
  if (a.kind === 'part') return b.kind === 'part' && a.part === b.part;
  return b.kind === 'tools' && sameGroup(a.group, b.group);
}

interface RowFacts {
  blocks?: LayoutBlock[];
  hasMedia: boolean;
  hasWidget: boolean;
  hasFooter: boolean;
}

/** Whether a message gets a row of its own. */
export const isRenderableRow = (message: Message, facts: RowFacts): boolean =>
  message.info.role === 'user'
    ? isRenderableMessage(message)
    : Boolean(facts.blocks?.length) || facts.hasMedia || facts.hasWidget || facts.hasFooter;
