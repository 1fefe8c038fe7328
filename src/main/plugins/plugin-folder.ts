/** The folder with the user's plugins: one manifest a file, and the list of them that the box shows. */
import { readdirSync, readFileSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { PluginRegistryRow } from '../../shared/box-services.ts';
import { type ConfigGetter, postApi } from './box-jobs.ts';
import { formatErrors, NAME_RE, type PluginManifest, parseManifest } from './manifest.ts';

/** Below the user's home folder. */
export const PLUGINS_DIR = join('.brelo', 'plugins');

const EXTENSION = '.yaml';

export type ScannedPlugin =
  | { valid: true; manifest: PluginManifest; yaml: string }
  | { valid: false; name: string; yaml: string; error: string };

/** By the file's name without its ending. */
export type Scan = ReadonlyMap<string, ScannedPlugin>;

function scanFile(folder: string, file: string, stem: string): ScannedPlugin {
  const invalid = (error: string, yaml = ''): ScannedPlugin => ({ valid: false, name: stem, yaml, error });
  if (!NAME_RE.test(stem)) return invalid(`filename "${file}": name must match ${NAME_RE.source}`);
  let yaml: string;
  try {
    yaml = readFileSync(join(folder, file), 'utf8');
  } catch (error) {
    return invalid(`read failed: ${(error as Error).message}`);
  }
  const parsed = parseManifest(yaml);
  if (!parsed.ok) return invalid(formatErrors(parsed.errors, '\n'), yaml);
  const { manifest } = parsed;
  if (manifest.name !== stem) {
    return invalid(`manifest name "${manifest.name}" must match filename "${stem}"`, yaml);
  }
  return { valid: true, manifest, yaml };
}

export function scanPluginsDir(folder: string): Scan {
  const scan = new Map<string, ScannedPlugin>();
  let files: string[] = [];
  try {
    files = readdirSync(folder);
  } catch {
    // No folder, no plugins.
  }
  for (const file of files) {
    if (file.startsWith('.') || !file.endsWith(EXTENSION)) continue;
    const stem = file.slice(0, -EXTENSION.length);
    scan.set(stem, scanFile(folder, file, stem));
  }
  return scan;
}

function registryRow(plugin: ScannedPlugin): PluginRegistryRow {
  if (!plugin.valid) {
    const { name, error, yaml } = plugin;
    return { name, description: '', inputs: [], valid: false, error, yaml, stepCount: 0, timeoutMs: null };
  }
  const { name, description, inputs, steps, timeoutMs } = plugin.manifest;
  return { name, description, inputs, valid: true, yaml: plugin.yaml, stepCount: steps.length, timeoutMs };
}

/** Tells the box which plugins this desktop has. Nothing is retried: the next scan or connection tells again. */
export async function publishRegistry(config: ConfigGetter, scan: Scan): Promise<void> {
  if (!config().serverUrl) return;
  const rows = [...scan.values()].map(registryRow);
  const reply = await postApi(config, '/api/plugins/registry', { method: 'PUT', body: rows });
  if (reply.ok) return;
  const size = `(${rows.length} rows, ${Buffer.byteLength(JSON.stringify(rows))}B)`;
  console.error(
    reply.status === 0
      ? `[plugins] registry publish FAILED: ${reply.error} ${size} — server list is now STALE; ` +
          "a body this size may exceed the server's limit"
      : `[plugins] registry publish REJECTED: HTTP ${reply.status} ${size} — server list is now STALE`,
  );
}

/** The ability "plugin.write": installs the manifest that a job brings. */
export async function handlePluginWrite(folder: string, input: Readonly<Record<string, unknown>>) {
  const { name, yaml } = input;
  if (typeof name !== 'string' || name === '') throw new Error('plugin.write: name is required');
  if (typeof yaml !== 'string' || yaml === '') throw new Error('plugin.write: yaml is required');
  const parsed = parseManifest(yaml);
  if (!parsed.ok) {
    throw new Error(`plugin.write: validation failed: ${formatErrors(parsed.errors, '; ')}`);
  }
  if (parsed.manifest.name !== name) {
    throw new Error(`plugin.write: manifest name "${parsed.manifest.name}" must match input.name "${name}"`);
  }
  // Its name is a valid one, so the file lies in the folder. A full disk leaves the old manifest whole.
  const draft = join(folder, `.${name}.new`);
  try {
    await writeFile(draft, yaml);
    await rename(draft, join(folder, `${name}${EXTENSION}`));
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
  return { name, valid: true };
}
