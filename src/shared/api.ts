/**
 * The page's one way out: every box operation, host operation and live event is a member of the
 * installed API object. The box client has them all; the bridge, while no box is paired, has only
 * the host's own.
 */
import type { BoxArgs, BoxChannel, BoxReply, MessageQuery } from './box-calls.ts';
import type {
  ActionReply,
  BoxVersion,
  CtoState,
  DelegateApproval,
  DelegateJob,
  DelegateJobForSession,
  PermissionRule,
  ReclaimStatus,
  UpgradeStatus,
  VoiceNote,
} from './box-services.ts';
import type { BreloPreload, ClaimInput, Stop } from './bridge.ts';
import type { BOX_CHANNELS } from './channels.ts';
import type { ModelPrefs, ModelSelection, PromptAttachment, PromptOptions, ResolvedMention } from './chat.ts';
import type { ClaimOutcome } from './claim.ts';
import type {
  CtoDigest,
  CtoReply,
  FinishedItem,
  HeldSuggestion,
  NeedsYouCard,
  TonightTask,
  TonightVerb,
  TonightWindow,
  Verdict,
} from './cto.ts';
import type {
  BlackboardRender,
  CtoHealth,
  FactArchivePage,
  LedgerCursor,
  LedgerRow,
  NewFact,
  ProfileRender,
  ToolIntegration,
} from './cto-details.ts';
import type { FrameKind, FramePayloads } from './events.ts';
import type { Message } from './transcript.ts';

type Remote<C extends BoxChannel> = (...args: BoxArgs<C>) => Promise<BoxReply<C>>;

/** Members that take other arguments, or answer otherwise, than the call beneath them. */
interface ShapedMembers {
  accountHealth: Remote<'accounts:health'>;
  accountsEndpointProbe(endpointKey: string): Promise<BoxReply<'accounts:endpoint-probe'>>;
  accountsList(): Promise<BoxReply<'accounts:list'>>;
  accountsRetry(providerID: string): Promise<BoxReply<'accounts:retry'>>;
  backgroundStatus(): Promise<BoxReply<'background:status'>>;
  /** Null when the figures can't be had. */
  ctoQuotaRead(): Promise<BoxReply<'quota:read'> | null>;
  delegateApprove(id: string, tools: PermissionRule[]): Promise<BoxReply<'delegate:approve'>>;
  delegateJobForSession(sessionId: string): Promise<DelegateJobForSession>;
  delegateList(sessionId?: string): Promise<DelegateJob[]>;
  delegatePendingApprovals(sessionId: string): Promise<DelegateApproval[]>;
  knowledgeChanges(input?: { cursor?: unknown }): Promise<BoxReply<'knowledge:changes'>>;
  knowledgeSettingsGet(): Promise<BoxReply<'knowledge:settings-get'>>;
  modelPrefsSet(input?: BoxArgs<'model-prefs:set'>[0]): Promise<unknown>;
  modelPrefsSeed(input?: BoxArgs<'model-prefs:seed'>[0]): Promise<unknown>;
  modelPrefsGet(): Promise<ModelPrefs>;
  opencodeMessages(sessionId: string, query?: MessageQuery): Promise<Message[]>;
  opencodePermissionReply(
    requestId: string,
    reply: 'once' | 'always' | 'reject',
    sessionId: string,
  ): Promise<unknown>;
  opencodePrompt(
    sessionId: string,
    text: string,
    model?: ModelSelection,
    attachments?: PromptAttachment[],
    mentions?: ResolvedMention[],
    agent?: string,
    options?: PromptOptions,
  ): Promise<unknown>;
  opencodeQuestionReject(requestId: string, sessionId: string): Promise<unknown>;
  opencodeQuestionReply(requestId: string, answers: string[][], sessionId: string): Promise<unknown>;
  optimizerSeries(range: '24h' | '7d' | '30d'): Promise<BoxReply<'optimizer:series'>>;
  routinesGet(id: string, query?: BoxArgs<'routines:get'>[1]): Promise<BoxReply<'routines:get'>>;
  serverChangelog(): Promise<BoxReply<'server:changelog'>>;
  serverCliUpdate(cliId: string): Promise<BoxReply<'server:cli-update'>>;
  summaryModelStatus(): Promise<BoxReply<'summary-model:status'>>;
  voiceListNotes(sessionId: string): Promise<VoiceNote[]>;
  voiceTranscribe(input: { buffer: ArrayBuffer; mime: string }): Promise<{ text: string }>;
}

type ShapedKey = keyof ShapedMembers | 'accountsHealth' | 'quotaRead';

/** Every other box call: its arguments are the member's, its reply the answer. */
export type PlainKey = Exclude<keyof typeof BOX_CHANNELS, ShapedKey>;

type PlainMembers = { [K in PlainKey]: Remote<(typeof BOX_CHANNELS)[K]> };

/** Which member hears which kind of frame. */
export const SUBSCRIPTIONS = {
  onOpencodeEvent: 'opencode',
  onPtyEvent: 'pty',
  onStatusEvent: 'status',
  onScreenshotDetected: 'screenshot',
  onAgentFileReady: 'agentFile',
  onDesktopNotify: 'desktopNotify',
  onServerUpdateAvailable: 'serverUpdateAvailable',
  onServerUpdateProgress: 'serverUpdateProgress',
  onUpgrade: 'upgrade',
  onDelegateUpdated: 'delegate.updated',
  onUsageUpdated: 'usage.updated',
  onAccountsUpdated: 'accounts.updated',
  onAccountsMoved: 'accounts.moved',
  onUsageStoppedUpdated: 'usage-stopped.updated',
  onModelPrefsUpdated: 'model-prefs.updated',
  onModelsUpdated: 'models.updated',
  onUsageAlert: 'usage.alert',
  onProgressUpdated: 'progress.updated',
  onAppControl: 'appControl',
  onHandoff: 'handoff',
  onMedia: 'media',
  onWidget: 'widget',
  onStreamEvent: 'stream',
  onRunningSet: 'runningSet',
  onSyncDelta: 'sync',
  onCtoState: 'ctoState',
  onRoutinesUpdated: 'routines.updated',
} as const satisfies Record<string, FrameKind>;

type Subscriptions = {
  [K in keyof typeof SUBSCRIPTIONS]: (
    callback: (payload: FramePayloads[(typeof SUBSCRIPTIONS)[K]]) => void,
  ) => Stop;
};

type VoiceFailure = { ok: false; status: number; error: string; id?: string };

/** Requests on paths of the box's own, where bytes travel or the calls can't reach. */
interface PathMembers {
  authClaim(input: ClaimInput): Promise<ClaimOutcome>;
  uploadBuffer(input: {
    projectName: string;
    filename: string;
    buffer: BlobLike;
    /** The page's `AbortSignal`, of whoever may take the file back. */
    signal?: { readonly aborted: boolean } | undefined;
  }): Promise<string>;
  apiVersion(): Promise<BoxVersion>;
  /** Null from a box that predates upgrades. */
  upgradeStatus(): Promise<UpgradeStatus | null>;
  upgradeRetry(): Promise<ActionReply>;
  upgradeRollback(): Promise<ActionReply>;
  upgradeReclaimStatus(): Promise<ReclaimStatus | null>;
  upgradeReclaim(): Promise<{ ok: true; freedBytes: number } | { ok: false; error: string }>;
  voiceUploadNote(input: {
    sessionId: string;
    buffer: BlobLike;
    mime: string;
    durationMs: number;
    peaks: Uint8Array;
  }): Promise<{ ok: true; note: VoiceNote } | VoiceFailure>;
  voiceRetryNote(id: string): Promise<{ ok: true; id: string; transcript: string } | VoiceFailure>;
  /** The audio, as the page's `Blob`. */
  voiceFetchNote(id: string): Promise<BlobLike>;
}

/** Bytes, or the page's `Blob` or `File`, which need not be read into memory first. */
export type BlobLike = ArrayBuffer | Uint8Array | { readonly size: number; readonly type: string };

interface CtoMembers {
  ctoStateGet(): Promise<CtoState>;
  ctoDigestGet(): Promise<{ digest: CtoDigest | null; stale: boolean }>;
  ctoDigestNow(): Promise<CtoReply>;
  ctoDigestOpened(input: { item: string; expand?: boolean; digestId?: string }): Promise<{ ok: boolean }>;
  ctoCardsGet(): Promise<{ cards: NeedsYouCard[] }>;
  ctoCardDismiss(id: string): Promise<CtoReply>;
  ctoFinishedGet(): Promise<{ items: FinishedItem[] }>;
  ctoWorkRun(tool: string, args?: { work?: string }): Promise<CtoReply & { data?: unknown }>;
  ctoPause(): Promise<CtoReply>;
  ctoResume(): Promise<CtoReply>;
  ctoHealthGet(): Promise<CtoHealth>;
  ctoLedgerGet(query?: {
    before?: LedgerCursor;
    actor?: string;
    kind?: string;
    limit?: number;
  }): Promise<{ rows: LedgerRow[]; nextBefore: LedgerCursor | null }>;
  ctoVerdict(input: Verdict): Promise<CtoReply & { effects?: unknown }>;
  ctoHeldList(query?: {
    before?: number;
    limit?: number;
  }): Promise<{ rows: HeldSuggestion[]; count: number }>;
  ctoHeldVerdict(input: { id: string; verdict: 'accept' | 'dismiss'; never?: boolean }): Promise<CtoReply>;
  ctoTonightGet(): Promise<{ tasks: TonightTask[]; window: TonightWindow | null }>;
  ctoTonightAct(input: TonightVerb): Promise<CtoReply & { task?: unknown; pinned?: unknown }>;
  ctoProfileGet(): Promise<ProfileRender>;
  ctoProfileEdit(input: {
    dimension: string;
    value: number;
    label?: string;
  }): Promise<CtoReply & ProfileRender>;
  ctoProfileSuppress(input: { inference: string }): Promise<CtoReply & ProfileRender>;
  ctoJournalDelete(input: { id: string }): Promise<{ ok: boolean }>;
  ctoFactsGet(query: { project?: string; asOf?: number }): Promise<BlackboardRender>;
  ctoFactsArchiveGet(query?: {
    project?: string;
    before?: number;
    limit?: number;
  }): Promise<CtoReply & FactArchivePage>;
  ctoFact(input: NewFact): Promise<CtoReply>;
  ctoFactCorrect(input: { project: string; factId: string; statement: string }): Promise<CtoReply>;
  ctoFactPin(input: { project: string; factId: string }): Promise<CtoReply>;
  ctoToolsGet(): Promise<{ tools: ToolIntegration[] }>;
}

/** Operations of this machine, which the box client hands on to the bridge. */
interface HostMembers
  extends Pick<
    BreloPreload,
    | 'openExternal'
    | 'revealInFolder'
    | 'downloadFileToDownloads'
    | 'autoUpdateDownload'
    | 'autoUpdateInstall'
    | 'autoUpdateCheck'
    | 'onAutoUpdateAvailable'
    | 'onAutoUpdateDownloaded'
    | 'onAutoUpdateProgress'
    | 'onAutoUpdateError'
    | 'getPathForFile'
  > {
  getClientVersion(): Promise<{ version: string }>;
  /** Returns the saved file's path, or "" when the browser took the download over. */
  agentPullFile(remotePath: string): Promise<string>;
}

interface LocalMembers {
  peekRemoteFile(remotePath: string): Promise<void>;
  connectionRetryNow(): void;
  /** Told when the box refuses a call because it is being upgraded. */
  onBoxUpgrading(callback: () => void): Stop;
}

export type WindowApi = PlainMembers &
  ShapedMembers &
  Subscriptions &
  PathMembers &
  CtoMembers &
  HostMembers &
  LocalMembers;

/** What may be installed at a given moment: a missing member means that the operation can't be had now. */
export type InstalledApi = Partial<WindowApi>;
