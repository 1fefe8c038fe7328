/** The two configuration records: the desktop's own small file, and the box's settings. */
import type { BudgetSettings } from './background-work.ts';
import type { CtoSettings } from './cto-details.ts';

export type ThemePreference = 'light' | 'dark' | 'system';

export interface WindowBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The desktop's own file. Keys that this version doesn't know stay in it. */
export interface LocalConfig {
  projects: { tmuxSession: string; defaultCwd: string }[];
  modelRouting?: { preset: string };
  serverUrl?: string;
  boxId?: string;
  boxToken?: string;
  pluginsEnabled?: boolean;
  callWindowBounds?: WindowBounds;
  downloadsDir?: string;
  theme?: string;
  [other: string]: unknown;
}

export interface ModelRef {
  providerID: string;
  modelID: string;
}

export interface ModelRouting {
  preset?: string;
  /** What the user has said of models that no catalogue knows, by their keys. */
  declaredModels?: Record<string, unknown>;
}

/** The settings of the voice call with the CTO. */
export interface OnCallSettings {
  enabled?: boolean;
  model?: string;
  voice?: string;
  alwaysListening?: boolean;
  /** Tools that it may run without a spoken go-ahead. */
  trustedActions?: string[];
}

/** The box's configuration. Every key may be missing; the store gives the defaults. */
export interface AppConfig extends CtoSettings {
  /** Written one setting at a time, and read through the budget's status. */
  backgroundWork?: Partial<BudgetSettings>;
  serverUrl?: string;
  boxId?: string;
  boxToken?: string;
  onboardingSkipped?: boolean;
  chatAutoAllow?: boolean;
  autoRenameSessions?: boolean;
  alwaysShowUsage?: boolean;
  optimizerEnabled?: boolean;
  hiddenStatusItems?: string[];
  forgeConnectOfferDismissed?: boolean;
  allowAgentPush?: boolean;
  worktreePerSession?: boolean;
  worktreeCleanOnClose?: boolean;
  uploadCleanupHours?: number;
  voiceNoteTtlHours?: number;
  downloadsDir?: string;
  defaultModel?: ModelRef | null;
  deactivatedMainModels?: string[];
  optInModels?: string[];
  skillRegistryUrls?: string[];
  cacheTtl?: string;
  groqApiKey?: string;
  voiceTranscriptionModel?: string;
  openaiApiKey?: string;
  cto?: OnCallSettings;
  modelRouting?: ModelRouting;
  shareAnalytics?: boolean;
  theme?: string;
  pinnedWindows?: string[];
  opencodePort?: number;
  forgeRulesEnabled?: boolean;
  [other: string]: unknown;
}
