/**
 * What the box last sent, kept in page storage so that the next start has something to draw before the
 * box answers. One snapshot for the page; the box id inside decides whether it may be used.
 */
import type { AppConfig } from '../../../shared/config.ts';
import type { Project, SyncPayload } from '../../../shared/workspace.ts';
import { isFiniteNum, isObj } from '../../rules/values.ts';
import { readJson, writeJson, writeText } from '../page-storage.ts';
import type { StoreFields } from './state.ts';

export const SNAPSHOT_KEY = 'brelo:sync:snapshot';
const PERSIST_DELAY_MS = 1000;

interface PersistedSnapshot {
  gen: string;
  seq: number;
  boxId: string;
  projects: Project[];
  config: AppConfig | null;
  stale: boolean;
}

/** As the box sent them, before this page's own pairing was merged in. */
let lastRawConfig: AppConfig | null = null;
let lastRawProjects: Project[] = [];
let restored: AppConfig | null = null;
let snapshotBoxId = '';
let persistTimer: ReturnType<typeof setTimeout> | undefined;

/** Credentials don't lie in page storage. */
function withoutCredentials(config: AppConfig): AppConfig {
  const { boxToken: _token, groqApiKey: _groq, openaiApiKey: _openai, ...rest } = config;
  return rest;
}

export const lastConfigReceived = (): AppConfig | null => lastRawConfig;

/** The configuration that this start began with, if a snapshot had one. */
export const restoredConfig = (): AppConfig | null => restored;

export function noteReceived({ config, projects }: SyncPayload['changed']): void {
  if (isObj(config)) lastRawConfig = config;
  if (Array.isArray(projects)) lastRawProjects = projects;
}

/** Saves once a burst of payloads is over, with the cursor that the store holds by then. */
export function schedulePersist(read: () => Pick<StoreFields, 'syncGen' | 'syncSeq' | 'boxStale'>): void {
  clearTimeout(persistTimer);
  persistTimer = setTimeout(() => {
    const { syncGen, syncSeq, boxStale } = read();
    if (syncGen === null || syncSeq === null) return;
    writeJson(SNAPSHOT_KEY, {
      gen: syncGen,
      seq: syncSeq,
      boxId: snapshotBoxId,
      projects: lastRawProjects,
      config: lastRawConfig && withoutCredentials(lastRawConfig),
      stale: boxStale,
    } satisfies PersistedSnapshot);
  }, PERSIST_DELAY_MS);
}

/** The saved snapshot of this box. One that is broken or another box's is removed. */
export function readSnapshot(currentBoxId: string): SyncPayload | null {
  snapshotBoxId = currentBoxId;
  const saved = readJson(SNAPSHOT_KEY);
  if (isObj(saved)) {
    const { gen, seq, boxId, projects, config, stale } = saved;
    const isOurs = !boxId || !currentBoxId || boxId === currentBoxId;
    if (isOurs && typeof gen === 'string' && isFiniteNum(seq) && Array.isArray(projects) && isObj(config)) {
      restored = config;
      return { gen, seq, changed: { projects, config, stale: stale === true } };
    }
  }
  writeText(SNAPSHOT_KEY, null);
  return null;
}

export function removeSavedSnapshot(): void {
  clearTimeout(persistTimer);
  writeText(SNAPSHOT_KEY, null);
}

/** With the box that it came from. */
export function forgetSnapshot(): void {
  removeSavedSnapshot();
  lastRawConfig = null;
  lastRawProjects = [];
  snapshotBoxId = '';
}
