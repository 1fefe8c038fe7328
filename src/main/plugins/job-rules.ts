/** What the inputs of one job mean: whether they fit, which steps run, in which folder and environment. */
import { existsSync } from 'node:fs';
import { expandTilde } from '../expand-tilde.ts';
import { CONDITION_RE, type ManifestError, type PluginManifest, typeMismatch } from './manifest.ts';

/** The computer that the jobs run on. */
export interface Machine {
  platform: string;
  home: string;
  /** The environment of this process. */
  env: Readonly<Record<string, string | undefined>>;
}

/** As the box sent them. */
export type SuppliedInputs = Readonly<Record<string, unknown>>;
export type Env = Record<string, string>;

/** Ids such as "constructor" are allowed, so only what a record holds itself counts. */
const own = <Value>(record: Readonly<Record<string, Value>>, key: string): Value | undefined =>
  Object.hasOwn(record, key) ? record[key] : undefined;

export function validateSuppliedInputs(manifest: PluginManifest, supplied: SuppliedInputs): ManifestError[] {
  const errors: ManifestError[] = [];
  for (const input of manifest.inputs) {
    const value = own(supplied, input.id);
    const message =
      value !== undefined
        ? typeMismatch(value, input.type, input.values)
        : input.default === undefined
          ? 'required input is missing'
          : null;
    if (message) errors.push({ path: input.id, message });
  }
  const declared = new Set(manifest.inputs.map(input => input.id));
  for (const key of Object.keys(supplied)) {
    if (!declared.has(key)) errors.push({ path: key, message: 'unknown input' });
  }
  return errors;
}

/** Defaults take no part: an input that the job didn't supply counts as absent. */
export function evalIf(condition: string, supplied: SuppliedInputs): boolean {
  const [, id = '', operator, token] = CONDITION_RE.exec(condition) ?? [];
  const value = own(supplied, id);
  if (!operator) return Boolean(value);
  return (String(value ?? '') === token) === (operator === '==');
}

export const expandEnv = (env: Env, home: string): Env =>
  Object.fromEntries(Object.entries(env).map(([key, value]) => [key, expandTilde(value, home)]));

/** The environment that every process of a job gets. */
export function buildEnv(
  manifest: PluginManifest,
  supplied: SuppliedInputs,
  jobId: string,
  machine: Machine,
): Env {
  const env: Env = {};
  for (const [key, value] of Object.entries(machine.env)) if (value !== undefined) env[key] = value;
  Object.assign(env, expandEnv(manifest.env, machine.home));
  for (const input of manifest.inputs) {
    const value = own(supplied, input.id) ?? input.default;
    if (value !== undefined) env[`BRELO_INPUT_${input.id.toUpperCase()}`] = String(value);
  }
  return { ...env, BRELO_PLUGIN: manifest.name, BRELO_JOB_ID: jobId };
}

export function resolveCwd(cwd: string, env: Env, home: string): { folder: string } | { error: string } {
  if (cwd.trim() === '') return { error: 'cwd: must be a non-empty string' };
  const variable = (_: string, name: string) => own(env, name) ?? '';
  const named = cwd
    .replace(/\$\{([A-Za-z_][A-Za-z0-9_]*)\}/g, variable)
    .replace(/\$([A-Za-z_][A-Za-z0-9_]*)/g, variable);
  const folder = expandTilde(named, home);
  return existsSync(folder) ? { folder } : { error: `cwd: ${folder} does not exist` };
}
