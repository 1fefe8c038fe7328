/** The file that describes a plugin: its format, and the words for everything that can be wrong with it. */
import { parseDocument } from 'yaml';

export const NAME_RE = /^[a-z0-9][a-z0-9-]{0,62}$/;
const INPUT_ID_RE = /^[a-z][a-zA-Z0-9_]*$/;
/** Groups: the input's id and, in a comparison, the operator and the token. */
export const CONDITION_RE = /^inputs\.([a-z][a-zA-Z0-9_]*)(?:\s+(==|!=)\s+(\S+))?$/;
const TIMEOUT_RE = /^\d+(s|m)$/;
const MAX_TIMEOUT_MS = 30 * 60_000;

const SHELLS = ['sh', 'powershell'] as const;
const INPUT_TYPES = ['string', 'number', 'boolean', 'enum'] as const;
/** The runner sets these itself. */
const RESERVED_ENV = ['BRELO_PLUGIN', 'BRELO_JOB_ID'];
const MANIFEST_KEYS = ['name', 'description', 'host', 'shell', 'inputs', 'env', 'timeout', 'steps'];
const PLAIN_STEP_KEYS = [
  ['cwd', 'string'],
  ['name', 'string'],
  ['continue_on_error', 'boolean'],
] as const;
const STEP_KEYS = ['run', 'name', 'cwd', 'env', 'timeout', 'if', 'continue_on_error', 'shell'];

export type Shell = (typeof SHELLS)[number];
export type InputType = (typeof INPUT_TYPES)[number];

export interface PluginInput {
  id: string;
  description: string;
  type: InputType;
  default?: string | number | boolean;
  values?: string[];
}

export interface PluginStep {
  run: string;
  name?: string;
  cwd?: string;
  env?: Record<string, string>;
  timeout?: string;
  if?: string;
  continue_on_error?: boolean;
  shell?: Shell;
}

export interface PluginManifest {
  name: string;
  description: string;
  host: 'desktop' | 'box';
  inputs: PluginInput[];
  env: Record<string, string>;
  timeoutMs: number | null;
  shell?: Shell;
  steps: PluginStep[];
}

/** `path` leads to the place in the file, as in "steps[0].run"; it is "" for the whole document. */
export interface ManifestError {
  path: string;
  message: string;
}

export type ParsedManifest = { ok: true; manifest: PluginManifest } | { ok: false; errors: ManifestError[] };

export const formatErrors = (errors: ManifestError[], separator: string): string =>
  errors.map(({ path, message }) => `${path}: ${message}`).join(separator);

/** Where a plugin or a job belongs; undefined for a place that we don't know. */
export function readHost(host: unknown): PluginManifest['host'] | undefined {
  if (host === undefined || host === null || host === '' || host === 'mac') return 'desktop';
  return host === 'desktop' || host === 'box' ? host : undefined;
}

export function parseTimeout(duration: unknown): { ms: number } | { error: string } {
  if (typeof duration !== 'string' || !TIMEOUT_RE.test(duration)) {
    return { error: `must match ${TIMEOUT_RE.source} (e.g. 5s, 30m)` };
  }
  const ms = Number(duration.slice(0, -1)) * (duration.endsWith('m') ? 60_000 : 1_000);
  if (ms === 0) return { error: 'must be > 0' };
  return ms > MAX_TIMEOUT_MS ? { error: 'must be ≤ 30m' } : { ms };
}

/** What keeps a value from being one of an input's type, or null. */
export function typeMismatch(value: unknown, type: unknown, values: unknown): string | null {
  switch (type) {
    case 'string':
      return typeof value === 'string' ? null : 'expected string';
    case 'number':
      return Number.isFinite(value) ? null : 'expected number';
    case 'boolean':
      return typeof value === 'boolean' ? null : 'expected boolean';
    case 'enum':
      if (typeof value !== 'string') return 'expected string (enum value)';
      return Array.isArray(values) && !values.includes(value)
        ? `must be one of [${values.join(', ')}]`
        : null;
    default:
      return `unknown type "${type}"`;
  }
}

function checkDefaultTypeMatches(value: unknown, type: unknown, values: unknown): string | null {
  const mismatch = typeMismatch(value, type, values);
  return mismatch && `default: ${mismatch}`;
}

/** Mappings are read as maps, since a plain object would put keys such as "10" first. */
type Mapping = Map<string, unknown>;
type Report = (path: string, message: string) => void;

const isMapping = (value: unknown): value is Mapping => value instanceof Map;
const isBlank = (value: unknown): boolean => typeof value !== 'string' || value.trim() === '';
const isOneOf = (value: unknown, list: readonly unknown[]): boolean => list.includes(value);

function checkUnknownKeys(mapping: Mapping, known: string[], at: string, report: Report): void {
  for (const key of mapping.keys()) if (!known.includes(key)) report(`${at}${key}`, `unknown key "${key}"`);
}

function checkShell(mapping: Mapping, at: string, report: Report): void {
  if (mapping.has('shell') && !isOneOf(mapping.get('shell'), SHELLS)) {
    report(`${at}shell`, `shell: must be one of ${SHELLS.join(', ')}`);
  }
}

function checkTimeout(mapping: Mapping, at: string, report: Report): void {
  if (!mapping.has('timeout')) return;
  const duration = parseTimeout(mapping.get('timeout'));
  if ('error' in duration) report(`${at}timeout`, duration.error);
}

function checkEnv(mapping: Mapping, at: string, report: Report): void {
  if (!mapping.has('env')) return;
  const env = mapping.get('env');
  if (!isMapping(env)) report(`${at}env`, 'env must be a mapping');
  else {
    for (const [key, value] of env) {
      if (typeof value !== 'string') report(`${at}env.${key}`, 'env values must be strings');
      if (RESERVED_ENV.includes(key)) report(`${at}env.${key}`, `env.${key} is reserved`);
    }
  }
}

function checkValues(input: Mapping, at: string, report: Report): void {
  const values = input.get('values');
  if (input.get('type') !== 'enum') {
    if (input.has('values')) report(`${at}values`, 'values is only allowed for type:enum');
  } else if (!Array.isArray(values) || values.length === 0) {
    report(`${at}values`, 'values is required for type:enum');
  } else if (!values.every(value => typeof value === 'string')) {
    report(`${at}values`, 'values must be an array of strings');
  }
}

function checkInput(input: Mapping, at: string, earlierIds: Set<unknown>, report: Report): void {
  const id = input.get('id');
  if (typeof id !== 'string' || id === '') report(`${at}id`, 'id is required');
  else if (!INPUT_ID_RE.test(id)) report(`${at}id`, `id: must match ${INPUT_ID_RE.source}`);
  else if (earlierIds.has(id)) report(`${at}id`, `duplicate input id "${id}"`);
  earlierIds.add(id);

  if (isBlank(input.get('description'))) report(`${at}description`, 'description is required');
  const type = input.get('type');
  if (!isOneOf(type, INPUT_TYPES)) report(`${at}type`, `type: must be one of ${INPUT_TYPES.join(', ')}`);
  checkValues(input, at, report);
  if (input.has('default')) {
    const mismatch = checkDefaultTypeMatches(input.get('default'), type, input.get('values'));
    if (mismatch) report(`${at}default`, mismatch);
  }
  if (input.has('timeout')) report(`${at}timeout`, 'timeout is not allowed on inputs');
}

function checkList(
  root: Mapping,
  key: 'inputs' | 'steps',
  report: Report,
  check: (mapping: Mapping, at: string) => void,
): void {
  if (!root.has(key)) return;
  const list = root.get(key);
  if (!Array.isArray(list)) report(key, `${key} must be an array`);
  else {
    if (key === 'steps' && list.length === 0) report(key, 'steps: at least one step is required');
    for (const [i, mapping] of list.entries()) {
      if (isMapping(mapping)) check(mapping, `${key}[${i}].`);
      else report(`${key}[${i}]`, `${key.slice(0, -1)} must be a mapping`);
    }
  }
}

function checkCondition(condition: unknown, at: string, report: Report): void {
  if (typeof condition !== 'string' || isBlank(condition)) report(`${at}if`, 'if must be a string');
  else if (!CONDITION_RE.test(condition)) {
    report(`${at}if`, 'if: must be inputs.<id> or inputs.<id> == <token> or inputs.<id> != <token>');
  }
}

function checkStep(step: Mapping, at: string, report: Report): void {
  checkUnknownKeys(step, STEP_KEYS, at, report);
  if (isBlank(step.get('run'))) report(`${at}run`, 'run is required');
  checkShell(step, at, report);
  checkTimeout(step, at, report);
  if (step.has('if')) checkCondition(step.get('if'), at, report);
  checkEnv(step, at, report);
  for (const [key, type] of PLAIN_STEP_KEYS) {
    if (step.has(key) && typeof step.get(key) !== type) report(`${at}${key}`, `${key} must be a ${type}`);
  }
}

function findErrors(root: Mapping): ManifestError[] {
  const errors: ManifestError[] = [];
  const report: Report = (path, message) => errors.push({ path, message });
  checkUnknownKeys(root, MANIFEST_KEYS, '', report);
  const name = root.get('name');
  if (typeof name !== 'string' || name === '') report('name', 'name is required');
  else if (!NAME_RE.test(name)) report('name', `name: must match ${NAME_RE.source}`);
  if (isBlank(root.get('description'))) report('description', 'description is required');
  if (!readHost(root.get('host'))) {
    report('host', 'host: must be one of desktop, box (legacy "mac" means desktop)');
  }
  checkShell(root, '', report);
  const earlierIds = new Set<unknown>();
  checkList(root, 'inputs', report, (input, at) => checkInput(input, at, earlierIds, report));
  checkEnv(root, '', report);
  checkTimeout(root, '', report);
  checkList(root, 'steps', report, (step, at) => checkStep(step, at, report));
  return errors;
}

const toRecord = (mapping: unknown): Record<string, string> =>
  isMapping(mapping) ? (Object.fromEntries(mapping) as Record<string, string>) : {};

function toStep(step: Mapping): PluginStep {
  const fields = Object.fromEntries(step) as unknown as PluginStep;
  return step.has('env') ? { ...fields, env: toRecord(step.get('env')) } : fields;
}

function toInput(input: Mapping): PluginInput {
  const kept = ['id', 'description', 'type', 'default', 'values'].filter(key => input.has(key));
  return Object.fromEntries(kept.map(key => [key, input.get(key)])) as unknown as PluginInput;
}

/** Only for a mapping without errors. */
function toManifest(root: Mapping): PluginManifest {
  const timeout = parseTimeout(root.get('timeout'));
  const manifest: PluginManifest = {
    name: root.get('name') as string,
    description: root.get('description') as string,
    host: readHost(root.get('host')) ?? 'desktop',
    inputs: ((root.get('inputs') ?? []) as Mapping[]).map(toInput),
    env: toRecord(root.get('env')),
    timeoutMs: 'ms' in timeout ? timeout.ms : null,
    steps: ((root.get('steps') ?? []) as Mapping[]).map(toStep),
  };
  if (root.has('shell')) manifest.shell = root.get('shell') as Shell;
  return manifest;
}

export function parseManifest(text: string): ParsedManifest {
  let root: unknown;
  try {
    const document = parseDocument(text, { version: '1.2', schema: 'core', stringKeys: true });
    if (document.errors[0]) throw document.errors[0];
    root = document.toJS({ mapAsMap: true });
  } catch (error) {
    return { ok: false, errors: [{ path: '', message: `yaml parse: ${(error as Error).message}` }] };
  }
  if (!isMapping(root)) return { ok: false, errors: [{ path: '', message: 'manifest must be a mapping' }] };
  const errors = findErrors(root);
  return errors.length > 0 ? { ok: false, errors } : { ok: true, manifest: toManifest(root) };
}
