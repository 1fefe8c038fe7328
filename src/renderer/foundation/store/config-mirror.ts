/*
 * Turns a configuration that may lack keys into a complete ConfigMirror. Some keys fall back only
 * on null or undefined, while others are checked as well: optimizerEnabled and forgeRulesEnabled
 * must be exactly true, and a cacheTtl other than '1h' becomes '5m'. shareAnalytics is on unless
 * the box says otherwise. cto and modelRouting are shallow copies, so objects nested in them are
 * still shared with the configuration.
 */
import type { AppConfig, ThemePreference } from '../../../shared/config.ts';
import { listOf } from '../../rules/values.ts';
import type { ConfigMirror } from './state.ts';

/**
 * Typed as unknown so that includes accepts whatever the box sent; a theme outside the list
 * becomes 'system'.
 */
const THEMES: readonly unknown[] = ['light', 'dark', 'system'] satisfies ThemePreference[];

/**
 * Catches wrong types too, which ?? would let through: the text '24' gives the fallback, while 0
 * stays 0.
 */
const numberOr = (value: unknown, fallback: number): number => (typeof value === 'number' ? value : fallback);

/** The box's configuration as the page reads it, with a default for every key that it lacks. */
export const mirrorOf = (config: AppConfig): ConfigMirror => ({
  serverUrl: config.serverUrl ?? '',
  boxId: config.boxId ?? '',
  boxToken: config.boxToken ?? '',
  onboardingSkipped: config.onboardingSkipped ?? false,
  chatAutoAllow: config.chatAutoAllow ?? false,
  autoRenameSessions: config.autoRenameSessions ?? false,
  alwaysShowUsage: config.alwaysShowUsage ?? false,
  optimizerEnabled: config.optimizerEnabled === true,
  hiddenStatusItems: listOf(config.hiddenStatusItems),
  forgeConnectOfferDismissed: config.forgeConnectOfferDismissed ?? false,
  allowAgentPush: config.allowAgentPush ?? false,
  worktreePerSession: config.worktreePerSession ?? false,
  worktreeCleanOnClose: config.worktreeCleanOnClose ?? false,
  uploadCleanupHours: numberOr(config.uploadCleanupHours, 24),
  voiceNoteTtlHours: numberOr(config.voiceNoteTtlHours, 168),
  downloadsDir: config.downloadsDir ?? '',
  defaultModel: config.defaultModel ?? null,
  deactivatedMainModels: listOf(config.deactivatedMainModels),
  optInModels: listOf(config.optInModels),
  skillRegistryUrls: listOf(config.skillRegistryUrls),
  cacheTtl: config.cacheTtl === '1h' ? '1h' : '5m',
  groqApiKey: config.groqApiKey ?? '',
  voiceTranscriptionModel: config.voiceTranscriptionModel ?? '',
  openaiApiKey: config.openaiApiKey ?? '',
  cto: config.cto ? { ...config.cto } : null,
  modelRouting: config.modelRouting ? { ...config.modelRouting } : null,
  shareAnalytics: config.shareAnalytics ?? true,
  theme: THEMES.includes(config.theme) ? (config.theme as ThemePreference) : 'system',
  opencodePort: numberOr(config.opencodePort, 14_096),
  forgeRulesEnabled: config.forgeRulesEnabled === true,
  pinnedWindows: listOf(config.pinnedWindows),
});
