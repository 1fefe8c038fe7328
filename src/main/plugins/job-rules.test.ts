import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { buildEnv, evalIf, resolveCwd, validateSuppliedInputs } from './job-rules.ts';
import type { PluginInput, PluginManifest } from './manifest.ts';

const home = mkdtempSync(join(tmpdir(), 'brelo-rules-'));
mkdirSync(join(home, 'src/app'), { recursive: true });
afterAll(() => rmSync(home, { recursive: true }));

const input = (id: string, type: PluginInput['type'], more: Partial<PluginInput> = {}): PluginInput => ({
  id,
  type,
  description: id,
  ...more,
});
const plugin = (...inputs: PluginInput[]): PluginManifest => ({
  name: 'build',
  description: 'Builds it',
  host: 'desktop',
  inputs,
  env: { CACHE: '~/cache', REGION: 'eu' },
  timeoutMs: null,
  steps: [],
});

test.each([
  ['inputs.flag', {}, false],
  ['inputs.flag', { flag: 'false' }, true],
  ['inputs.flag', { flag: 0 }, false],
  ['inputs.flag == true', { flag: true }, true],
  ['inputs.flag != fast', {}, true],
  ['inputs.n == 2.5', { n: 2.5 }, true],
  ['inputs.s == "x"', { s: 'x' }, false],
  ['inputs.constructor', {}, false],
])('%s given %j is %s', (condition, supplied, holds) => {
  expect(evalIf(condition, supplied)).toBe(holds);
});

test.each([
  [{ repo: 'app', mode: 'slow' }, []],
  [{ mode: null }, ['repo: required input is missing', 'mode: expected string (enum value)']],
  [
    { repo: 1, mode: 'odd', more: 1 },
    ['repo: expected string', 'mode: must be one of [fast, slow]', 'more: unknown input'],
  ],
])('supplied %j', (supplied, errors) => {
  const manifest = plugin(
    input('repo', 'string'),
    input('mode', 'enum', { values: ['fast', 'slow'], default: 'fast' }),
  );
  const found = validateSuppliedInputs(manifest, supplied);
  expect(found.map(({ path, message }) => `${path}: ${message}`)).toEqual(errors);
});

test('a job sees the host, its manifest, its inputs and its own name, in that order of weight', () => {
  const manifest = plugin(
    input('dryRun', 'boolean'),
    input('size', 'number', { default: 2.5 }),
    input('note', 'string'),
  );
  const machine = { platform: 'linux', home, env: { REGION: 'us', USER: 'ana', BRELO_PLUGIN: 'other' } };
  expect(buildEnv(manifest, { dryRun: true }, 'job-1', machine)).toEqual({
    USER: 'ana',
    REGION: 'eu',
    CACHE: join(home, 'cache'),
    BRELO_INPUT_DRYRUN: 'true',
    BRELO_INPUT_SIZE: '2.5',
    BRELO_PLUGIN: 'build',
    BRELO_JOB_ID: 'job-1',
  });
});

test.each([
  // biome-ignore lint/suspicious/noTemplateCurlyInString: the shell's way to name a variable
  ['$HOME/src/${REPO}', { folder: join(home, 'src/app') }],
  ['~/src', { folder: join(home, 'src') }],
  ['~', { folder: home }],
  ['~/src$constructor', { folder: join(home, 'src') }],
  ['$HOME/$REPOX/lib', { error: `cwd: ${home}//lib does not exist` }],
  [' ', { error: 'cwd: must be a non-empty string' }],
])('the folder %s', (cwd, resolved) => {
  expect(resolveCwd(cwd, { HOME: home, REPO: 'app' }, home)).toEqual(resolved);
});
