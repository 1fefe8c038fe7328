/** What the page's one store holds, and what can be done to it. */
import type { ReactNode } from 'react';
import type {
  AgentFile,
  DelegateJob,
  DelegateUpdate,
  ProviderView,
  ServerUpdateOffer,
  ServerUpdateProgress,
  SessionSeat,
  StoppedRecord,
  UpdateTarget,
  UsageSnapshot,
  UsageStoppedList,
} from '../../../shared/box-services.ts';
import type { ModelSelection } from '../../../shared/chat.ts';
import type {
  AppConfig,
  ModelRef,
  ModelRouting,
  OnCallSettings,
  ThemePreference,
} from '../../../shared/config.ts';
import type { Message } from '../../../shared/transcript.ts';
import type {
  AttentionKind,
  Project,
  SyncPayload,
  WindowStatusEntry,
  WindowStatusRollup,
} from '../../../shared/workspace.ts';
import type { MediaEntry, WidgetEntry } from '../../rules/media.ts';
import type { ListedWindow, Place, PlaceOrProject } from '../../rules/place.ts';
import type { WindowStatus } from '../../rules/rail.ts';
import type { WindowChange } from '../../rules/window-changes.ts';
import type { ConfigPatch } from './config-changes.ts';

export type { WindowStatus };

/** The event socket's state. */
export type ConnectionState =
  | { state: 'idle' }
  | { state: 'connecting'; attempt: number }
  | { state: 'connected' }
  | { state: 'stalled'; since: number }
  | { state: 'reconnecting'; attempt: number; backoffMs: number }
  | { state: 'closed'; reason: string };

interface BoxCapabilities {
  state: 'loading' | 'loaded' | 'failed';
  ids: string[];
  /** True once a read has succeeded since the last reset. */
  loadedOnce: boolean;
}

/** The box's run epoch, and how many connections the socket has had. */
export interface RunEpoch {
  epoch: string | null;
  connGen: number;
}

export interface ComposerAttachment {
  id: string;
  filename: string;
  mime: string;
  status: 'uploading' | 'ready' | 'error';
  /** On the box, once it is there. */
  remotePath?: string;
  /** Sent as a path in the text instead of as media. */
  asPathRef?: boolean;
  errorMsg?: string;
  /** A draft keeps the file itself until its session exists. */
  file?: File;
}

export interface SessionDraft {
  id: string;
  mode: 'new-project' | { project: string };
  cwd: string;
  wantWorktree: boolean;
  worktreeBranch: string;
  model: ModelSelection | null;
  plan: boolean;
  input: string;
  scratch: boolean;
  scratchName: string;
  scratchRoot: string;
  attachments: ComposerAttachment[];
  /** True while the new-session screen is sending it. */
  submitting?: boolean;
}

export interface ToastAction {
  label: string;
  onClick: () => void;
  disabled?: boolean;
  /** It shows something else in the window, so that what lies over that closes first. */
  leaves?: boolean;
}

export interface AppToast {
  id: string;
  tone?: 'error' | 'info';
  message: ReactNode;
  actions?: ToastAction[];
  /** Milliseconds; null stays until dismissed. */
  ttl?: number | null;
}

export interface PendingScreenshot {
  id: string;
  filename: string;
  bytes: Uint8Array;
  previewUrl: string;
}

export interface AutoSubmitPrompt {
  text: string;
  model?: ModelSelection | null;
  plan?: boolean;
  attachments?: ComposerAttachment[];
}

/** The box's configuration with every default filled in. */
export interface ConfigMirror {
  serverUrl: string;
  boxId: string;
  boxToken: string;
  onboardingSkipped: boolean;
  chatAutoAllow: boolean;
  autoRenameSessions: boolean;
  alwaysShowUsage: boolean;
  optimizerEnabled: boolean;
  hiddenStatusItems: string[];
  forgeConnectOfferDismissed: boolean;
  allowAgentPush: boolean;
  worktreePerSession: boolean;
  worktreeCleanOnClose: boolean;
  uploadCleanupHours: number;
  voiceNoteTtlHours: number;
  downloadsDir: string;
  defaultModel: ModelRef | null;
  deactivatedMainModels: string[];
  optInModels: string[];
  skillRegistryUrls: string[];
  cacheTtl: '5m' | '1h';
  groqApiKey: string;
  voiceTranscriptionModel: string;
  openaiApiKey: string;
  cto: OnCallSettings | null;
  modelRouting: ModelRouting | null;
  shareAnalytics: boolean;
  opencodePort: number;
  forgeRulesEnabled: boolean;
  theme: ThemePreference;
  /** Pin ids, in the order they were pinned. */
  pinnedWindows: string[];
}

export interface StoreFields extends ConfigMirror {
  loaded: boolean;
  /** As the box last told it. Each setting's own field also has the changes under way. */
  boxConfig: AppConfig;
  /** Oldest first. */
  configChanges: readonly ConfigPatch[];
  syncGen: string | null;
  syncSeq: number | null;
  /** The box can't reach its projects and sends the last it knew. */
  boxStale: boolean;

  /** Goes up when the page leaves a box: what belonged to that box no longer counts (`box-left.ts`). */
  boxSeq: number;
  onboardingForced: boolean;
  /** Onboarding was opened to give the same box a new code. */
  pairingAgain: boolean;
  pendingPairLink: string | null;
  pairLinkError: string | null;

  projects: Project[];
  /** Every chat session that was ever in that list: one that comes back isn't new. */
  knownSessions: ReadonlySet<string>;
  activeProjectName: string | null;
  activeWindowByProject: Record<string, number>;
  /**
   * The window in front has left the box's list. It stays in front, over the active window, until it is back or its user
   * goes elsewhere.
   */
  missingFront: ListedWindow | null;
  /** Pin ids, most recently shown first. */
  recentWindows: string[];
  /** Those of the latest list that changed any window: for whoever keeps something by its window. */
  windowChanges: WindowChange[];
  /** The chat sessions last closed from this window, told once: when the box's list lacks them. */
  closedSessions: readonly string[];
  /** Goes up whenever the user goes somewhere. */
  navSeq: number;
  drafts: SessionDraft[];
  activeDraftId: string | null;
  /** The CTO's conversation, once it is known. No window shows it. */
  ctoSessionId: string | null;
  /** What lies over the sessions. */
  overlay: 'cto' | 'routines' | null;
  /** First prompts that wait for their chat to send them, by chat session id. */
  autoSubmitPrompts: Record<string, AutoSubmitPrompt>;
  /** The same for texts that it only puts into its field. */
  seedPrompts: Record<string, string>;

  /** By project name and window index. */
  status: Record<string, Record<number, WindowStatus>>;
  /** The rest by chat session id. */
  sessionCost: Record<string, number>;
  liveRunning: Record<string, true>;
  windowStatusBySession: Record<string, WindowStatusRollup>;

  /** By the job's own chat session id. */
  jobs: Record<string, DelegateJob>;
  /** By job id: the box's clock less the page's, in milliseconds. */
  jobSkew: Record<string, number>;

  usage: UsageSnapshot[];
  accounts: ProviderView[];
  sessionSeats: Record<string, SessionSeat | null>;
  usageStopped: StoppedRecord[];
  lastLookedStopped: number | null;

  chatMessages: Record<string, Message[]>;
  /** Pictures, films and widgets that agents show, by chat session id and message id. */
  inlineMedia: Record<string, Record<string, MediaEntry>>;
  inlineWidgets: Record<string, Record<string, WidgetEntry>>;
  pendingScreenshots: PendingScreenshot[];

  agentFileToast: AgentFile | null;
  appToasts: AppToast[];
  systemNotice: ReactNode | null;

  updatePrompt: { version: string; releaseName?: string } | null;
  updateTargets: UpdateTarget[];
  updatingTargetId: string | null;
  targetUpdateErrors: Record<string, string | null>;
  desktopDownloadPercent: number | null;
  updateError: { message: string; raw?: string } | null;
  boxIncompatible: boolean;
  serverUpdatePrompt: ServerUpdateOffer | null;
  serverUpdateProgress: ServerUpdateProgress | null;

  connectionState: ConnectionState;
  /** The box's last answer was that it doesn't know this device. */
  boxRefuses: boolean;
  boxCapabilities: BoxCapabilities;
  runEpoch: RunEpoch;
  backgroundSyncing: boolean;
  /** The demo's pinned "now". */
  videoRenderNow: number | null;
  opencodeRestartNeeded: boolean;
}

export interface StoreActions {
  refresh(): Promise<void>;
  /** Drops what is held and saved of the box's projects, so that the next refresh reads everything. */
  forgetSync(): void;
  applySyncPayload(payload: SyncPayload): void;
  applyConfig(config: AppConfig): void;
  /**
   * The one way to change the box's configuration. It shows at once, and ends as the box has it: with its configuration
   * when it has taken the change, else with the reason, and the old value shows again.
   */
  saveConfig(patch: ConfigPatch): Promise<AppConfig>;
  applyPairing(pairing: { serverUrl: string; boxId: string; boxToken: string }): void;
  /** After an unpair: the store forgets the box, and page storage with it. */
  clearPairing(): void;
  applyProjects(projects: Project[]): void;

  setActive(place: PlaceOrProject): void;
  activateWindow(place: Place): Promise<unknown>;
  /** The user has closed it themselves, and goes on with the next. */
  leaveClosed(place: PlaceOrProject): void;

  createDraft(mode: SessionDraft['mode']): string;
  /** Beside what the user is doing: the window stays where it is. */
  offerDraft(mode: SessionDraft['mode'], written: Partial<Omit<SessionDraft, 'id' | 'mode'>>): string;
  updateDraft(id: string, patch: Partial<SessionDraft>): void;
  dismissDraft(id: string): void;
  setActiveDraft(id: string | null): void;
  setAutoSubmitPrompt(sessionId: string, prompt: AutoSubmitPrompt | null): void;
  setSeedPrompt(sessionId: string, text: string | null): void;

  skipOnboarding(): Promise<void>;
  relaunchOnboarding(wish?: { pairingAgain: boolean }): Promise<void>;
  finishOnboarding(): Promise<void>;
  setPendingPairLink(url: string | null): void;
  setPairLinkError(message: string | null): void;

  setDefaultModel(model: ModelRef | null): Promise<void>;
  setChatAutoAllow(on: boolean): Promise<void>;
  setAutoRenameSessions(on: boolean): Promise<void>;
  togglePin(pinId: string): Promise<void>;
  optInModel(key: string): Promise<void>;

  applyStatusBatch(batch: WindowStatusEntry[]): void;
  setChatRunning(sessionId: string, running: boolean): void;
  setChatAttention(sessionId: string, kind: AttentionKind | null): void;
  setChatProgressLabel(sessionId: string, label: string | null): void;
  clearBlockingAttention(): void;
  setWindowStatus(sessionId: string, rollup: WindowStatusRollup): void;
  fillWindowStatus(rollups: Record<string, WindowStatusRollup>): void;
  reconcileRunningSet(sessionIds: string[]): void;
  /** Asks the box which sessions wait for an answer: these, or all. */
  replayChatAttention(): Promise<void>;
  /** Marks those of these sessions that wait for an answer. It changes nothing on the box. */
  markWaitingSessions(sessionIds: Iterable<string>): Promise<void>;
  backfillLastMessageTimes(): Promise<void>;
  runBackgroundSync(): Promise<void>;

  setJobs(jobs: DelegateJob[]): void;
  /** True when the whole list has to be read again. */
  applyJobUpdate(update: DelegateUpdate): boolean;

  setUsage(usage: UsageSnapshot[]): void;
  setAccounts(accounts: ProviderView[]): void;
  upsertProviderView(view: ProviderView): void;
  setSessionSeat(sessionId: string, seat: SessionSeat | null): void;
  setUsageStopped(list: UsageStoppedList): void;

  setChatMessages(sessionId: string, messages: Message[]): void;
  setMediaEntry(sessionId: string, messageId: string, entry: MediaEntry): void;
  setWidgetEntry(sessionId: string, messageId: string, entry: WidgetEntry): void;
  addPendingScreenshot(screenshot: PendingScreenshot): void;
  removePendingScreenshots(ids: string[]): void;

  pushAppToast(toast: Omit<AppToast, 'id'> & { id?: string }): void;
  dismissAppToast(id: string): void;
  setAgentFileToast(file: AgentFile | null): void;
  setSystemNotice(notice: ReactNode | null): void;

  setUpdatePrompt(prompt: StoreFields['updatePrompt']): void;
  setUpdateTargets(targets: UpdateTarget[]): void;
  setUpdatingTarget(id: string | null): void;
  setTargetUpdateError(id: string, error: string | null): void;
  setDesktopDownloadPercent(percent: number | null): void;
  setUpdateError(error: StoreFields['updateError']): void;
  setBoxIncompatible(incompatible: boolean): void;
  setServerUpdatePrompt(offer: ServerUpdateOffer | null): void;
  setServerUpdateProgress(progress: ServerUpdateProgress | null): void;

  setConnectionState(state: ConnectionState): void;
  setBoxRefuses(refuses: boolean): void;
  setBoxCapabilities(capabilities: BoxCapabilities): void;
  setOpencodeRestartNeeded(needed: boolean): void;
  setRunEpoch(epoch: string | null): void;
  /** The socket has connected: what was fetched before belongs to an older connection. */
  beginRunConnection(): void;
}

export type StoreState = StoreFields & StoreActions;
