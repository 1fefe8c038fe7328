/** The desktop's own small file: read once, then kept in memory and written whole at each change. */
import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import type { DesktopShell } from '../desktop/api.ts';
import type { LocalConfig } from '../shared/config.ts';
import { isObj } from '../shared/records.ts';
import { isValidBoxToken } from '../shared/transport.ts';

type Secrets = Pick<DesktopShell['secrets'], 'seal' | 'open'>;

export const configPath = (userData: string): string => join(userData, 'config.json');

const defaultConfig = (): LocalConfig => ({ projects: [], modelRouting: { preset: 'balanced' } });

const RETIRED_KEYS = [
  'sessions',
  'host',
  'user',
  'identityFile',
  'transport',
  'uploadCleanupHours',
  'capExecutorEnabled',
  'iosBuildRepoPath',
  'iosSimulatorName',
];

function migrateProjects(projects: unknown): LocalConfig['projects'] {
  if (!Array.isArray(projects) || !projects.every(isObj)) throw new Error('"projects" is no list of records');
  return projects.map(project =>
    project.tmuxSession
      ? project
      : { tmuxSession: project.name || 'untitled', defaultCwd: project.defaultCwd || '~' },
  ) as LocalConfig['projects'];
}

/** Brings what an earlier version wrote to today's shape. Keys that we don't know stay. */
export function migrateConfig(stored: unknown): LocalConfig {
  const config = isObj(stored) ? { ...stored } : {};
  if (config.capExecutorEnabled === true && !('pluginsEnabled' in config)) config.pluginsEnabled = true;
  for (const key of RETIRED_KEYS) delete config[key];
  if (config.projects) config.projects = migrateProjects(config.projects);
  return { ...defaultConfig(), ...config };
}

/** Either the old text or the new one is in the file, whatever happens while it is written. */
function replaceFile(path: string, text: string): void {
  const draft = `${path}.new`;
  try {
    const file = openSync(draft, 'w', 0o600);
    try {
      writeFileSync(file, text);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(draft, path);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

export class HostConfig {
  /** The live record: whole, with the token as the box knows it. Replaced at each change, never edited. */
  current: LocalConfig = { projects: [] };
  /**
   * A stored token whose key can't be had today, perhaps because the system's secret service is locked.
   * It stays in the file until something replaces it.
   */
  private lockedToken: string | undefined;

  constructor(
    private readonly path: string,
    private readonly secrets: Secrets,
    private readonly changed: (config: LocalConfig) => void = () => {},
  ) {}

  /** A missing or broken file gives the defaults; it is left alone until the first change. */
  private read(): LocalConfig {
    try {
      if (existsSync(this.path)) return migrateConfig(JSON.parse(readFileSync(this.path, 'utf8')));
    } catch {
      // As if it weren't there.
    }
    return defaultConfig();
  }

  /** The token as the file holds it. */
  sealedToken(): string {
    return String(this.read().boxToken ?? '');
  }

  loadConfig(): LocalConfig {
    this.lockedToken = undefined;
    this.current = this.withOpenToken(this.read());
    this.changed(this.current);
    return this.current;
  }

  /** The only writer of the file. The new record holds from now on, even when writing it fails. */
  commit(patch: Partial<LocalConfig>): LocalConfig {
    this.current = { ...this.current, ...patch };
    if ('boxToken' in patch) this.lockedToken = undefined;
    this.changed(this.current);
    this.saveConfig(this.current);
    return this.current;
  }

  private saveConfig(config: LocalConfig): void {
    mkdirSync(dirname(this.path), { recursive: true, mode: 0o700 });
    const stored = { ...config };
    if (this.lockedToken !== undefined) stored.boxToken = this.lockedToken;
    else if (config.boxToken) stored.boxToken = this.secrets.seal(config.boxToken);
    replaceFile(this.path, JSON.stringify(stored, null, 2));
  }

  private withOpenToken(config: LocalConfig): LocalConfig {
    const stored = config.boxToken;
    // An early version stored the token itself; no sealed text has its shape.
    if (!stored || isValidBoxToken(stored)) return config;
    try {
      return { ...config, boxToken: this.secrets.open(stored) };
    } catch {
      console.warn('[config] The stored pairing cannot be opened: its key is not available.');
      this.lockedToken = stored;
      return { ...config, boxToken: '' };
    }
  }
}
