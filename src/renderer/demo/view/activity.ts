/** How one tool call is told, while it works and after, and how several are summed up in one line. */
import type {
  ActivityKind,
  ActivityStatus,
  ActivityView,
  PatchPart,
  ToolPart,
  ToolState,
} from '../../../shared/transcript.ts';
import { listOf, recordOf } from '../../rules/values.ts';
import type { GroupSummary } from '../../stream/layout-blocks.ts';

/** What runs are made of. */
export type RunPart = ToolPart | PatchPart;

/**
 * Carries all three wordings beside the chosen label, because a summary picks by other rules than
 * a single call does.
 */
interface ActivityDescription extends ActivityView {
  running: string;
  done: string;
  failed: string;
}

/**
 * Both limits include the ellipsis.
 */
const BASH_DETAIL_MAX = 60;
const DELEGATE_NAME_MAX = 60;
/** A summary that would name more kinds than these counts the calls instead. */
const MAX_SUMMARY_CATEGORIES = 3;

type ToolKind = Exclude<ActivityKind, 'patch'>;

/**
 * Looked up in lower case. A Map, so that a tool called "constructor" finds nothing and becomes
 * "other".
 */
const KIND_OF_TOOL = new Map<string, ToolKind>([
  ['read', 'read'],
  ['edit', 'edit'],
  ['multiedit', 'edit'],
  ['apply_patch', 'edit'],
  ['patch', 'edit'],
  ['write', 'write'],
  ['bash', 'bash'],
  ['grep', 'search'],
  ['glob', 'search'],
  ['codesearch', 'search'],
  ['list', 'list'],
  ['ls', 'list'],
  ['webfetch', 'fetch'],
  ['web_fetch', 'fetch'],
  ['websearch', 'websearch'],
  ['web_search', 'websearch'],
  ['task', 'task'],
  ['skill', 'skill'],
  ['question', 'question'],
]);
/**
 * Matches "delegate", "mcp-delegate" and "delegate_delegate" in any case. It is tried before the
 * map above.
 */
const DELEGATE_TOOL_RE = /^(?:mcp[_-])?delegate(?:_delegate)?$/i;

const FILE_KEYS = ['filePath', 'file_path', 'path'];

/** Which inputs say what a call is about; the first with a text counts. */
const SUBJECT_KEYS: Partial<Record<ToolKind, string[]>> = {
  read: FILE_KEYS,
  edit: FILE_KEYS,
  write: FILE_KEYS,
  bash: ['command'],
  search: ['pattern', 'query'],
  list: ['path'],
  fetch: ['url'],
  websearch: ['query'],
  task: ['description'],
  skill: ['name'],
};

type Verbs = readonly [running: string, done: string, failed: string];

/** What stands before a call's detail. A command speaks for itself. */
const VERBS: Record<ToolKind, Verbs> = {
  read: ['Reading', 'Read', 'Failed to read'],
  edit: ['Editing', 'Edited', 'Failed to edit'],
  write: ['Writing', 'Wrote', 'Failed to write'],
  bash: ['', '', 'Failed:'],
  search: ['Searching', 'Searched', 'Failed to search'],
  list: ['Listing', 'Listed', 'Failed to list'],
  fetch: ['Fetching', 'Fetched', 'Failed to fetch'],
  websearch: ['Searching the web', 'Searched the web', 'Failed to search the web'],
  task: ['Running agent', 'Ran agent', 'Agent failed:'],
  skill: ['Loading skill', 'Loaded skill', 'Failed to load skill'],
  question: ['Asking', 'Asked', 'Failed to ask'],
  delegate: ['Running background job', 'Started background job', 'Failed to start background job'],
  other: ['Using', 'Used', 'Failed:'],
};
/**
 * Used when a command has neither description, command nor title, since the verbs for bash are
 * empty and would leave no label.
 */
const UNKNOWN_COMMAND: Verbs = ['Running a command', 'Ran a command', 'Failed to run a command'];

/**
 * Lower case, because they are joined with commas; labelOf raises the first letter of the whole.
 */
const PHRASES: Record<ActivityKind, [one: string, many: string]> = {
  read: ['read a file', 'read {n} files'],
  edit: ['edited a file', 'edited {n} files'],
  write: ['wrote a file', 'wrote {n} files'],
  bash: ['ran a command', 'ran {n} commands'],
  search: ['searched code', 'ran {n} searches'],
  list: ['listed a directory', 'listed {n} directories'],
  fetch: ['fetched a page', 'fetched {n} pages'],
  websearch: ['searched the web', 'searched the web {n} times'],
  task: ['ran an agent', 'ran {n} agents'],
  skill: ['loaded a skill', 'loaded {n} skills'],
  question: ['asked a question', 'asked {n} questions'],
  delegate: ['started a background job', 'started {n} background jobs'],
  patch: ['saved a change', 'saved {n} changes'],
  other: ['used a tool', 'used {n} tools'],
};

/**
 * Anything that is no string becomes empty, and so does a blank one. The fallbacks below rely on
 * that.
 */
const str = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
const first = (...values: (string | undefined)[]): string => values.find(Boolean) ?? '';
/**
 * An empty verb or detail leaves no stray space.
 */
const withDetail = (verb: string, detail: string): string => [verb, detail].filter(Boolean).join(' ');
const firstLine = (text: string): string => text.split(/[\n\u2028\u2029]/, 1)[0]!.trim();

/** Agents name files of any system, so either slash counts. */
const basename = (path: string): string => path.replace(/[/\\]+$/, '').replace(/^.*[/\\]/s, '');

const hostOf = (url: string): string => (URL.canParse(url) && new URL(url).host) || url;

/**
 * Cuts to one less than max to make room for the ellipsis, and drops a space left before it.
 */
const clip = (text: string, max: number): string =>
  text.length <= max ? text : `${text.slice(0, max - 1).trimEnd()}…`;

/**
 * "mcp_github_create-issue" becomes "github create issue". A name made of separators alone is kept
 * as it is.
 */
const humanizeToolName = (tool: string): string =>
  tool
    .replace(/^mcp[_-]/i, '')
    .split(/[_-]+/)
    .filter(Boolean)
    .join(' ') || tool;

/** The name that the box gave the job, else the first line of what the job is to do. */
function delegateJobName(state: ToolState): string {
  // The first that is a string counts, even an empty one.
  const output = [state.output, recordOf(state.metadata).output].find(text => typeof text === 'string');
  // Quotes inside the name are kept, because the match ends only where a quote is followed by an
  // id in brackets.
  const given = /job "(.*?)" \(id [0-9a-f]+\)/.exec(str(output))?.[1]?.trim();
  const { description, prompt } = recordOf(state.input);
  return clip(first(given, firstLine(str(description)), firstLine(str(prompt))), DELEGATE_NAME_MAX);
}

/**
 * A missing or unknown status counts as pending, and is thus told in the running form.
 */
const normalizeToolStatus = (status: unknown): ActivityStatus =>
  status === 'completed' || status === 'error' || status === 'running' ? status : 'pending';

export function describeTool(part: ToolPart): ActivityDescription {
  const tool = part.tool || 'tool';
  const isDelegate = DELEGATE_TOOL_RE.test(tool);
  // Tools that neither the pattern nor the map knows are told by their own name.
  const kind = isDelegate ? 'delegate' : (KIND_OF_TOOL.get(tool.toLowerCase()) ?? 'other');
  const state: ToolState = recordOf(part.state);
  const input = recordOf(state.input);
  const title = str(state.title);
  // Kinds without keys, such as "question" and "other", have an empty subject.
  const subject = first(...(SUBJECT_KEYS[kind] ?? []).map(key => str(input[key])));
  // The target is not clipped and keeps the whole path or URL, unlike the detail in the label.
  const target = first(kind === 'bash' ? firstLine(subject) : subject, title);

  const detailOf = (): string => {
    switch (kind) {
      case 'read':
      case 'edit':
      case 'write':
      case 'list':
        // A path such as "/" has no last part, so the title stands in.
        return first(basename(subject), title);
      case 'fetch':
        return first(hostOf(subject), title);
      case 'bash':
        // A description of the command goes before the command itself.
        return clip(first(str(input.description), target), BASH_DETAIL_MAX);
      case 'websearch':
        // An empty target stays empty, so the label is "Searched the web" without a dangling
        // "for".
        return target && `for ${target}`;
      case 'delegate':
        return delegateJobName(state);
      case 'question':
        return '';
      case 'other':
        return humanizeToolName(tool);
      default:
        return target;
    }
  };
  const detail = detailOf();
  const verbs = kind === 'bash' && !detail ? UNKNOWN_COMMAND : VERBS[kind];
  const [running, done, failed] = verbs.map(verb => withDetail(verb, detail)) as [string, string, string];
  const status = normalizeToolStatus(state.status);
  const label = status === 'completed' ? done : status === 'error' ? failed : running;
  return { kind, status, label, target, counted: true, running, done, failed };
}

/**
 * A patch is told as done from the start, and its failed wording is the same as its done one.
 */
function describePatch(part: PatchPart): ActivityDescription {
  const paths = listOf(part.files);
  // No file at all gives an empty detail, and with it the plain "Saved changes".
  const detail = paths.length > 1 ? `${paths.length} files` : basename(String(paths[0] ?? ''));
  const done = detail ? `Saved changes to ${detail}` : 'Saved changes';
  return {
    kind: 'patch',
    status: 'completed',
    label: done,
    target: paths.filter(path => typeof path === 'string').join(', '),
    counted: false,
    running: withDetail('Saving', detail),
    done,
    failed: done,
  };
}

const describeActivity = (part: RunPart): ActivityDescription =>
  part.type === 'patch' ? describePatch(part) : describeTool(part);

/**
 * Passes on the shared fields alone, without the three wordings.
 */
export function activityView(part: RunPart): ActivityView {
  const { kind, status, label, target, counted } = describeActivity(part);
  return { kind, status, label, target, counted };
}

function phraseOf([kind, count]: [ActivityKind, number]): string {
  const [one, many] = PHRASES[kind];
  return count === 1 ? one : many.replace('{n}', String(count));
}

function labelOf(described: ActivityDescription[]): string {
  const [only, ...others] = described;
  // A lone call keeps its own detail. One still running is told as done here too; summarizeParts
  // gives the running form in live.
  if (only && others.length === 0) return only.status === 'error' ? only.failed : only.done;
  // Kinds keep the order in which they first appear: calls of read, grep, write and read give
  // "Read 2 files, searched code, wrote a file".
  const counts = new Map<ActivityKind, number>();
  for (const { kind } of described) counts.set(kind, (counts.get(kind) ?? 0) + 1);
  // The limit is on kinds, not calls: six calls of four kinds give "Used 6 tools", while four
  // calls of two kinds are named.
  if (counts.size > MAX_SUMMARY_CATEGORIES) return `Used ${described.length} tools`;
  const phrases = [...counts].map(phraseOf).join(', ');
  return phrases.charAt(0).toUpperCase() + phrases.slice(1);
}

export function summarizeParts(parts: RunPart[]): GroupSummary {
  const all = parts.map(describeActivity);
  // Patches are left out of the count, the failures and the tone.
  const tools = all.filter(({ counted }) => counted);
  const failed = tools.filter(({ status }) => status === 'error').length;
  // The latest unfinished call, as several may be under way at once.
  const live = tools.findLast(({ status }) => status === 'pending' || status === 'running');
  // Patches give the label only if there is no tool call. A live call outranks failures in the
  // tone, which turns to "warn" once nothing is running.
  return {
    label: labelOf(tools.length > 0 ? tools : all),
    calls: tools.length,
    failed,
    tone: live ? 'running' : failed > 0 ? 'warn' : 'ok',
    live: live ? { kind: live.kind, label: live.running } : null,
  };
}
