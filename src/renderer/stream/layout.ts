/** Lays a transcript out: which parts and which groups of tool calls the rows of the agent's messages draw. */
import type { Message, Part, RunView } from '../../shared/transcript.ts';
import { runViewsOf } from '../foundation/run-map.ts';
import { sameItems, sharedHead } from '../rules/keep-same.ts';
import { isRenderableMessage, isRunPart, partsOf, visibleAssistantParts } from '../rules/parts.ts';
import {
  FALLBACK_VIEW,
  type GroupSummary,
  type LayoutBlock,
  sameBlock,
  sameGroup,
  sameView,
  type ToolGroup,
} from './layout-blocks.ts';

/** Looks into the lists of one layout by message id. The places are shared, so that no frame fills them anew. */
class BlocksByMessage {
  constructor(
    /** By place among the messages; null for the user's. */
    readonly lists: readonly (LayoutBlock[] | null)[],
    private readonly places: ReadonlyMap<string, number>,
  ) {}

  get(id: string): LayoutBlock[] | undefined {
    return this.lists[this.places.get(id) ?? -1] ?? undefined;
  }

  *[Symbol.iterator](): Iterator<[string, LayoutBlock[]]> {
    for (const [id, at] of this.places) if (this.lists[at]) yield [id, this.lists[at]];
  }
}

export interface TranscriptLayout {
  /** For every message that isn't the user's, perhaps with nothing to draw. */
  blocksByMessage: BlocksByMessage;
  /** What the agent is at: the working indicator shows it in place of the message's row. */
  trailing: ToolGroup | null;
}

export interface LayoutOptions {
  running: boolean;
  showThinking: boolean;
  /** This and `minGen` are those of the session's run map. */
  runs?: ReadonlyMap<string, RunView>;
  minGen?: number;
  /** False when the box is known to group no tool calls. */
  runsAvailable?: boolean | null;
}

const layouts = new WeakMap<TranscriptLayout, GrowingLayout>();

/**
 * Goes on from the previous layout, if given: blocks and lists that didn't change stay the same objects, and so
 * does the layout when all of them do.
 */
export function layoutTranscript(
  messages: Message[],
  options: LayoutOptions,
  previous?: TranscriptLayout | null,
): TranscriptLayout {
  const growing = (previous && layouts.get(previous)) ?? new GrowingLayout();
  const layout = growing.next(messages, options);
  layouts.set(layout, growing);
  return layout;
}

/** Of the visible parts, text that is only white space draws nothing, and thinking may be hidden. */
function draws(part: Part, showThinking: boolean): boolean {
  if (part.type === 'text') return /\S/.test(part.text);
  return part.type !== 'reasoning' || (showThinking && /[^\r\n]/.test(part.text ?? ''));
}

const fallbackGroup = (message: Message, items: Part[]): ToolGroup => ({
  id: `tools:${message.info.id}`,
  items,
  view: { ...FALLBACK_VIEW, calls: items.filter(({ type }) => type === 'tool').length },
  fallback: true,
});

function keepBlocks(held: LayoutBlock[] | undefined, blocks: LayoutBlock[]): LayoutBlock[] {
  if (!held) return blocks;
  const kept = blocks.map((block, index) => {
    const before = held[index];
    return before && sameBlock(before, block) ? before : block;
  });
  return sameItems(held, kept) ? held : kept;
}

/**
 * A piece of streamed text changes one message of thousands. So each layout begins at the last place before the
 * change that no group reaches across, and leaves alone what stands before it.
 */
class GrowingLayout {
  private layout: TranscriptLayout | null = null;
  private messages: Message[] = [];
  private options: LayoutOptions = { running: false, showThinking: false };
  /** Run views that came with the messages, for runs that the run map doesn't hold. */
  private carried = new Map<string, RunView>();
  /** What each message draws; null for the user's. */
  private lists: (LayoutBlock[] | null)[] = [];
  /** Where each message stands. It only grows: when a message moves, another takes its place. */
  private places = new Map<string, number>();
  /** By id, with the index of the message in whose row the group stands. */
  private groups = new Map<string, { at: number; runId: string; group: ToolGroup }>();
  /** Indexes of messages at which a layout can begin anew: no group reaches across. */
  private cuts: number[] = [];
  /** The message from whose row the trailing group was taken. */
  private trailingAt = Number.POSITIVE_INFINITY;

  next(messages: Message[], options: LayoutOptions): TranscriptLayout {
    const old = { messages: this.messages, lists: [...this.lists] };
    const begin = this.rewind(this.update(messages, options));
    const hasMoved = old.messages
      .slice(begin)
      .some(({ info }, at) => info.id !== messages[begin + at]?.info.id);
    if (hasMoved) this.places = new Map(messages.slice(0, begin).map(({ info }, at) => [info.id, at]));
    for (let at = begin; at < messages.length; at += 1) this.add(messages[at]!, at);
    const trailing = this.takeTrailing();

    const before = this.layout?.blocksByMessage;
    const countFrom = (lists: typeof this.lists) => lists.slice(begin).filter(Boolean).length;
    let isSame = trailing === this.layout?.trailing && countFrom(old.lists) === countFrom(this.lists);
    for (let at = begin; at < messages.length; at += 1) {
      const blocks = this.lists[at];
      if (!blocks) continue;
      const held = before?.get(messages[at]!.info.id);
      this.lists[at] = keepBlocks(held, blocks);
      isSame &&= this.lists[at] === held;
    }
    if (!this.layout || !isSame) {
      this.layout = { blocksByMessage: new BlocksByMessage([...this.lists], this.places), trailing };
    }
    return this.layout;
  }

  /** Takes over what is new, and finds the first message that may draw otherwise by it. */
  private update(messages: Message[], options: LayoutOptions): number {
    const old = { messages: this.messages, ...this.options };
    this.messages = messages;
    this.options = options;

    const first = sharedHead(old.messages, messages);
    const carriesOthers = !sameItems(
      runViewsOf(old.messages.slice(first)),
      runViewsOf(messages.slice(first)),
    );
    if (carriesOthers) {
      // Reversed, so that the first view of a run stays.
      this.carried = new Map(
        runViewsOf(messages)
          .map((run): [string, RunView] => [run.id, run])
          .reverse(),
      );
    }

    const { showThinking, minGen, runsAvailable, runs } = options;
    const isRegrouped =
      showThinking !== old.showThinking || minGen !== old.minGen || runsAvailable !== old.runsAvailable;
    if (isRegrouped || first === 0) return 0;
    const firstRestated = carriesOthers || runs !== old.runs ? this.firstRestated() : first;
    return Math.min(first, firstRestated, this.firstJoined(first), this.trailingAt);
  }

  /** The first group of which its run now says something else. */
  private firstRestated(): number {
    for (const { at, runId, group } of this.groups.values()) {
      if (!sameView(group.view, this.summaryOf(runId, group.id))) return at;
    }
    return this.messages.length;
  }

  /** The first group that gets parts from the messages behind. */
  private firstJoined(begin: number): number {
    let first = begin;
    for (const part of this.messages.slice(begin).flatMap(partsOf)) {
      const placed = this.groups.get(this.groupIdOf(part) ?? '');
      if (placed) first = Math.min(first, placed.at);
    }
    return first;
  }

  /** Forgets what was laid out from there on, and before it whatever hangs together with that. */
  private rewind(to: number): number {
    while ((this.cuts.at(-1) ?? 0) > to) this.cuts.pop();
    const begin = this.cuts.pop() ?? 0;
    this.lists.length = begin;
    for (const [id, { at }] of this.groups) if (at >= begin) this.groups.delete(id);
    this.trailingAt = Number.POSITIVE_INFINITY;
    return begin;
  }

  private add(message: Message, at: number): void {
    this.cuts.push(at);
    this.places.set(message.info.id, at);
    if (message.info.role === 'user') {
      this.lists.push(null);
      return;
    }
    const { showThinking, runsAvailable } = this.options;
    const parts = visibleAssistantParts(message).filter(part => draws(part, showThinking));
    const gathered = runsAvailable === false ? parts.filter(isRunPart) : [];
    const blocks: LayoutBlock[] = [];
    for (const part of parts) {
      const id = this.groupIdOf(part);
      const placed = id && this.groups.get(id);
      if (part === gathered[0]) blocks.push({ kind: 'tools', group: fallbackGroup(message, gathered) });
      else if (gathered.length > 0 && isRunPart(part)) continue;
      else if (placed) {
        placed.group.items.push(part);
        while (this.cuts.at(-1)! > placed.at) this.cuts.pop();
      } else if (id) {
        const runId = part.view!.runId!;
        const group: ToolGroup = { id, items: [part], view: this.summaryOf(runId, id) };
        this.groups.set(id, { at, runId, group });
        blocks.push({ kind: 'tools', group });
      } else blocks.push({ kind: 'part', part });
    }
    this.lists.push(blocks);
  }

  /** Null for parts that stand alone, also because the box has since grouped its calls anew. */
  private groupIdOf(part: Part): string | null {
    const { showThinking, minGen = 0, runsAvailable } = this.options;
    const { runId, segmentId, gen = minGen } = part.view ?? {};
    if (!runId || gen < minGen || runsAvailable === false || !isRunPart(part)) return null;
    return (showThinking && segmentId) || runId;
  }

  private summaryOf(runId: string, groupId: string): GroupSummary {
    const view = this.options.runs?.get(runId) ?? this.carried.get(runId);
    const segment = this.options.showThinking && view?.segments?.find(({ id }) => id === groupId);
    return segment || view || FALLBACK_VIEW;
  }

  /** The last thing that the running agent does, unless the user has written after it. */
  private takeTrailing(): ToolGroup | null {
    if (!this.options.running) return null;
    const at = this.messages.findLastIndex((message, index) => {
      const blocks = this.lists[index];
      return blocks ? blocks.length > 0 : isRenderableMessage(message);
    });
    const blocks = this.lists[at];
    const last = blocks?.at(-1);
    if (!blocks || last?.kind !== 'tools') return null;
    this.trailingAt = at;
    this.lists[at] = blocks.slice(0, -1);
    const held = this.layout?.trailing;
    return held && sameGroup(held, last.group) ? held : last.group;
  }
}

export interface RowLocation {
  /** Among the rows. */
  index: number;
  rowId: string;
}

/** Finds the row to show for a message, which may have none of its own. */
export function locateVisibleRow(
  messageId: string,
  messages: Message[],
  visible: Message[],
  layout: TranscriptLayout,
): RowLocation | null {
  const at = messages.findIndex(({ info }) => info.id === messageId);
  const message = messages[at];
  const lastRow = visible.at(-1);
  if (!message || !lastRow) return null;
  const indexes = new Map(visible.map(({ info }, index) => [info.id, index]));
  const hasRow = (id: string) => indexes.has(id);

  const partIds = new Set(partsOf(message).map(({ id }) => id));
  const hasPartsIn = (group: ToolGroup) => group.items.some(({ id }) => partIds.has(id));
  const findOwner = () =>
    [...layout.blocksByMessage].find(
      ([id, blocks]) => hasRow(id) && blocks.some(block => block.kind === 'tools' && hasPartsIn(block.group)),
    )?.[0];

  const rowId = hasRow(messageId)
    ? messageId
    : layout.trailing && hasPartsIn(layout.trailing)
      ? lastRow.info.id
      : (findOwner() ??
        messages.slice(0, at).findLast(({ info }) => hasRow(info.id))?.info.id ??
        visible[0]!.info.id);
  return { index: indexes.get(rowId)!, rowId };
}
