/**
 * Finds the runs of a transcript: tool work that nothing visible interrupts, be it over several messages.
 * Thinking only divides a run into segments.
 */
import type { Message, Part, RunRef, RunRev, RunView } from '../../../shared/transcript.ts';
import {
  isBackgroundResultPart,
  isHandoffToolPart,
  isRenderableMessage,
  partsOf,
  visibleAssistantParts,
} from '../../rules/parts.ts';
import { activityView, type RunPart, summarizeParts } from './activity.ts';

interface WalkedRun {
  /** The id of its first part. */
  id: string;
  ownerMessageId: string;
  parts: RunPart[];
  /** The ids of the parts that begin a segment. */
  segments: string[];
  closed: boolean;
  /** The walker's count at the run's last change. */
  seq: number;
}

interface RunMembership {
  runId: string;
  segmentId: string;
}

/** What a box knows of the runs that it watches as they grow. */
export interface RunLedger {
  epoch?: string;
  gen?: number;
  runView?: (runId: string) => RunView | null | undefined;
  runOfPart?: (partId: string) => RunMembership | null | undefined;
}

/** Whether a message between two tool calls ends their run. */
function runBoundaryOf(message: Message): 'draws' | 'transparent' {
  const isUser = message.info.role === 'user';
  const draws = isUser ? isRenderableMessage(message) : partsOf(message).some(isBackgroundResultPart);
  return draws ? 'draws' : 'transparent';
}

type RunWalker = ReturnType<typeof createRunWalker>;

/** Takes in a transcript piece by piece. A part that comes again takes its earlier copy's place. */
export function createRunWalker(startSeq = 0) {
  const runs = new Map<string, WalkedRun>();
  const partRun = new Map<string, RunMembership>();
  let open: WalkedRun | null = null;
  let isBreakPending = false;
  let seq = startSeq;

  const stamp = (run: WalkedRun): void => {
    seq += 1;
    run.seq = seq;
  };

  return {
    /** In the order of their beginnings. */
    runs: runs as ReadonlyMap<string, WalkedRun>,
    partRun: partRun as ReadonlyMap<string, RunMembership>,
    get open() {
      return open;
    },
    get seq() {
      return seq;
    },

    part(part: RunPart, messageId: string): { run: WalkedRun; created: boolean; newSegment: boolean } {
      const known = runs.get(partRun.get(part.id)?.runId ?? '');
      if (known) {
        known.parts[known.parts.findLastIndex(({ id }) => id === part.id)] = part;
        stamp(known);
        return { run: known, created: false, newSegment: false };
      }
      const created = open === null;
      const newSegment = !created && isBreakPending;
      const run = open ?? {
        id: part.id,
        ownerMessageId: messageId,
        parts: [],
        segments: [],
        closed: false,
        seq,
      };
      open = run;
      isBreakPending = false;
      runs.set(run.id, run);
      if (created || newSegment) run.segments.push(part.id);
      run.parts.push(part);
      partRun.set(part.id, { runId: run.id, segmentId: run.segments.at(-1)! });
      stamp(run);
      return { run, created, newSegment };
    },

    /** For whatever draws and is no tool work. Hands back the run that ends by it. */
    end(): WalkedRun | null {
      const ended = open;
      if (ended) ended.closed = true;
      open = null;
      isBreakPending = false;
      return ended;
    },

    reasoning(): void {
      isBreakPending = open !== null;
    },

    /** Forgets all runs and counts on, so that later stamps stay higher. */
    reset(): void {
      runs.clear();
      partRun.clear();
      open = null;
      isBreakPending = false;
    },

    touchAll(): void {
      for (const run of runs.values()) stamp(run);
    },

    segmentsOf(run: WalkedRun): { id: string; parts: RunPart[] }[] {
      const segments = new Map(run.segments.map((id): [string, RunPart[]] => [id, []]));
      for (const part of run.parts) segments.get(partRun.get(part.id)?.segmentId ?? '')?.push(part);
      return [...segments].map(([id, parts]) => ({ id, parts }));
    },
  };
}

const isBlank = (text: string | undefined): boolean => !text?.trim();

interface ComputedRuns {
  walker: RunWalker;
  /** By message: the runs that its parts belong to, in order. */
  messageRuns: Map<string, Set<string>>;
  /** False when the first run may have begun before the first message. */
  anchored: boolean;
}

export function computeRuns(messages: Message[], { startSeq = 0 } = {}): ComputedRuns {
  const walker = createRunWalker(startSeq);
  const messageRuns: ComputedRuns['messageRuns'] = new Map();
  let anchored = true;
  let isBoundarySeen = false;
  const end = () => {
    isBoundarySeen = true;
    walker.end();
  };

  for (const message of messages) {
    if (message.info.role === 'user') {
      if (runBoundaryOf(message) === 'draws') end();
      continue;
    }
    for (const part of visibleAssistantParts(message)) {
      if (part.type === 'patch' || (part.type === 'tool' && !isHandoffToolPart(part))) {
        if (walker.runs.size === 0) anchored = isBoundarySeen;
        const { run } = walker.part(part, message.info.id);
        const ids = messageRuns.get(message.info.id) ?? new Set();
        messageRuns.set(message.info.id, ids.add(run.id));
      } else if (part.type === 'reasoning') {
        if (!isBlank(part.text)) walker.reasoning();
      } else if (part.type !== 'text' || !isBlank(part.text)) end();
    }
  }
  return { walker, messageRuns, anchored };
}

export function runView(walker: RunWalker, run: WalkedRun, rev: RunRev): RunView {
  const { id, ownerMessageId, parts, segments } = run;
  return {
    id,
    ownerMessageId,
    rev,
    ...summarizeParts(parts),
    ...(segments.length > 1 && {
      segments: walker.segmentsOf(run).map(({ id, parts }) => ({ id, ...summarizeParts(parts) })),
    }),
  };
}

export interface RunViewOptions {
  /** The messages are asked for one by one, so none can refer to another. */
  single?: boolean;
  /** The messages with earlier ones before them, in which their first run may have begun. */
  runContext?: Message[] | null;
  /** The transcript goes back further still. */
  runContextOpen?: boolean;
}

/** Walks the context, unless the first run may have begun even before it: its id would change as it moves on. */
function walkInContext(messages: Message[], { runContext, runContextOpen }: RunViewOptions): ComputedRuns {
  if (!runContext) return computeRuns(messages);
  const computed = computeRuns(runContext);
  if (!runContextOpen || computed.anchored) return computed;
  const [firstRun] = computed.walker.runs.values();
  const ownIds = new Set(messages.flatMap(partsOf).map(({ id }) => id));
  if (!firstRun?.parts.some(({ id }) => ownIds.has(id))) return computed;
  console.warn(
    `[transcript] a run reaches back more than the lookback before the window (${messages[0]?.info.id ?? '?'}); anchoring it at the window`,
  );
  return computeRuns(messages);
}

/** Marks each tool call and patch with its run, and each message with the views of its runs. */
export function withRunViews(
  messages: Message[],
  ledger?: RunLedger | null,
  options: RunViewOptions = {},
): Message[] {
  const { walker, messageRuns } = walkInContext(messages, options);
  const { epoch = '', gen = 1 } = ledger ?? {};
  const asksLedger = options.single === true && Boolean(ledger);

  const views = new Map<string, RunView | null>();
  const viewById = (id: string): RunView | null => {
    const held = views.get(id);
    if (held !== undefined) return held;
    const run = walker.runs.get(id);
    const view = ledger?.runView?.(id) ?? (run ? runView(walker, run, { epoch, gen, seq: 0 }) : null);
    views.set(id, view);
    return view;
  };
  const isSplit = (id: string): boolean =>
    Boolean(viewById(id)?.segments) || (walker.runs.get(id)?.segments.length ?? 0) > 1;

  const placed = new Set<string>();
  const place = (id: string): (RunView | RunRef)[] => {
    const view = viewById(id);
    if (!view) return [];
    if (placed.has(id) && !options.single) return [{ id, rev: view.rev, ref: true }];
    placed.add(id);
    return [view];
  };

  return messages.map(message => {
    const walkedIds = messageRuns.get(message.info.id);
    if (!walkedIds) return message;
    const ids = new Set(asksLedger ? [] : walkedIds);
    const parts = partsOf(message).map((part): Part => {
      const walked = walker.partRun.get(part.id);
      if (!walked || (part.type !== 'tool' && part.type !== 'patch')) return part;
      const { runId, segmentId } = (asksLedger && ledger?.runOfPart?.(part.id)) || walked;
      ids.add(runId);
      const view = { ...part.view, activity: activityView(part), runId, gen };
      return { ...part, view: isSplit(runId) ? { ...view, segmentId } : view };
    });
    return { ...message, parts, view: { ...message.view, runs: [...ids].flatMap(place) } };
  });
}
