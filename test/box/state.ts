/** Everything the box remembers. Calls and scripted turns change it; fixtures fill it. */

import type { RoutinesWorld } from '../../src/renderer/demo/routines/store.ts';
import { nextCronRun } from '../../src/renderer/routines/cron.ts';
import type {
  ArtifactItem,
  CtoState,
  DelegateApproval,
  DelegateJob,
  ProgressRecord,
  ProviderView,
  SecretMeta,
  SessionSeat,
  UsageAlert,
  UsageSnapshot,
  WebhookMeta,
} from '../../src/shared/box-services.ts';
import type {
  CachePayload,
  ContextPayload,
  ModelPrefs,
  PermissionRequest,
  PromptRequest,
  ProviderModel,
  QuestionRequest,
  SlashCommand,
} from '../../src/shared/chat.ts';
import type { AppConfig, ModelRef } from '../../src/shared/config.ts';
import type { HandoffRecord } from '../../src/shared/handoff.ts';
import type { Declaration } from '../../src/shared/models.ts';
import type { ScheduledJob } from '../../src/shared/routines.ts';
import type { Message, RunView } from '../../src/shared/transcript.ts';
import type { Project } from '../../src/shared/workspace.ts';
import { type AccessState, emptyAccess } from './access-state.ts';
import type { Work } from './answers/spend.ts';
import { type CtoAdmission, calmAdmission } from './cto-admission-state.ts';
import { type CtoDesk, emptyCtoDesk } from './cto-desk.ts';
import { type CtoDetailsState, emptyCtoDetails } from './cto-details-state.ts';
import { emptyForge, type ForgeState } from './forge-state.ts';
import { emptySettings, type SettingsState } from './settings-state.ts';

/** A request that the agent waits for. `answer` lets it go on. */
export interface Ask<Request, Answer> {
  request: Request;
  answer(answer: Answer): void;
}

export type PermissionAnswer = 'once' | 'always' | 'reject';
/** The chosen labels, question by question; null when the form was dismissed. */
export type QuestionAnswer = string[][] | null;

/** A prompt as the box keeps it: with the id that its message will have. */
export type Prompt = PromptRequest & {
  messageID: string;
  command?: { name: string; arguments: string };
};

export interface ChatSession {
  id: string;
  title: string;
  directory: string;
  agent: string | null;
  /** The session that started this one as a subagent or a background job. */
  parentId: string | null;
  /** Known to the box but shown in no window: the project that lists it, and who drives it. */
  listedIn?: { project: string; outside: boolean };
  messages: Message[];
  /** Messages that wait for the agent; `rev` counts their changes. */
  inbox: { rev: number; waiting: Prompt[] };
  permissions: Ask<PermissionRequest, PermissionAnswer>[];
  questions: Ask<QuestionRequest, QuestionAnswer>[];
  running: boolean;
  /** A turn ended while no client was there to see it; reading the transcript clears it. */
  unseen: boolean;
  /** Stopped by a plan limit. */
  stopped: boolean;
  progress: ProgressRecord | null;
  context: ContextPayload | null;
  cache: CachePayload | null;
  cost: number;
  updatedAt: number;
  /** The newest view of each run of tool calls, by run id. */
  runs: Map<string, RunView>;
}

export interface BoxState {
  config: AppConfig;
  ctoDetails: CtoDetailsState;
  ctoAdmission: CtoAdmission;
  settings: SettingsState;
  projects: Project[];
  sessions: Map<string, ChatSession>;
  /** What "always" answers allow. */
  allowed: Set<string>;
  /** By job id. */
  jobs: Map<string, DelegateJob>;
  approvals: (DelegateApproval & { sessionId: string })[];
  /** File contents by absolute path; a folder is there when a file below it is, or when it is in `folders`. */
  files: Map<string, string | Uint8Array>;
  folders: Set<string>;
  /** Files and folders that the box's user may not open. */
  refusedPaths: Set<string>;
  /** Git's letter for each changed file, by absolute path. */
  gitChanges: Map<string, string>;
  /** Branch by working folder; the folders are worktrees of one repository when they share `repository`. */
  worktrees: { path: string; branch: string; repository: string; dirty?: boolean }[];
  models: ProviderModel[];
  defaultModel: ModelRef | null;
  modelPrefs: ModelPrefs;
  commands: SlashCommand[];
  access: AccessState;
  providers: ProviderView[];
  sessionSeats: Map<string, SessionSeat>;
  usage: UsageSnapshot[];
  usageAlerts: UsageAlert[];
  usageStopped: { conversation: string; armed?: boolean; [other: string]: unknown }[];
  cto: CtoState;
  ctoDesk: CtoDesk;
  routines: RoutinesWorld;
  /** Scheduled notices. A chat's scheduled prompts are among the routines' follow-ups. */
  schedules: ScheduledJob[];
  modelCards: {
    notMain: Set<string>;
    notSub: Set<string>;
    descriptions: Map<string, string>;
    declared: Map<string, Declaration>;
  };
  work: Work[];
  secrets: { meta: SecretMeta; value: string }[];
  webhooks: WebhookMeta[];
  handoffs: HandoffRecord[];
  artifacts: Map<string, ArtifactItem[]>;
  forge: ForgeState;
}

export const HOME = '/home/dev';

export const absolute = (path: string) => path.replace(/^~(?=\/|$)/, HOME).replace(/(?<=.)\/+$/, '');

export const emptyState = (): BoxState => ({
  config: {},
  ctoDetails: emptyCtoDetails(),
  ctoAdmission: calmAdmission(),
  settings: emptySettings(),
  projects: [],
  sessions: new Map(),
  allowed: new Set(),
  jobs: new Map(),
  approvals: [],
  files: new Map(),
  folders: new Set([HOME]),
  refusedPaths: new Set(),
  gitChanges: new Map(),
  worktrees: [],
  models: [
    model('anthropic', 'claude-opus-4-7', 'Claude Opus 4.7', 200_000),
    model('anthropic', 'claude-sonnet-4-6', 'Claude Sonnet 4.6', 1_000_000),
    model('openai', 'gpt-5.4', 'GPT-5.4', 400_000),
  ],
  defaultModel: { providerID: 'anthropic', modelID: 'claude-opus-4-7' },
  modelPrefs: { sessions: {}, recents: [] },
  commands: [
    { name: 'commit', description: 'Group the changes and commit them' },
    { name: 'compare-envs', description: 'Show what differs between staging and production' },
    { name: 'audit', description: 'Look for known holes in the dependencies', background: true },
  ],
  access: emptyAccess(),
  providers: [],
  sessionSeats: new Map(),
  usage: [],
  usageAlerts: [],
  usageStopped: [],
  cto: { dot: 'active', needsYouCount: 0 },
  ctoDesk: emptyCtoDesk(),
  routines: {
    routines: [],
    runs: [],
    followups: [],
    memory: new Map(),
    stats: new Map(),
    ids: 0,
    now: Date.now,
    nextOf: cron => nextCronRun(cron, Date.now()),
    chatTitle: () => null,
  },
  schedules: [],
  modelCards: { notMain: new Set(), notSub: new Set(), descriptions: new Map(), declared: new Map() },
  work: [],
  secrets: [],
  webhooks: [],
  handoffs: [],
  artifacts: new Map(),
  forge: emptyForge(),
});

const model = (providerID: string, id: string, name: string, context: number): ProviderModel => ({
  providerID,
  id,
  name,
  enabled: true,
  limit: { context, output: 32_000 },
  capabilities: { input: ['text', 'image', 'pdf'], toolcall: true, reasoning: true },
  cost: { input: 5, output: 25, cache: { read: 0.5, write: 6.25 } },
  variants: [{ id: 'low' }, { id: 'medium' }, { id: 'high' }],
});

export const newSession = (id: string, directory: string, now: number): ChatSession => ({
  id,
  title: '',
  directory,
  agent: null,
  parentId: null,
  messages: [],
  inbox: { rev: 0, waiting: [] },
  permissions: [],
  questions: [],
  running: false,
  unseen: false,
  stopped: false,
  progress: null,
  context: null,
  cache: null,
  cost: 0,
  updatedAt: now,
  runs: new Map(),
});
