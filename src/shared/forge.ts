/** What the box tells of the code forge: repositories, pull requests, checks, reviews and the work inbox. */

export type ForgeKind = 'github' | 'gitlab';

export interface DeviceGrant {
  grantId: string;
  userCode: string;
  verificationUri: string;
  /** Seconds. */
  expiresIn: number;
  /** Seconds. */
  pollInterval: number;
}

export interface ForgeRepo {
  owner: string;
  name: string;
  fullName: string;
  description?: string;
  /** Milliseconds since the epoch. */
  pushedAt?: number;
  cloneUrl: string;
}

export interface CloneStatus {
  done: boolean;
  ok?: boolean;
  dest?: string;
  percent?: number;
  bytes?: number;
  /** Why it failed, for the user. */
  message?: string;
  /** Why it failed, as git told it. */
  error?: string;
}

export interface PullRequest {
  number: number;
  title: string;
  state: string;
  headRef: string;
  baseRef: string;
  reviewers: string[];
  unresolvedThreads: number;
  url: string;
  headSha: string;
}

export interface ForgeCheck {
  name: string;
  status?: string | null;
  conclusion?: string | null;
  /** None counts as running. */
  tone?: string | null;
  url?: string | null;
}

/** The box's judgement of a folder's branch. The page only shows it. */
export interface ForgeView {
  /** With "none" the branch has no panel. */
  panel: string;
  ship?: { state: string; copy?: string };
  merge?: { can: boolean; reason?: string | null; mergeable?: { text: string; tone: string } };
  checks?: {
    chip?: { label: string; tone: string } | null;
    failuresPrompt?: string | null;
    logsUrl?: string | null;
  };
}

export interface ForgePullRequestResult {
  pr: PullRequest | null;
  checks: ForgeCheck[];
  branch: string | null;
  base: string | null;
  aheadCount: number;
  /** Older boxes send none. */
  view?: ForgeView | null;
  /** "no_forge", "not_connected", … */
  error?: string;
}

export interface ShipProposal {
  head: string;
  base: string;
  fileCount: number;
  title: string;
  body: string;
}

/** A pull request by its number, or that of a folder's branch. */
export type ReviewTarget = { repoKey: string; number: number } | { cwd: string };

/** Goes back to the box as it came. */
export interface LineAnchor {
  path: string;
  line: number;
  side: string;
}

export interface DiffRow {
  /** "hunk", "added" or "removed"; anything else is context. */
  kind: string;
  text: string;
  oldLine?: number;
  newLine?: number;
  /** Only where a comment may stand. */
  anchor?: LineAnchor;
}

export interface DiffFile {
  path: string;
  added: number;
  removed: number;
  /** Too large to draw. */
  truncated: boolean;
  rowCount: number;
  rows: DiffRow[];
}

/** Its numbers index the files of the same reply, and their rows. */
export type NotePlacement =
  { at: 'row'; file: number; row: number } | { at: 'file'; file: number } | { at: 'unplaced' };

export interface ReviewThread {
  id: string;
  resolved: boolean;
  comments: { author: string; body: string }[];
  placement?: NotePlacement;
}

export interface DraftComment {
  id: string;
  body: string;
  placement?: NotePlacement;
}

export type ReviewVerdict = 'approved' | 'changes_requested' | 'commented';

/** The user's pending review, which the box holds. */
export interface ReviewDraft {
  comments: DraftComment[];
  verdict?: ReviewVerdict;
  headSha: string;
  /** The branch has moved since the comments were written. */
  stale: boolean;
}

export type DraftChange =
  | { op: 'add'; comment: LineAnchor & { body: string } }
  | { op: 'delete'; comment: { id: string } }
  | { op: 'set-verdict'; verdict: ReviewVerdict };

export interface ForgeDiffResult {
  /** Older boxes send none. */
  files?: DiffFile[];
  threads?: ReviewThread[];
  draft?: ReviewDraft | null;
  /** The forge didn't answer: this is the last that the box knows. */
  stale?: boolean;
  parseFailed?: boolean;
  error?: string;
  message?: string;
}

export interface ForgeInboxItem {
  /** "pr", or else an issue. */
  kind: string;
  repoKey: string;
  repoName?: string;
  number: number;
  title: string;
  identifier: string;
  secondary: string;
  /** Older boxes send none. */
  label?: string;
  url: string;
  updatedAt: number;
  tone?: string;
  /** A checkout of the repository on the box. */
  localPath?: string;
  branchName?: string;
  /** A prompt to begin with. */
  seed?: string;
}

export interface ForgeInboxResult {
  items?: ForgeInboxItem[];
  error?: string;
}
