/** What parts of the page call out to each other, by name. Listeners hear it at once, in their order. */
import { useEffect, useEffectEvent } from 'react';

const SETTINGS_SECTIONS = [
  'general',
  'box',
  'accounts',
  'models',
  'background',
  'sessions',
  'knowledge',
  'files',
  'extensions',
  'secrets',
  'voice',
  'cto',
] as const;

export type SettingsSection = (typeof SETTINGS_SECTIONS)[number];

/** The section that a request names, or the first page for one that there isn't. */
export const settingsSectionOf = (asked: unknown): SettingsSection =>
  SETTINGS_SECTIONS.find(section => section === asked) ?? 'general';

export const EXPLORER_OPEN_EVENT = 'brelo-explorer-open';
export const PREVIEW_PATH_EVENT = 'brelo-preview-path';

export interface MessageJump {
  sessionId: string;
  messageId: string;
  /** The searched text, to be marked in the message. */
  query?: string;
}

export interface ExplorerOpenRequest {
  /** An absolute path on the box. */
  abs: string;
  line?: number;
  endLine?: number;
  /** A markdown file's heading, by its id. */
  section?: string;
  owner: { sessionId: string; cwd: string };
  kind?: 'file' | 'dir';
  expand?: boolean;
}

export interface PreviewRequest {
  path: string;
  /** Of a text, the line to show first. */
  line?: number;
  /** Where they aren't given, the path tells these. */
  label?: string;
  mime?: string;
}

interface ResourceCardRequest {
  sessionId: string;
  key?: string;
}

interface PageEvents {
  'brelo-api-installed': undefined;
  'brelo-open-settings': { section?: SettingsSection; provider?: string; backgroundWork?: true };
  'brelo-open-routine': { id?: string; runId?: string };
  'brelo-open-review': undefined;
  'brelo-open-cto': undefined;
  /** The folder has another pull request than before, or none any more. */
  'brelo-pull-request-changed': { cwd: string };
  /** Launch options are on their way to the box. False in the end if it keeps one that was switched off. */
  'brelo-launchers-changing': Promise<boolean>;
  'brelo-open-secrets': ResourceCardRequest;
  'brelo-open-schedules': ResourceCardRequest;
  'brelo-open-webhooks': ResourceCardRequest;
  'brelo-scroll-to-message': MessageJump;
  'brelo-scroll-to-question': { sessionId: string };
  'brelo-forge-comment': { sessionId: string; text: string };
  'brelo-attach-files': { sessionId: string; files: File[] };
  'brelo-run-clear': { sessionId: string };
  [EXPLORER_OPEN_EVENT]: ExplorerOpenRequest;
  [PREVIEW_PATH_EVENT]: PreviewRequest;
}

export function raisePageEvent<K extends keyof PageEvents>(
  name: K,
  ...[detail]: PageEvents[K] extends undefined ? [] : [PageEvents[K]]
): void {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}

export function onPageEvent<K extends keyof PageEvents>(
  name: K,
  callback: (detail: PageEvents[K]) => void,
): () => void {
  const listener = (event: Event) => callback((event as CustomEvent<PageEvents[K]>).detail);
  window.addEventListener(name, listener);
  return () => window.removeEventListener(name, listener);
}

/** Listens while the view is mounted; `callback` may be a new function at every drawing. */
export function usePageEvent<K extends keyof PageEvents>(
  name: K,
  callback: (detail: PageEvents[K]) => void,
): void {
  const hear = useEffectEvent(callback);
  useEffect(() => onPageEvent(name, detail => hear(detail)), [name]);
}
