/**
 * The summaries that the box adds to a transcript when it is asked for them: runs of tool calls,
 * finished turns, cut-off replies, shown media.
 */
import type {
  ActivityKind,
  ActivityView,
  CanonicalMediaEntry,
  Message,
  MessageView,
  Part,
  PatchPart,
  RunRef,
  RunSummary,
  RunView,
  ToolPart,
  TruncationInfo,
  TurnView,
} from '../../src/shared/transcript.ts';

/** What the box knows of the runs it is watching. */
export interface RunLedger {
  /**
   * Epoch and generation are copied into the stamp of every view that is computed here.
   */
  epoch: string;
  gen: number;
  /**
   * Undefined for a run that the ledger does not know, in which case the view is computed from the
   * messages.
   */
  runView(runId: string): RunView | undefined;
}

export interface ViewOptions {
  /** The session works, so its last reply is no finished turn. */
  running?: boolean;
  ledger?: RunLedger;
  /** The messages are one message that is read on its own. */
  single?: boolean;
  /** The messages with others around them, so that runs are seen whole. */
  runContext?: Message[];
}

/**
 * The texts for each way of being cut off. `truncationOf` picks the kind and merges its entry into
 * the result.
 */
export const TRUNCATION: Record<TruncationInfo['kind'], Omit<TruncationInfo, 'kind'>> = {
  'output-cap': {
    label: 'truncated (output limit)',
    hint: 'Response hit the per-turn output cap. Ask the model to continue, or raise the max output budget for this provider.',
  },
  'context-wall': {
    label: 'truncated (context full)',
    hint: "Response hit the model's context window mid-generation. Run /compact to free space, or start a new session.",
  },
  'tool-cutoff': {
    label: 'tool call cut off — retry needed',
    hint: "The model was emitting a tool call when it hit the output limit, so the call is incomplete and won't execute. Retry the turn (optionally with a higher max output).",
  },
};

type RunPart = ToolPart | PatchPart;

const isTool = (part: Part): part is ToolPart => part.type === 'tool';
/**
 * Trailing separators go first, or `src/lib/` would come out empty instead of as `lib`. Both kinds
 * of slash count.
 */
const shortName = (path: string) => path.replace(/[/\\]+$/, '').replace(/^.*[/\\]/, '');

/**
 * The verbs label a single call, the last two phrases a group, with `{n}` replaced by the count.
 * The verbs of `bash` are empty because its label is the command or its description alone.
 */
const VERBS: Record<string, [ActivityKind, running: string, done: string, one: string, many: string]> = {
  read: ['read', 'Reading', 'Read', 'read a file', 'read {n} files'],
  edit: ['edit', 'Editing', 'Edited', 'edited a file', 'edited {n} files'],
  write: ['write', 'Writing', 'Wrote', 'wrote a file', 'wrote {n} files'],
  bash: ['bash', '', '', 'ran a command', 'ran {n} commands'],
  grep: ['search', 'Searching', 'Searched', 'searched code', 'ran {n} searches'],
  list: ['list', 'Listing', 'Listed', 'listed a directory', 'listed {n} directories'],
  webfetch: ['fetch', 'Fetching', 'Fetched', 'fetched a page', 'fetched {n} pages'],
  task: ['task', 'Running agent', 'Ran agent', 'ran an agent', 'ran {n} agents'],
  question: ['question', 'Asking', 'Asked', 'asked a question', 'asked {n} questions'],
  delegate: [
    'delegate',
    'Running background job',
    'Started background job',
    'started a background job',
    'started {n} background jobs',
  ],
};
/**
 * Resolved before the table is read, so `glob` and `grep` end up as one kind and are counted
 * together as searches.
 */
const ALIAS: Record<string, string> = { glob: 'grep', ls: 'list', apply_patch: 'edit', multiedit: 'edit' };

/**
 * The additions serve `summarize` only: `now` for the live label, `done` for a run of one and
 * `phrase` for several of a kind. `annotateView` leaves them out of what it attaches to a part.
 */
interface Description extends ActivityView {
  now: string;
  done: string;
  phrase(count: number): string;
}

/**
 * Turns one tool call or patch into its labels. Patches are not counted as calls, so they matter
 * to a run's summary only when it has no tools.
 */
function describe(part: RunPart): Description {
  if (part.type === 'patch') {
    const names = part.files.length === 1 ? shortName(part.files[0] ?? '') : `${part.files.length} files`;
    const done = part.files.length > 0 ? `Saved changes to ${names}` : 'Saved changes';
    return {
      kind: 'patch',
      status: 'completed',
      label: done,
      target: part.files.join(', '),
      counted: false,
      now: `Saving ${names}`,
      done,
      phrase: count => (count === 1 ? 'saved a change' : `saved ${count} changes`),
    };
  }
  const { state } = part;
  const input = state.input ?? {};
  // The order of the keys is the order of preference. Values that are empty or no strings are
  // passed over.
  const text = (...keys: string[]) =>
    keys.map(key => input[key]).find((value): value is string => typeof value === 'string' && value !== '') ??
    '';
  const status = state.status ?? 'pending';
  const name = ALIAS[part.tool] ?? part.tool;
  const plain = name.replace(/[_-]+/g, ' ');
  // An unknown tool is named after itself: `my_tool` becomes "Used my tool", and it shares the
  // kind `other` with all other unknown tools.
  const [kind, running, done, one, many] = VERBS[name] ?? [
    'other',
    `Using ${plain}`,
    `Used ${plain}`,
    'used a tool',
    'used {n} tools',
  ];
  // The title of the call stands in when none of these inputs has text.
  const target =
    text('filePath', 'path', 'command', 'pattern', 'query', 'url', 'description') || (state.title ?? '');
  // What follows the verb: nothing for unknown tools and questions, the first line of a command's
  // description or of the command itself, the bare name for files and folders, and the whole
  // target for the rest.
  const detail =
    kind === 'other' || kind === 'question'
      ? ''
      : kind === 'bash'
        ? text('description', 'command').split('\n')[0]!
        : ['read', 'edit', 'write', 'list'].includes(kind)
          ? shortName(target)
          : target;
  // Empty pieces are dropped, so a command with its empty verb yields `npm test` without a leading
  // space.
  const say = (verb: string) => [verb, detail].filter(Boolean).join(' ');
  // A failed read becomes "Failed: read rates.ts". Commands have no verb to put in lower case and
  // take the detail directly.
  const failed = kind === 'bash' ? `Failed: ${detail}` : say(`Failed: ${done.toLowerCase()}`);
  return {
    kind,
    status,
    label: status === 'completed' ? say(done) : status === 'error' ? failed : say(running),
    target,
    counted: true,
    now: say(running),
    done: status === 'error' ? failed : say(done),
    phrase: count => (count === 1 ? one : many.replace('{n}', String(count))),
  };
}

/**
 * Used for a whole run and again for each of its segments, so both follow the same rules.
 */
function summarize(id: string, parts: RunPart[]): RunSummary {
  const all = parts.map(describe);
  const tools = all.filter(each => each.counted);
  // Patches are described only when there is nothing else. Beside tool calls they would repeat
  // edits already mentioned.
  const described = tools.length > 0 ? tools : all;
  const failed = tools.filter(each => each.status === 'error').length;
  // The latest unfinished call, since several may be running at once.
  const live = tools.findLast(each => each.status === 'pending' || each.status === 'running');
  // A map keeps the order of insertion, so the phrases come in the order in which each kind first
  // appeared.
  const kinds = new Map<ActivityKind, Description[]>();
  for (const each of described) kinds.set(each.kind, [...(kinds.get(each.kind) ?? []), each]);
  // Two reads and one command give "read 2 files, ran a command", and the first letter is
  // capitalised below. More than three kinds are too long to list and become "Used 5 tools". An
  // unfinished call sets the tone to `running` even when others have failed.
  const phrases = [...kinds.values()].map(same => same[0]!.phrase(same.length)).join(', ');
  return {
    id,
    label:
      described.length === 1
        ? described[0]!.done
        : kinds.size > 3
          ? `Used ${tools.length} tools`
          : phrases.charAt(0).toUpperCase() + phrases.slice(1),
    calls: tools.length,
    failed,
    tone: live ? 'running' : failed > 0 ? 'warn' : 'ok',
    live: live ? { kind: live.kind, label: live.now } : null,
  };
}

/**
 * Named after its first part and owned by the message that part is in, so the id stays the same
 * while the run grows.
 */
interface Run {
  id: string;
  ownerMessageId: string;
  segments: { id: string; parts: RunPart[] }[];
}

/**
 * Whether a message shows anything: a file, or text that is not blank, synthetic or ignored.
 */
const draws = (message: Message): boolean =>
  message.parts.some(
    part =>
      part.type === 'file' ||
      (part.type === 'text' && !part.synthetic && !part.ignored && part.text.trim() !== ''),
  );

/** Finds the runs: tool work that nothing visible interrupts. Thinking only divides a run. */
function findRuns(messages: Message[]) {
  const runs = new Map<string, Run>();
  const memberships = new Map<string, { run: Run; segmentId: string }>();
  // Both variables outlive the loop over one message, so a run can stretch across several
  // assistant messages.
  let open: Run | null = null;
  let divided = false;
  for (const message of messages) {
    if (message.info.role === 'user') {
      // A user message without visible content, such as a purely synthetic one, does not end the
      // run.
      if (draws(message)) open = null;
      continue;
    }
    for (const part of message.parts) {
      // Blank thinking divides nothing. The flag only takes effect when another tool call follows,
      // so thinking at the end leaves no empty segment.
      if (part.type === 'reasoning') divided ||= part.text.trim() !== '';
      else if (isTool(part) && part.tool === 'todowrite') continue;
      else if (isTool(part) || part.type === 'patch') {
        if (!open) {
          open = { id: part.id, ownerMessageId: message.info.id, segments: [] };
          runs.set(open.id, open);
        }
        // Call, thinking, call gives two segments; two calls in a row share one. The first call
        // always needs a segment, whatever the flag says.
        if (divided || open.segments.length === 0) open.segments.push({ id: part.id, parts: [] });
        divided = false;
        const segment = open.segments.at(-1)!;
        segment.parts.push(part);
        memberships.set(part.id, { run: open, segmentId: segment.id });
      } else if (part.type !== 'step-start' && part.type !== 'step-finish') {
        // Blank text is invisible and leaves the run open. Any other part that reaches this line
        // closes it.
        if (part.type !== 'text' || part.text.trim() !== '') open = null;
      }
      // Thinking outside a run must not count as a division of the next one.
      if (!open) divided = false;
    }
  }
  return { runs, memberships };
}

/**
 * Segments are listed only when there are at least two, as a single one would repeat the run's own
 * summary.
 */
function viewOf(run: Run, rev: RunView['rev']): RunView {
  const parts = run.segments.flatMap(segment => segment.parts);
  return {
    ...summarize(run.id, parts),
    ownerMessageId: run.ownerMessageId,
    rev,
    ...(run.segments.length > 1 && { segments: run.segments.map(({ id, parts }) => summarize(id, parts)) }),
  };
}

/**
 * Groups the replies between two openers into a turn and files its figures under the id of the
 * last reply.
 */
function findTurns(messages: Message[], running: boolean): Map<string, TurnView> {
  const turns = new Map<string, TurnView>();
  // The opening message is not itself a reply, so its time and tokens stay out of the turn.
  const opens = ({ info, parts }: Message) =>
    info.role === 'user' || parts.some(part => part.type === 'background-result');
  // Null until the first opener, so replies that come before it, as in a partial transcript, form
  // no turn.
  let replies: Message[] | null = null;
  const end = (isLast: boolean) => {
    const first = replies?.[0];
    const last = replies?.at(-1);
    // No turn without replies, without a completion time on the last one, or for the final group
    // while the session still works.
    if (!first || !last?.info.time?.completed || (isLast && running)) return;
    // From the creation of the first reply to the completion of the last: 1,000 to 4,500 gives
    // 3,500 ms. Without a creation time the difference is 0, which is reported as null.
    const took = last.info.time.completed - (first.info.time?.created ?? last.info.time.completed);
    const tokens = replies!.reduce(
      (sum, { info }) => sum + (info.tokens?.output ?? 0) + (info.tokens?.reasoning ?? 0),
      0,
    );
    turns.set(last.info.id, {
      durationMs: took > 0 ? took : null,
      tokens: tokens > 0 ? tokens : null,
      verbSeedId: first.info.id,
    });
  };
  for (const message of messages) {
    if (opens(message)) {
      // The previous group has to be closed before its replies are replaced.
      end(false);
      replies = [];
    } else replies?.push(message);
  }
  end(true);
  return turns;
}

export function truncationOf({ info, parts }: Message): TruncationInfo | undefined {
  if (info.role !== 'assistant') return;
  // The last step knows best why the reply stopped; the message's own value is used when no step
  // gives a reason.
  const reason = parts.findLast(part => part.type === 'step-finish')?.reason ?? info.finish;
  // A full context is settled first, and reasons other than the two length limits mean no
  // truncation. With a step reason of `length`, a message that finished with `tool-calls` was cut
  // off within a call; otherwise it simply reached the output limit.
  const kind =
    reason === 'model_context_window_exceeded'
      ? 'context-wall'
      : reason !== 'length' && reason !== 'max_tokens'
        ? undefined
        : info.finish === 'tool-calls'
          ? 'tool-cutoff'
          : 'output-cap';
  return kind && { kind, ...TRUNCATION[kind] };
}

/**
 * Reads "Displayed /tmp/a.png (image/png 48x32, 90 bytes) in the transcript." as path, type,
 * width, height and size. The dimensions may be missing.
 */
const SHOWN = /^Displayed (.+) \((\S+)(?: (\d+)x(\d+))?, (\d+) bytes\) in the transcript\.$/;

/**
 * Pairs each shown file with the announcement that carries the same handle. The entry then belongs
 * to the message that announced it, even if a later one showed it.
 */
function findMedia(messages: Message[]): Map<string, CanonicalMediaEntry[]> {
  const announced = new Map<string, { owner: string; input: Record<string, unknown> }>();
  const byMessage = new Map<string, CanonicalMediaEntry[]>();
  for (const { info, parts } of messages) {
    for (const part of parts) {
      if (!isTool(part) || part.state.status !== 'completed') continue;
      const { input = {}, output = '' } = part.state;
      if (part.tool === 'media_begin') {
        const handle = /Handle: ([0-9a-f]+)/i.exec(output)?.[1];
        if (handle) announced.set(handle, { owner: info.id, input });
      }
      // For another tool or an output that does not match, the empty array leaves every name
      // undefined and the next line moves on.
      const [, path, mime, width, height, size] = (part.tool === 'media_show' && SHOWN.exec(output)) || [];
      if (!path || !mime) continue;
      const handle = typeof input.handle === 'string' ? input.handle : null;
      // Without a handle this looks up the empty string, which is never a key because the pattern
      // above demands at least one digit.
      const begun = announced.get(handle ?? '');
      const number = (key: string, own?: string) => {
        // After an announcement only its input counts, even where the output has dimensions.
        // Otherwise the text of the output is converted; a missing number becomes NaN, fails the
        // comparison and ends as null.
        const value = begun ? begun.input[key] : Number(own);
        return typeof value === 'number' && value > 0 ? value : null;
      };
      const owner = begun?.owner ?? info.id;
      const entry: CanonicalMediaEntry = {
        id: handle ? `media:h:${handle}` : `media:s:${info.id}:${path}`,
        kind: mime.startsWith('video/') ? 'video' : 'image',
        path,
        mime,
        width: number('width', width),
        height: number('height', height),
        aspectRatio: number('aspectRatio'),
        count: number('count'),
        size: Number(size),
        title: String(input.title ?? begun?.input.title ?? '') || null,
        handle,
      };
      // Showing the same id again replaces the earlier entry and moves it to the end. Without a
      // handle the id contains message and path, so the same file in another message stays
      // separate.
      byMessage.set(owner, [...(byMessage.get(owner) ?? []).filter(({ id }) => id !== entry.id), entry]);
    }
  }
  return byMessage;
}

/**
 * Covers attached images and videos that are files on the box. Other types and other kinds of URL,
 * such as embedded data, get no media view.
 */
function mediaOf(part: Part) {
  const kind = part.type === 'file' && /^(image|video)\//.exec(part.mime)?.[1];
  if (part.type !== 'file' || !kind || !part.url.startsWith('file://')) return;
  return { kind: kind as 'image' | 'video', path: part.url.slice('file://'.length) };
}

/**
 * Works on copies and leaves the given messages as they are. Runs, turns and media are found first
 * across the messages, then handed out to the parts and messages they belong to.
 */
export function annotateView(messages: Message[], options: ViewOptions = {}): Message[] {
  const { running = false, ledger, single = false, runContext = messages } = options;
  // Runs are sought in the wider context, so a message read alone still names the whole run. Turns
  // and media come only from the messages asked for.
  const { runs, memberships } = findRuns(runContext);
  const turns = findTurns(messages, running);
  const media = findMedia(messages);
  const stamp = { epoch: ledger?.epoch ?? '', gen: ledger?.gen ?? 1, seq: 0 };
  const views = new Map<string, RunView>();
  // The ledger's view wins over one computed here, and the first result is kept, so every mention
  // of a run in this call agrees. The id is always known, since it comes from the same search.
  const viewById = (id: string): RunView => {
    const view = views.get(id) ?? ledger?.runView(id) ?? viewOf(runs.get(id)!, stamp);
    views.set(id, view);
    return view;
  };
  const placed = new Set<string>();

  return messages.map(message => {
    const touched = new Set<string>();
    const parts = message.parts.map(part => {
      const member = memberships.get(part.id);
      const shown = mediaOf(part);
      // Media parts are never members of a run, so they can return early.
      if (shown) return { ...part, view: { ...part.view, media: shown } };
      if (!member || (part.type !== 'tool' && part.type !== 'patch')) return part;
      touched.add(member.run.id);
      const { kind, status, label, target, counted } = describe(part);
      return {
        ...part,
        view: {
          ...part.view,
          activity: { kind, status, label, target, counted },
          runId: member.run.id,
          ...(member.run.segments.length > 1 && { segmentId: member.segmentId }),
          gen: stamp.gen,
        },
      };
    });
    const ownRuns = [...touched].map((id): RunView | RunRef => {
      const view = viewById(id);
      // The first message that touches a run carries its full view and later ones only a reference
      // with the revision. A message read on its own gets the full view, since its reader has no
      // earlier one to refer to.
      if (!single && placed.has(id)) return { id, rev: view.rev, ref: true };
      placed.add(id);
      return view;
    });
    const turn = turns.get(message.info.id);
    const truncation = truncationOf(message);
    const shown = media.get(message.info.id);
    const view: MessageView = {
      ...(ownRuns.length > 0 && { runs: ownRuns }),
      ...(turn && { turn }),
      ...(truncation && { truncation }),
      ...(shown && { media: shown }),
    };
    // A message with nothing to add gets no empty `view`.
    return { ...message, parts, ...(Object.keys(view).length > 0 && { view }) };
  });
}

/** The runs of the given messages as they stand, without stamps. */
export const runsOf = (messages: Message[]): RunView[] =>
  [...findRuns(messages).runs.values()].map(run => viewOf(run, { epoch: '', gen: 1, seq: 0 }));
