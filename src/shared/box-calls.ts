/**
 * What each box call takes and answers, by name. The client, the page and the simulated box all
 * take their types from here. A record that only passes through to one screen is as loose as the
 * box may be; the screen's own reader narrows it.
 */

import type {
  AccountHealth,
  AccountRowState,
  CustomEndpoint,
  EndpointWrite,
  ModelsSetPriceReply,
  PriceDraft,
  ProviderAuthReply,
  ProviderAuthRequest,
  SeatConnect,
  UnpricedGroup,
  UsageResumeView,
} from './accounts.ts';
import type { BudgetStatus, QuotaPayload } from './background-work.ts';
import type {
  ArtifactsList,
  BoxVersion,
  DelegateApproval,
  DelegateJob,
  DelegateJobForSession,
  PermissionRule,
  PluginRegistryRow,
  ProgressRecord,
  ProviderView,
  SecretInput,
  SecretMeta,
  SecretPatch,
  SecretSessionInfo,
  ServerChangelog,
  ServerUpdateCheck,
  SessionSeat,
  UsageAlertsList,
  UsageSnapshot,
  UsageStoppedList,
  VoiceNote,
  WebhookMeta,
} from './box-services.ts';
import type { CatalogueEntry } from './catalogue.ts';
import type {
  AgentInfo,
  CachePayload,
  ContextPayload,
  Delivery,
  EngineSession,
  InboxSnapshot,
  ModelPrefs,
  ModelSelection,
  ModelsPickerResult,
  PermissionRequest,
  PromptAttachment,
  PromptRequest,
  ProviderModel,
  QuestionRequest,
  SearchReply,
  SlashCommand,
} from './chat.ts';
import type { AppConfig, ModelRef } from './config.ts';
import type { CtoConversationState, CtoSubmitInput } from './cto.ts';
import type { OpencodeReference, ReferenceUpsert } from './extensions.ts';
import type {
  CloneStatus,
  DeviceGrant,
  DraftChange,
  ForgeDiffResult,
  ForgeInboxResult,
  ForgePullRequestResult,
  ForgeRepo,
  PullRequest,
  ReviewDraft,
  ReviewTarget,
  ReviewVerdict,
  ShipProposal,
} from './forge.ts';
import type { HandoffMode, HandoffRecord, HandoffSessionInfo } from './handoff.ts';
import type {
  KnowledgeChangesPage,
  KnowledgePatch,
  KnowledgeSettings,
  KnowledgeUndoReply,
} from './knowledge.ts';
import type {
  ConsumptionRange,
  ConsumptionSeries,
  Declaration,
  Endpoint,
  History,
  LedgerView,
  ModelOverride,
  ModelsDeclareReply,
  ModelsTableResult,
  ModelsWriteReply,
  OptimizerSummary,
  RoutingQuestion,
  SummaryCandidate,
  SummaryModelStatus,
  UnidentifiedList,
} from './models.ts';
import type {
  ConvertPreview,
  MoveToChatTarget,
  Routine,
  RoutineDetail,
  RoutineFollowup,
  RoutineInput,
  RoutineQuery,
  RoutineRun,
  RoutineRunDetail,
  RoutinesSummary,
  ScheduledJob,
} from './routines.ts';
import type { Message } from './transcript.ts';
import type { Project, SyncPayload, WindowStatusRollup } from './workspace.ts';

/** A record that nothing here looks into, or that its reader has yet to narrow. */
export type Loose = Record<string, unknown>;

/** A write that can fail in an expected way. `message` is a sentence for the user. */
export type Outcome<Done = unknown> = ({ ok: true } & Done) | { ok: false; error: string; message?: string };

/**
 * One of two possible answers to `tmux:new-session` and `tmux:new-window`; the other is a bare
 * project list. A reader has to rule out the array before it takes `sessionId` from here.
 */
export interface CreatedSession {
  name: string;
  sessionId: string;
  windowIndex: number;
  projects: Project[];
}

/**
 * One request serves both the first try and the answer to a question. When the reply holds
 * `needsConfirm`, the caller sends the request again with `dirtyWorktree` set.
 */
export interface CloseRequest {
  project: string;
  /** Missing: the whole project. */
  windowIndex?: number;
  /**
   * Left out until the user has chosen, since a value here already answers the question that the
   * box would put.
   */
  dirtyWorktree?: 'keep' | 'remove';
  /** What the client believes the window holds. */
  expect?: { opencodeSessionId: string | null; worktreePath: string | null };
  deleteConversation?: boolean;
}

/**
 * The box supplies all the wording. The two labels stand for the two values of `dirtyWorktree`:
 * `keepLabel` for "keep", `removeLabel` for "remove".
 */
export interface DirtyWorktreeQuestion {
  title: string;
  body: string;
  path: string;
  keepLabel: string;
  removeLabel: string;
}

/**
 * A false `ok` covers two cases. The `needsConfirm?: undefined` in the last one lets a reader test
 * that field on either, and a falsy result narrows the reply to the one with `error`. Without it
 * the test would not compile.
 */
export type CloseReply =
  | { ok: true; notice?: string; warnings?: string[] }
  | { ok: false; needsConfirm: DirtyWorktreeQuestion }
  | { ok: false; needsConfirm?: undefined; error: string };

/**
 * `ok` is a plain boolean here, so testing it narrows nothing: `abs` and `kind` may still be
 * undefined to the compiler after `ok` is true, and a reader has to check the fields that it uses.
 */
export interface ResolvedPath {
  input: string;
  ok: boolean;
  kind?: 'file' | 'dir';
  abs?: string;
  size?: number;
  mtimeMs?: number;
  reason?: string;
}

/**
 * A flag's effective setting is `value ?? default`. With `||`, a stored `false` over a default of
 * `true` would come out as `true`, and the user's choice would be lost. `launchers:set-flag`
 * addresses a flag by this `id` and the flag's `key`, and answers with the whole row.
 */
export interface LauncherRow {
  id: string;
  label: string;
  /** A box that can't keep launch options sends no `value`. */
  flags: { key: string; label: string; type: string; default: boolean; value?: boolean }[];
}

/**
 * The caller picks `sessionKey`; the reply to `pty:spawn` is `unknown`, so no key can be learnt
 * from it. Writing, resizing and killing take the same key as their first argument.
 */
export interface PtySpawn {
  /** Names the pty on the box, in every call and event. */
  sessionKey: string;
  cwd: string;
  /**
   * The size to start with; `pty:resize` changes it later. There the two are positional numbers,
   * columns first, so a swapped pair would compile.
   */
  cols: number;
  rows: number;
  /** What runs in it instead of a plain shell. */
  launcher?: { id: string; flags: Record<string, boolean> };
  /** "<project>:<window index>" for a window without a chat. */
  tmuxTarget?: string;
}

export interface FolderEntry {
  abs: string;
  name: string;
  kind: 'file' | 'dir';
  /** By git. */
  ignored?: boolean;
  hidden?: boolean;
}

/**
 * The signatures are only a notation: the parameters give a call's arguments and the return type
 * its reply. They are written without promises, which the API types add around the reply. An
 * `unknown` reply is one that the caller can't use without narrowing it.
 */
interface WorkspaceCalls {
  'config:get': () => AppConfig;
  'config:update': (patch: Partial<AppConfig>) => AppConfig;
  'sync:snapshot': (cursor: { sinceSeq?: number; sinceGen?: string }) => SyncPayload;

  'tmux:new-session': (input: {
    /**
     * Only a hint: the name to go on with is the `name` in the reply, where the reply is a
     * `CreatedSession`.
     */
    nameHint: string;
    cwd: string;
    windowName: string;
    /**
     * The literal type leaves no way to ask for a window without a chat through this call.
     */
    chatMode: true;
    createDir?: boolean;
    forgeIssue?: { repoKey: string; number: number };
  }) => CreatedSession | Project[];
  'tmux:new-window': (input: {
    sessionName: string;
    windowName: string;
    cwd: string;
    chatMode: true;
    worktreePath?: string;
  }) => CreatedSession | Project[];
  'tmux:rename-session': (input: {
    oldName: string;
    newName: string;
    /**
     * Required, yet the reply may still be a project list, so a caller must tell the two apart
     * before it reads `name`.
     */
    returnName: true;
  }) => { name: string } | Project[];
  'tmux:rename-window': (input: { sessionName: string; windowIndex: number; newName: string }) => unknown;
  'tmux:select-window': (input: { sessionName: string; windowIndex: number }) => unknown;
  'tmux:kill-session': (sessionName: string) => unknown;
  'tmux:kill-window': (input: Loose) => unknown;
  'tmux:restore-preview': () => {
    available: boolean;
    restorable: number;
    capturedAt: number | null;
    ops: { tmuxSession: string }[];
    skipped: { tmuxSession: string }[];
  };
  'tmux:restore-topology': () => Outcome<{ message?: string }>;
  'tmux:config-status': () => unknown;
  'tmux:setup-config': () => unknown;
  'tmux:restore-config': () => unknown;

  'sessions:propose-name': (input: { kind: 'scratch'; hint: string; root: string }) => {
    /**
     * Has the form that `project:create-scratch` takes, together with the same `root`. That call
     * answers with a `name` of its own, which is the one to use from then on.
     */
    name: string;
    hint: string;
  };
  'sessions:close-preview': (input: { project: string; windowIndex?: number }) => {
    /**
     * The question is about the same target as the later `sessions:close` only if both get the
     * same `project` and `windowIndex`. Leaving the index out of one of them would ask about a
     * window and close a project, or the reverse.
     */
    title: string;
    body: string;
    confirmLabel: string;
  };
  'sessions:close': (input: CloseRequest) => CloseReply;
  'sessions:materialize': (input: {
    /**
     * Success carries no `ok`, so reading `reply.ok` straight away does not compile. Narrow with
     * `'ok' in reply` first.
     */
    sessionId: string;
  }) => { project: string; windowIndex: number } | { ok: false; message: string };
  'sessions:window-status': () => Record<string, WindowStatusRollup>;
  'project:meta:delete': (tmuxSession: string) => unknown;
  'project:create-scratch': (input: { root: string; name: string }) => { path: string; name: string };

  'git:list-worktrees': (cwd: string) => { path: string; branch: string }[];
  'git:add-worktree': (input: { cwd: string; name: string }) => { path: string };
  'git:remove-worktree': (input: Loose) => unknown;

  'fs:list-dirs': (partial: string) => {
    dir: string;
    entries: { name: string; path: string; hidden: boolean }[];
  };
  'fs:list': (input: { dir: string }) =>
    | {
        /**
         * When `truncated` is true, `entries` is incomplete, so a count shown to the user has to
         * come from `total` and not from `entries.length`.
         */
        ok: true;
        entries: FolderEntry[];
        truncated: boolean;
        total: number;
      }
    | { ok: false; reason: string };
  'fs:resolve-paths': (input: { base: string; paths: string[] }) => { results: ResolvedPath[] };
  'fs:git-status': (input: {
    root: string;
  }) => { ok: true; changes: Record<string, string> } | { ok: false; reason?: string };

  'clipboard:write-text': (text: string) => unknown;
  'clipboard:read-image': () => unknown;
  'upload:files': (input: { projectName: string; localPaths: string[] }) => string[];

  'pty:spawn': (input: PtySpawn) => unknown;
  'pty:write': (sessionKey: string, data: string) => unknown;
  'pty:resize': (sessionKey: string, cols: number, rows: number) => unknown;
  'pty:kill': (sessionKey: string) => unknown;

  'launchers:list': () => LauncherRow[];
  'launchers:set-flag': (input: { id: string; key: string; value: boolean }) => LauncherRow;
  'auth:pair': () =>
    | { ok: true; pairingCode: string; boxId: string; expiresAt: string }
    | { ok: false; error: string };
}

/** A git repository that the box has found in its user's folders. */
export interface ProbedRepo {
  path: string;
  name: string;
  branch?: string;
  /** A repository without a remote has none. */
  originUrl?: string;
  /** Milliseconds since the epoch. */
  lastCommitAt?: number;
}

/**
 * Two jobs here outlast a single call. A device sign-in starts with `forge:device-start` and is
 * then polled or cancelled by its `grantId`; a clone starts with `forge:clone-start` and is
 * followed or cancelled by its `id`. The caller has to keep that id for as long as the job runs.
 */
interface ForgeCalls {
  'forge:probe': () => {
    repos?: ProbedRepo[];
    cli?: { authenticated: boolean; login?: string } | null;
    homeDir?: string;
    /** The folder for new workspaces. */
    proposedRoot?: string;
  };
  'forge:status': (input?: { validate: true }) => {
    /**
     * `connected` is always told, `valid` is optional. A missing `valid` says nothing either way,
     * so a refused sign-in has to be tested as `valid === false`, not as `!valid`.
     */
    connected: boolean;
    login?: string;
    valid?: boolean;
    secondary?: string;
  };
  'forge:pull-request': (input: { cwd: string }) => ForgePullRequestResult;
  'forge:diff': (target: ReviewTarget) => ForgeDiffResult;
  'forge:inbox': () => ForgeInboxResult;
  'forge:ship-preview': (input: {
    cwd: string;
    model?: ModelRef;
    sessionId?: string;
  }) => Outcome<ShipProposal>;
  'forge:ship': (input: {
    /**
     * The text is passed in full, and nothing here refers back to a preview. What the caller sends
     * is what counts, even if `forge:ship-preview` proposed something else.
     */
    cwd: string;
    title: string;
    body: string;
  }) => Outcome<{ pr: PullRequest; url?: string }>;
  'forge:merge': (input: { cwd: string; number: number; method: 'merge'; sha: string }) => Outcome;
  'forge:rules-list': () => { repoKey: string; valid: boolean; ruleCount?: number; error?: string }[];
  'forge:disconnect': () => { ok: boolean; error?: string };
  'forge:draft-get': (target: ReviewTarget) => unknown;
  'forge:draft-comment': (input: ReviewTarget & DraftChange) => Outcome<{ draft?: ReviewDraft | null }>;
  'forge:draft-submit': (input: ReviewTarget & { verdict?: ReviewVerdict }) => Outcome;
  'forge:thread-reply': (input: ReviewTarget & { threadId: string; body: string }) => Outcome;
  'forge:device-start': () => {
    /**
     * The three fields are independent to the compiler, and an empty object would fit as well.
     * `notConfigured` and `connected` are either `true` or missing, so their presence is the
     * signal; `grant` has to be checked before polling can begin.
     */
    notConfigured?: true;
    connected?: true;
    grant?: DeviceGrant;
  };
  'forge:device-poll': (input: { grantId: string }) => {
    /**
     * Only "pending" calls for another poll; the other three end the sign-in. `pollInterval` may
     * be missing, so a poller needs an interval of its own to fall back on.
     */
    status: 'pending' | 'done' | 'expired' | 'error';
    pollInterval?: number;
    error?: string;
  };
  'forge:device-cancel': (input: { grantId: string }) => unknown;
  'forge:repos': () => { repos?: ForgeRepo[]; needsSignIn?: true; error?: string; message?: string };
  'forge:clone-start': (input: {
    /**
     * The reply has no `ok`. Both variants declare `id` and `message`, one of them as undefined,
     * so either field can be read at once, and finding `id` undefined makes `message` a string.
     */
    url: string;
    root: string;
    name: string;
  }) => { id: string; message?: undefined } | { id?: undefined; message: string };
  'forge:clone-status': (input: { id: string }) => CloneStatus;
  'forge:clone-cancel': (input: { id: string }) => unknown;
}

/**
 * Fetching a single message takes this without `limit`. The `opencode:messages` call requires the
 * object, while the API member `opencodeMessages` lets it be left out, so that member has to
 * supply one.
 */
export interface MessageQuery {
  limit?: number;
  view?: boolean;
}

/**
 * Calls about one chat are addressed by its `sessionId`. Replies to permissions and questions need
 * the `requestId` as well, and go as one object here, whereas the API members take the same values
 * as separate arguments, with `sessionId` last.
 */
interface ChatCalls {
  'opencode:messages': (sessionId: string, query: MessageQuery) => Message[];
  'opencode:message': (
    sessionId: string,
    messageId: string,
    query?: Omit<MessageQuery, 'limit'>,
  ) => Message | null;
  'opencode:context': (sessionId: string) => ContextPayload | null;
  'opencode:cache': (sessionId: string) => CachePayload | null;
  'opencode:open-stream': (sessionId: string) => unknown;
  'opencode:close-stream': (sessionId: string) => unknown;
  'opencode:prompt': (request: PromptRequest) => unknown;
  'opencode:abort': (sessionId: string) => unknown;
  'opencode:inbox': (sessionId: string) => InboxSnapshot;
  'opencode:inbox-cancel': (input: { sessionId: string; id: string; restore: boolean }) => {
    /**
     * A cancel can come too late: "delivered" is an expected outcome and not an error.
     * `restoreText` is optional even when `restore` was set, so check it before putting text back
     * into the input.
     */
    outcome: 'cancelled' | 'delivered' | 'unknown';
    restoreText?: string;
    notice?: string;
    error?: string;
  };
  'opencode:inbox-set-delivery': (input: { sessionId: string; id: string; delivery: Delivery }) => {
    /**
     * A free string, unlike the outcome of a cancel, so the compiler won't catch a misspelt
     * comparison.
     */
    outcome: string;
    notice?: string;
    error?: string;
  };
  'opencode:permissions': (sessionId: string) => PermissionRequest[];
  'opencode:permission-reply': (input: {
    requestId: string;
    reply: 'once' | 'always' | 'reject';
    sessionId: string;
  }) => unknown;
  'opencode:questions': (sessionId: string) => QuestionRequest[];
  'opencode:question-reply': (input: {
    requestId: string;
    /**
     * Turning the request down has its own call, `opencode:question-reject`; an empty list here is
     * still a reply.
     */
    answers: string[][];
    sessionId: string;
  }) => unknown;
  'opencode:question-reject': (input: { requestId: string; sessionId: string }) => unknown;
  'opencode:run-command': (input: {
    /**
     * `arguments` and `attachments` are required: a command without them sends an empty string and
     * an empty array. `background` is `true` or left out, never `false`. The reply may be
     * undefined, so `jobId` can't be read without a check.
     */
    sessionId: string;
    command: string;
    arguments: string;
    attachments: PromptAttachment[];
    delivery?: Delivery;
    model?: ModelSelection;
    agent?: string;
    background?: true;
  }) => { jobId: string } | undefined;

  'opencode:list-sessions': (directory: string) => EngineSession[];
  'opencode:fork-session': (input: {
    /**
     * The chat to copy from. `sessionName` and `windowName` are a different kind of name, though
     * all three are strings. The copy's id comes back as `newSessionId`, not as the `sessionId` of
     * a `CreatedSession`.
     */
    sessionId: string;
    sessionName: string;
    windowName: string;
    cwd: string;
  }) => { newSessionId: string; projects: Project[] };
  'opencode:compact-session': (sessionId: string) => unknown;
  'opencode:clear-session': (input: { sessionName: string; windowIndex: number; cwd: string; title: '' }) => {
    /**
     * Clearing gives the window another session id. Whatever the caller keeps under the old id has
     * to move to this one, or it will go on asking about the former chat.
     */
    newSessionId: string;
  };
  'opencode:session-agent': (sessionId: string) => string | null;
  'opencode:generate-title': (input: { directory: string; instruction: string; sessionId: string }) => string;
  'opencode:create-ephemeral-session': (input: Loose) => unknown;
  'opencode:delete-session-raw': (sessionId: string) => unknown;
  'opencode:vcs-branch': (directory: string) => string | null;
  'opencode:commands': (scope?: { directory: string }) => SlashCommand[];
  'opencode:agents': () => AgentInfo[];
  'opencode:find-files': (input: { query: string; directory: string }) => string[];
  'opencode:references': () => OpencodeReference[];
  'opencode:set-references': (ops: { upsert: ReferenceUpsert[] }) => { ok: boolean; error?: string };
  'opencode:search-messages': (input: {
    /**
     * `scope` has one permitted value, "all", and `primarySessionId` is required nonetheless.
     */
    query: string;
    scope: 'all';
    primarySessionId: string;
  }) => SearchReply;

  'voice:transcribe': (input: { buffer: string; mime: string }) => { text: string };
  /** The peaks travel as base64. */
  'voice:list-notes': (input: { sessionId: string }) => (Omit<VoiceNote, 'peaks'> & { peaks: string })[];
}

/**
 * Models are named in several ways here: by a single `key`, by a provider id with a model id, or
 * by a `ModelRef` or `ModelSelection`. A `key` and a `modelID` are both strings, so the compiler
 * won't notice one passed for the other.
 */
interface ModelCalls {
  'opencode:models': () => ProviderModel[];
  'opencode:default-model': () => ModelRef | null;
  'opencode:model-catalog': () => { supported: boolean; entries?: CatalogueEntry[] };
  'opencode:get-providers': () => CustomEndpoint[];
  'opencode:set-providers': (ops: { upsert?: EndpointWrite[]; remove?: string[] }) => {
    /**
     * Additions and removals travel in the same request. A false `ok` does not oblige the box to
     * send `error`, so the caller needs a sentence of its own for that case.
     */
    ok: boolean;
    error?: string;
  };
  'opencode:discover-models': (
    baseURL: string,
    apiKey: string,
  ) => { ok: true; models: { id: string }[] } | { ok: false; error: string; detail?: string };
  'opencode:get-subagents': () => unknown;
  'opencode:set-subagents': (ops: Loose) => unknown;
  'opencode:sync-subagents': (input: Loose) => unknown;
  'opencode:restart': () => unknown;
  'opencode:set-model-cost': (input: Loose) => unknown;
  'opencode:provider-auth': (request: ProviderAuthRequest) => ProviderAuthReply;
  'claude:login-cancel': (sessionKey: string) => unknown;
  'opencode:claude-cli-status': () => { installed: boolean; path: string | null };

  'routing:choose': (input: RoutingQuestion) => {
    /**
     * `model` is the only field sure to be present. For the optional booleans below, missing is
     * not the same as false: a reply without `incumbentHealthy` does not say that the incumbent is
     * unhealthy.
     */
    kind?: string;
    copy?: unknown;
    excluded?: unknown;
    /**
     * Null is a regular answer, without a model to use, and has to be handled before any field of
     * the selection is read.
     */
    model: ModelSelection | null;
    alternatives?: Endpoint[];
    reason?: string;
    incumbentHealthy?: boolean;
    incumbentStillEligible?: boolean;
    savingsPerTurn?: number;
    rewarmCost?: number;
    trace?: { target?: { eco?: boolean } };
  };
  'ledger:summary': (options?: Loose) => History<LedgerView>;
  'optimizer:summary': () => OptimizerSummary;
  'optimizer:series': (input: { range: ConsumptionRange }) => ConsumptionSeries;
  'optimizer:prices': () => { unpricedByProvider: UnpricedGroup[] };
  'models:table': () => ModelsTableResult;
  'models:picker': () => ModelsPickerResult;
  'models:set-default': (input: { key: string | null }) => ModelsWriteReply;
  'models:set-main': (input: { key: string; on: boolean }) => ModelsWriteReply;
  'models:set-sub': (input: { key: string; on: boolean }) => ModelsWriteReply;
  'models:retry-sub-sync': () => ModelsWriteReply;
  'models:opt-in': (input: { keys: string[] }) => ModelsWriteReply;
  'models:set-override': (input: { key: string; fields: ModelOverride }) => ModelsWriteReply;
  'models:unidentified': () => UnidentifiedList;
  'models:declare': (input: { key: string } & Declaration) => ModelsDeclareReply;
  'models:set-price': (input: {
    /**
     * The draft's prices stay strings, and a refusal can name the one at fault in `field`, such as
     * "cacheRead". On success the reply brings the groups still without a price, in the form that
     * `optimizer:prices` gives, so the list can be renewed without asking again.
     */
    providerID: string;
    modelID: string;
    draft: PriceDraft;
  }) => ModelsSetPriceReply;
  'model-prefs:get': () => ModelPrefs;
  'model-prefs:set': (input: {
    /**
     * The three fields are optional and independent. `selection` may be null as well as missing,
     * and these are different requests, so code that builds the input must not turn one into the
     * other.
     */
    sessionId?: string;
    selection?: ModelSelection | null;
    recents?: ModelSelection[];
  }) => unknown;
  'model-prefs:seed': (input: {
    /**
     * Takes selections for many sessions at once, where `model-prefs:set` takes one. Null is not
     * allowed here, so a session without a selection has to be left out of the record.
     */
    sessions?: Record<string, ModelSelection>;
    recents?: ModelSelection[];
  }) => unknown;
  'summary-model:status': (input: Record<string, never>) => SummaryModelStatus;
  'summary-model:search': (input: { query: string }) => { models: SummaryCandidate[] };
  'summary-model:set': (input: { none: true } | ModelRef) => SummaryModelStatus;
}

/**
 * Success is the bare provider view, without the `ok` of an `Outcome`, so the two are told apart
 * by `error`. Since the view comes back, a caller can renew that provider without listing them all
 * again.
 */
type ProviderReply = ProviderView | { error: string; message?: string };

/**
 * Two sign-in flows run through these calls. A new seat goes from `accounts:add-seat` through
 * `accounts:seat-status` to a confirmation or a cancel, by `seatId`. Signing an existing seat in
 * again goes from `accounts:resign-seat` to its own status and cancel calls, by `flowId`. Both ids
 * are strings, so a mix-up of their values would compile.
 */
interface AccountCalls {
  'accounts:list': (input: Record<string, never>) => { providers: ProviderView[] };
  'accounts:set-mode': (input: { provider: string; mode: ProviderView['mode'] }) => ProviderReply;
  'accounts:set-active': (input: { provider: string; seatId: string }) => ProviderReply;
  'accounts:rename': (input: {
    provider: string;
    /**
     * Says whether `id` belongs to an account or to a seat; nothing in the id's type does.
     */
    kind: 'account' | 'seat';
    id: string;
    label: string;
  }) => ProviderReply;
  'accounts:add-seat': (input: {
    /**
     * The reply's `connect` tells how the sign-in begins. Its `shape` may be missing, which falls
     * under the rule for unlisted shapes: ask for a key.
     */
    provider: string;
    accountId?: string;
    label?: string;
  }) => { seatId: string; connect: SeatConnect } | { error: string; message?: string };
  'accounts:seat-status': (input: { seatId: string }) => {
    /**
     * A free string, and `seat` is optional in whatever state, so the seat's label can't be shown
     * without a check.
     */
    state: string;
    seat?: { id: string; label: string; email?: string };
    error?: string;
    orgName?: string;
    message?: string;
  };
  'accounts:add-seat-confirm': (input: { seatId: string; newAccount: boolean }) => ProviderReply;
  'accounts:cancel-seat': (input: { seatId: string }) => { ok: true };
  'accounts:resign-seat': (input: {
    /**
     * The seat is named only here. The status and cancel calls take the returned `flowId` instead,
     * so the caller has to hold on to both if it wants to relate the result to the seat.
     */
    provider: string;
    seatId: string;
  }) => { flowId: string; connect: SeatConnect } | { error: string; message?: string };
  'accounts:resign-status': (input: { flowId: string }) => {
    /**
     * The seat in this reply has a label but no id, unlike the one from `accounts:seat-status`.
     */
    state: string;
    seat?: { email?: string; label: string };
    message?: string;
  };
  'accounts:resign-cancel': (input: { flowId: string }) => { ok: true };
  'accounts:remove-seat': (input: { provider: string; seatId: string }) => ProviderReply;
  'accounts:session-seat': (input: { sessionId: string }) => SessionSeat | null;
  'accounts:health': () => AccountHealth;
  'accounts:row-states': () => { rows: Record<string, AccountRowState> };
  'accounts:retry': (input: { providerID: string }) => { ok: boolean; message?: string };
  'accounts:endpoint-probe': (input: { endpointKey: string }) => { ok: boolean; message?: string };

  'usage:list': () => UsageSnapshot[];
  'usage:alerts': () => UsageAlertsList;
  'usage:remind-at-reset': (input: { key: string; sessionID: string }) => {
    /**
     * A true `ok` does not guarantee `fireAt`, so a message that names the time needs a form
     * without it.
     */
    ok: boolean;
    fireAt?: number;
    message?: string;
  };
  'usage-stopped:list': () => UsageStoppedList;
  'usage-stopped:arm': (conversation: unknown) => unknown;
  'usage-stopped:disarm': (conversation: unknown) => unknown;
  'usage-stopped:stamp-last-looked': () => unknown;
  'usage-stopped:view': () => UsageResumeView;
  'usage-stopped:apply': (input: { selected: string[]; dryRun?: boolean }) => {
    /**
     * A dry run and a real one share this reply type, and no field tells them apart. The caller
     * has to remember whether it sent `dryRun`, or it may report a trial as done.
     */
    ok: boolean;
    failed?: unknown;
    message?: string;
    title?: string;
    canApply?: boolean;
  };
  'progress:get': (sessionId: string) => ProgressRecord | null;
}

/**
 * Routines, runs and follow-ups have ids that are all plain strings: `routines:run-get` wants a
 * run's, the two convert calls a follow-up's, the two move calls a routine's. `delegate:list` and
 * `delegate:pending-approvals` answer with an array or with an object around it, while the API
 * members promise the array, so the unwrapping belongs beneath them.
 */
interface WorkCalls {
  'schedule:list': (sessionId?: string) => ScheduledJob[];
  'schedule:delete': (id: string) => { deleted: boolean };
  'schedule:create': (job: Loose) => { ok: boolean; job?: Loose; error?: string };
  'routines:summary': () => RoutinesSummary;
  'routines:get': (id: string, query: RoutineQuery) => RoutineDetail;
  'routines:create': (input: RoutineInput) => Routine;
  'routines:update': (id: string, patch: Partial<RoutineInput>) => Routine;
  'routines:delete': (id: string) => { deleted: boolean };
  'routines:run-now': (id: string) => { run: RoutineRun; alreadyQueued: boolean };
  'routines:run-get': (runId: string) => RoutineRunDetail;
  'routines:mark-read': (runIds: string[] | 'all') => { updated: number };
  'routines:memory-set': (id: string, text: string) => { ok: boolean };
  'routines:keep-in-sidebar': (runId: string) => {
    /**
     * Session and window index together say where the kept run can be opened; `sessionID` is its
     * chat, spelt with a capital D unlike in many other calls.
     */
    tmuxSession: string;
    windowIndex: number;
    sessionID: string;
  };
  'routines:convert-preview': (followupId: string) => ConvertPreview;
  'routines:convert-commit': (followupId: string, input: RoutineInput) => Routine;
  'routines:move-to-chat': (
    id: string,
    target: MoveToChatTarget,
  ) => { routine: Routine; followup: RoutineFollowup };
  'routines:move-to-routines': (id: string) => Routine;

  'delegate:list': (sessionId?: string) => DelegateJob[] | { jobs: DelegateJob[] };
  'delegate:start': (input: {
    /**
     * The model is partial, so it may arrive with only some of its fields, or not at all.
     */
    prompt: string;
    sessionID: string;
    directory: string;
    model?: Partial<ModelRef>;
  }) => {
    /**
     * The reply names no job, even on success. A caller that wants to follow the job has to find
     * it through `delegate:list`.
     */
    ok: boolean;
    error?: string;
  };
  'delegate:open-session': (input: { jobId: string }) => Outcome<{
    /**
     * The same pair as from `routines:keep-in-sidebar`, but within an `Outcome`, so it can be read
     * only once `ok` is known to be true.
     */
    tmuxSession: string;
    windowIndex: number;
  }>;
  'delegate:stop': (id: string) => { ok: boolean; error?: string; reason?: string };
  'delegate:delete': (id: string) => { ok: boolean; error?: string; reason?: string };
  'delegate:pending-approvals': (sessionId: string) => DelegateApproval[] | { approvals: DelegateApproval[] };
  'delegate:approve': (input: { id: string; tools: PermissionRule[] }) => { ok: boolean; error?: string };
  'delegate:decline': (id: string) => { ok: boolean };
  'delegate:job-for-session': (input: { sessionId: string }) => DelegateJobForSession;

  'handoff:create': (input: { sessionId: string; trigger: string; action: 'suggest'; goal?: string }) => {
    /**
     * The calls that change a handoff's course, from starting to dismissing, answer with the
     * record in this same wrapper. In `handoff:get` alone it is optional, so an id may lead to
     * nothing.
     */
    handoff: HandoffRecord;
  };
  'handoff:list': (input: { sessionId: string }) => HandoffSessionInfo;
  'handoff:get': (input: { id: string }) => { handoff?: HandoffRecord };
  'handoff:start': (input: {
    /**
     * `how` and `disposition` take their types from the record itself, so a value added there is
     * accepted here without a second edit.
     */
    id: string;
    how: HandoffRecord['how'];
    disposition: HandoffRecord['disposition'];
  }) => { handoff: HandoffRecord };
  'handoff:retry': (input: { id: string }) => { handoff: HandoffRecord };
  'handoff:rewrite': (input: { id: string }) => { handoff: HandoffRecord };
  'handoff:draft-consumed': (input: { id: string; draftRevision: number }) => unknown;
  'handoff:dismiss': (input: { id: string }) => { handoff: HandoffRecord };
  'handoff:set-mode': (input: { sessionId: string; mode: HandoffMode }) => { mode?: string };
}

/**
 * An input of `Record<string, never>` still has to be passed, as an empty object. API members such
 * as `serverChangelog` and `backgroundStatus` take no argument, which is why they are typed
 * separately from the plain ones.
 */
interface ServiceCalls {
  'secrets:list': (sessionId?: string, all?: boolean) => SecretMeta[];
  'secrets:set': (input: SecretInput) => { ok: boolean; meta?: SecretMeta; error?: string };
  'secrets:update': (id: string, patch: SecretPatch) => { ok: boolean; meta?: SecretMeta; error?: string };
  'secrets:session-info': (ids: string[]) => Record<string, SecretSessionInfo>;
  'secrets:delete': (id: string) => { deleted: boolean };
  'webhook:list': (sessionId?: string) => WebhookMeta[];
  'webhook:delete': (id: string) => { deleted: boolean };
  'serve-page:list': () => Loose[];
  'outbox:list': (sessionId: string) => Loose[];
  'artifacts:list': (input: { sessionId: string }) => ArtifactsList;
  'push:register-apns': (token: string) => { ok: boolean; count?: number };

  'server:version': () => BoxVersion;
  'server:update-check': () => ServerUpdateCheck;
  'server:update-apply': () => { ok?: boolean; error?: string } | undefined;
  'server:cli-update': (input: { cliId: string }) => {
    /**
     * Success and change are told separately: `ok` can be true with `changed` false, so an update
     * that found nothing to do need not be shown as a failure.
     */
    ok: boolean;
    before?: string;
    after?: string;
    changed?: boolean;
    error?: string;
  };
  'server:changelog': (input: Record<string, never>) => ServerChangelog;
  'plugins:registry': () => PluginRegistryRow[];
  'knowledge:settings-get': (input: Record<string, never>) => KnowledgeSettings;
  'knowledge:settings-set': (input: { patch: KnowledgePatch }) => KnowledgeSettings;
  'knowledge:changes': (input: { cursor?: unknown }) => KnowledgeChangesPage;
  'knowledge:undo': (input: { id: string }) => KnowledgeUndoReply;
  'background:status': (input: Record<string, never>) => BudgetStatus;
  'quota:read': () => QuotaPayload;
  'cto:conversation-open': () => { sessionId: string; generation: number };
  'cto:conversation-state': () => CtoConversationState;
  'cto:conversation-submit': (input: CtoSubmitInput) => unknown;
  'cto:conversation-interrupt': (input: { id: string }) => { status: string };
}

/**
 * Joins the groups into one map. Two groups that declare the same name with conflicting signatures
 * stop this from compiling. A new call goes into one of the groups; to become a plain API member
 * it also needs an entry in `BOX_CHANNELS`.
 */
export interface BoxCalls
  extends WorkspaceCalls,
    ForgeCalls,
    ChatCalls,
    ModelCalls,
    AccountCalls,
    WorkCalls,
    ServiceCalls {}

/**
 * The union of all call names, so a misspelt channel is a compile error wherever this type is
 * asked for.
 */
export type BoxChannel = keyof BoxCalls;
/**
 * The arguments as a tuple, with optional ones kept optional. For "pty:resize" it is `[sessionKey:
 * string, cols: number, rows: number]`, and for "forge:inbox" it is empty.
 */
export type BoxArgs<C extends BoxChannel> = Parameters<BoxCalls[C]>;
/**
 * The reply without a promise: "delegate:decline" gives `{ ok: boolean }`. Code that awaits the
 * box wraps it itself, as `Promise<BoxReply<C>>`.
 */
export type BoxReply<C extends BoxChannel> = ReturnType<BoxCalls[C]>;
