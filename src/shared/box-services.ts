/** Records of the box's own services: upgrades and updates, jobs, usage, accounts, notices. */
import type { ModelRef } from './config.ts';

export interface BoxVersion {
  version: string;
  minClient: string;
  opencodeVersion: string;
  /** Missing when the box sent no list. */
  capabilities?: string[];
}

export type UpgradeState = 'idle' | 'running' | 'failed' | 'completed' | 'rolled_back';

export interface UpgradeStep {
  id: string;
  label: string;
  status: 'pending' | 'running' | 'done' | 'failed';
  progress: { label?: string; numerator?: number; denominator?: number } | null;
  error?: string;
}

export interface UpgradeError {
  step: string;
  message: string;
  retryable: boolean;
  needBytes?: number;
  haveBytes?: number;
}

/** The box's own words for the state that `kind` names. */
export interface UpgradeStatusView {
  kind: string;
  etaText?: string;
  currentStepId?: string;
  currentFraction?: number;
  message?: string;
  diskSentence?: string;
  failedStep?: string;
  retryLabel?: string;
  canRetry?: boolean;
  retryDisabledReason?: string;
  canRollback?: boolean;
  details?: string;
}

export interface UpgradeStatus {
  state: UpgradeState;
  steps: UpgradeStep[];
  /** 0 to 1. */
  overall: number;
  etaSeconds: number | null;
  error: UpgradeError | null;
  view?: UpgradeStatusView;
}

export interface ReclaimStatus {
  available: boolean;
  reason: string | null;
  mode: 'copy' | 'in-place' | null;
  bytes: number | null;
  state: 'running' | 'failed' | 'done' | 'none';
}

export type ActionReply = { ok: true } | { ok: false; error: string };

export interface UpdateTargetView {
  tone: 'ok' | 'action' | 'muted' | 'error';
  text: string;
  hasUpdate: boolean;
  versionText: string;
}

export interface UpdateTarget {
  id: string;
  label: string;
  current: string | null;
  latest: string | null;
  available: boolean;
  /** False means that the check itself failed. */
  ok: boolean;
  manual: boolean;
  disruption: 'app-restart' | 'reconnect' | 'ends-turns' | 'none';
  view?: UpdateTargetView;
  manualUrl?: string;
}

export interface ServerUpdateCheck {
  ok?: boolean;
  available?: boolean;
  version?: string | null;
  targets?: UpdateTarget[];
  view?: { targets?: (UpdateTargetView & { id: string })[] };
}

export interface ServerUpdateOffer {
  version: string;
  notesUrl: string | null;
}

export interface ServerUpdateProgress {
  step: number;
  total: number;
  label: string;
}

/** A release of the box, with its notes. */
export interface ChangelogEntry {
  version: string;
  /** Another one whenever the notes have changed. */
  fingerprint?: string;
  headline?: string;
  highlights?: ChangelogHighlight[];
  /** "server", "box" or "desktop". */
  components?: string[];
  /** "2026-01-31" */
  date?: string;
  markdown?: string;
}

export interface ChangelogHighlight {
  icon?: string;
  title: string;
  text: string;
  /** "routines", or "settings:" and a section. */
  action?: string;
}

export interface ServerChangelog {
  serverId?: string;
  /** The newest first. */
  entries?: ChangelogEntry[];
  unavailable?: boolean;
}

export interface JobView {
  rev: { epoch: number; n: number };
  /** The box's clock when it wrote this view. */
  asOf: number;
  state: string;
  headline?: string;
  startedAt?: number | null;
  endedAt?: number | null;
  lastProgressAt?: number | null;
  ceilingAt?: number | null;
  live?: { tool: string; target?: string; startedAt: number } | null;
  steps?: {
    done: number;
    total: number;
    current?: string;
    grewAt?: number | null;
    items?: { text: string; status: string }[];
    source?: string;
  } | null;
  bar?: number | null;
  milestones?: { text: string; at: number }[];
  files?: { changed: number | null } | null;
  usage?: { tokens: number; costUsd: number | null; costPartial?: boolean } | null;
}

export interface DelegateJob {
  id: string;
  status: string;
  childSessionID: string;
  parentSessionID?: string;
  name?: string;
  createdAt?: number;
  /** How far the start has come: "creating", "submitting", "uncertain" and others. */
  launchState?: string;
  /** "command" for one that a slash command started. */
  origin?: string;
  error?: string;
  /** Who delivers the result into the parent's transcript, and how far that is. */
  completionOwner?: string;
  completionDelivery?: string;
  supersededBy?: string | null;
  activity?: string | null;
  view?: JobView | null;
  [other: string]: unknown;
}

export interface DelegateUpdate {
  id: string;
  status?: string;
  activity?: string | null;
  view?: JobView | null;
  [other: string]: unknown;
}

export interface PermissionRule {
  permission: string;
  pattern: string;
}

export interface DelegateApproval {
  id: string;
  name: string;
  prompt: string;
  tools: PermissionRule[];
}

export interface DelegateJobForSession {
  readOnly: boolean;
  job?: {
    id: string;
    headline: string;
    parentLine: string;
    statusLine: string;
    parent: { project: string; windowIndex: number } | null;
    stoppable: boolean;
  };
}

export interface UsageWindow {
  /** "session", "weekly" or "weekly_scoped:<scope>". */
  kind: string;
  label?: string;
  /** 0 to 100, and above when overdrawn. */
  pct: number;
  used?: number;
  limit?: number;
  resetsAt?: number | null;
  startedAt?: number | null;
  spanMs?: number | null;
  tone?: string;
  active?: boolean;
  stale?: boolean;
  /** The box marks it as the limit that binds. */
  binding?: boolean;
  scope?: string | null;
  models?: string[];
}

export interface UsageSnapshot {
  provider: string;
  providerIDs?: string[];
  planLabel?: string;
  windows: UsageWindow[];
  fetchedAt?: number;
  extras?: { label: string; value: string }[];
}

export interface UsageAlert {
  id: string;
  key: string;
  level: string;
  text: string;
  resetsAt?: number | null;
  canRemind?: boolean;
  canKeepGoing?: boolean;
}

/** One change of the current alerts. Revisions count up by one for as long as the boot id stays. */
export interface UsageAlertFrame {
  bootId: string;
  revision: number;
  alert?: UsageAlert;
  /** Ids of alerts that are over. */
  retired?: string[];
}

export interface UsageAlertsList {
  bootId: string;
  revision: number;
  alerts: UsageAlert[];
}

export interface Seat {
  id: string;
  label: string;
  email?: string;
  live?: boolean;
  status: 'ok' | 'unknown' | 'expired' | 'signed-out';
  conversations?: number;
  windows: UsageWindow[];
  fetchedAt?: number;
  [other: string]: unknown;
}

export interface ProviderView {
  provider: string;
  mode: 'auto' | 'manual';
  activeSeatId: string | null;
  nextSeatId: string | null;
  accounts: { id: string; label: string; orgName?: string; plan?: string; seats: Seat[] }[];
  [other: string]: unknown;
}

export interface SessionSeat {
  provider: string;
  seatId: string;
  accountLabel: string;
  seatLabel: string;
}

/** A conversation that a provider's limit stopped. */
export interface StoppedRecord {
  conversation: string;
  /** It goes on by itself when the limit resets. */
  armed?: boolean;
}

export interface UsageStoppedList {
  records: StoppedRecord[];
  lastLooked?: number | null;
}

export interface ProgressRecord {
  sessionID: string;
  state: string;
  label: string;
  step?: number;
  total?: number;
  detail?: string;
}

/** For one chat a session's secret beats its project's, which beats a shared one. */
export type SecretScope = 'shared' | 'project' | 'session';

/** All that the page learns of a secret: never its value. */
export interface SecretMeta {
  id: string;
  key: string;
  scope: SecretScope;
  project?: string | null;
  sessionID?: string | null;
  hint?: string;
  updatedAt?: number;
  /** In a chat's own list: the wider secret of the same name that this one replaces. */
  overrides?: 'shared' | 'project';
}

export interface SecretInput extends Pick<SecretMeta, 'key' | 'scope' | 'project' | 'sessionID' | 'hint'> {
  value: string;
}

/** An empty hint clears it. */
export type SecretPatch = Partial<Pick<SecretInput, 'key' | 'hint' | 'value'>>;

export interface SecretSessionInfo {
  state: 'found' | 'missing';
  title?: string;
}

export interface WebhookMeta {
  id: string;
  label: string;
  url: string;
  unsigned?: boolean;
  lastDeliveredAt?: number | null;
  deliveries?: number;
  sessionID?: string;
}

export type ArtifactKind = 'link' | 'image' | 'file' | 'plan';

export interface ArtifactItem {
  id: string;
  kind: ArtifactKind;
  /** "user", or else the agent. */
  origin: string;
  label: string;
  /** A web address, a data URI, or an absolute path on the box. */
  href: string;
  mime?: string | null;
  size?: number | null;
  at?: number;
  messageId?: string | null;
  /** The words around it in that message. */
  context?: string | null;
  /** A page that the box publishes. */
  isHosted?: boolean;
  expiry?: { state: 'live' | 'soon' | 'expired' | 'never'; expiresAt: number | null } | null;
  plan?: {
    status?: string;
    steps?: number;
    pageUrl?: string;
    /** Why there is no page. */
    pageUrlReason?: string;
    fileAvailable?: boolean;
  } | null;
}

export interface ArtifactsList {
  sessionId: string;
  generatedAt?: number;
  items: ArtifactItem[];
  counts: { link: number; image: number; file: number; plan: number };
  degraded?: string[];
}

export interface DesktopNotifyPayload {
  title: string;
  body: string;
  tag?: string;
  sessionId?: string;
  routineRunId?: string;
}

export interface AgentFile {
  remotePath: string;
  name: string;
  size?: number;
  sessionName?: string;
  autoPulled?: boolean;
  localPath?: string | null;
}

export type AppControl =
  | ({ action: 'switch-model'; sessionId: string } & ModelRef)
  | { action: 'rename-session'; sessionId: string; name: string };

export interface VoiceNote {
  id: string;
  sessionId: string;
  transcript: string;
  mime: string;
  durationMs: number;
  /** One byte for each bar of the waveform. */
  peaks: Uint8Array;
  createdAt: number;
  expiresAt: number | null;
  audioAvailable: boolean;
}

/** A plugin as the desktop publishes it to the box. */
export interface PluginRegistryRow {
  name: string;
  description: string;
  inputs: unknown[];
  valid: boolean;
  yaml: string;
  stepCount: number;
  timeoutMs: number | null;
  error?: string;
}

export interface CtoState {
  dot: 'active' | 'thrifty' | 'paused' | 'disabled';
  needsYouCount: number;
  generationInFlight?: boolean;
  pausedAt?: number | null;
  tier?: string | null;
  tonightCount?: number;
  thriftyReason?: string;
  /** How far the one reading of the history has come. */
  backfill?: {
    active?: boolean;
    stopped?: boolean;
    total?: number;
    done?: number;
    startedAt?: number;
    reason?: string;
    stoppedAtDepthDays?: number;
  };
}
