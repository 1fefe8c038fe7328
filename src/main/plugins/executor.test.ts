import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { LoopbackBox, until } from '../../../test/support/loopback-box.ts';
import { startCapExecutor } from './executor.ts';
import { PLUGINS_DIR } from './plugin-folder.ts';

let box: LoopbackBox;
let home: string;
let executor: { stop(): void } | undefined;
/** What the box has queued, and the input of each job. */
let queued: { id: string; capability: string }[];
let inputs: Record<string, unknown>;

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  box = await new LoopbackBox().start();
  home = mkdtempSync(join(tmpdir(), 'brelo-jobs-'));
  mkdirSync(join(home, PLUGINS_DIR), { recursive: true });
  queued = [];
  inputs = {};
  box.answer = ({ method, path }) => {
    if (method !== 'GET') return undefined;
    if (path.startsWith('/api/cap?')) return { jobs: queued };
    return { input: inputs[path.replace('/api/cap/', '')] };
  };
});

afterEach(async () => {
  executor?.stop();
  await box.close();
  rmSync(home, { recursive: true });
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const install = (name: string, rest: string, folder = join(home, PLUGINS_DIR)) =>
  writeFileSync(join(folder, `${name}.yaml`), `name: ${name}\ndescription: Does ${name}\n${rest}`);

function start(): void {
  const config = { projects: [], serverUrl: box.url, boxToken: 'secret', pluginsEnabled: true };
  executor = startCapExecutor(() => config, { platform: 'linux', home, env: { ...process.env, HOME: home } });
}

const reports = (id: string) => box.on(`/api/cap/${id}/done`).map(request => request.body);
const done = (...steps: object[]) => ({
  status: 'done',
  result: { steps: steps.map(step => ({ code: 0, skipped: false, ...step })) },
});
const failed = (error: string) => ({ status: 'failed', error });
const MINUTE = 60_000;

test.each<[string, string, number, object]>([
  ['succeeds', 'steps: [{run: echo made}]', 0, done({ name: 'echo' })],
  ['fails', 'steps: [{run: exit 3}, {run: echo never}]', 0, failed('step 1 (exit) exited with code 3')],
  ['is killed from outside', 'steps: [{run: kill -9 $$}]', 0, failed('step 1 (kill) exited with code 137')],
  [
    'takes longer than its step may',
    'steps: [{run: sleep 60, timeout: 5s, continue_on_error: true}]',
    5_000,
    failed('step 1 (sleep) timed out after 5s'),
  ],
  ['takes longer than any job may', 'steps: [{run: sleep 60}]', 25 * MINUTE, failed('job timed out')],
  [
    'goes on after a failure and leaves a step out',
    'steps: [{run: exit 3, continue_on_error: true}, {run: x, if: inputs.more}, {run: "[ $A$B = 12 ]", env: {B: "2"}, name: sum}]\nenv: {A: "1", B: "1"}',
    0,
    done({ name: 'exit', code: 3 }, { name: 'x', skipped: true }, { name: 'sum' }),
  ],
  [
    'lacks an input',
    'inputs: [{id: a, description: A, type: string}]',
    0,
    failed('supplied inputs: a: required input is missing'),
  ],
  ['has no folder', 'steps: [{run: ls, cwd: ~/gone}]', 0, failed('cwd: HOME/gone does not exist')],
])(
  'a job that %s is reported so, once more when refused, and the next one runs',
  async (_, plugin, ms, report) => {
    install('first', plugin);
    install('next', 'steps: [{run: echo on}]');
    queued = [
      { id: 'a', capability: 'first' },
      { id: 'b', capability: 'next' },
    ];
    const { answer } = box;
    box.answer = request =>
      reports('a').length === 1 && request.path === '/api/cap/a/done' ? 500 : answer(request);
    start();
    if (ms > 0) {
      // The log's first batch tells that the step runs.
      await until(() => {
        vi.advanceTimersByTime(100);
        return box.on('/api/cap/a/log').length > 0;
      });
      await vi.advanceTimersByTimeAsync(ms);
    }
    await until(() => reports('a').length === 1);
    expect(box.on('/api/cap/b/start')).toEqual([]);
    await until(() => {
      vi.advanceTimersByTime(100);
      return reports('a').length === 2;
    });
    const expected = JSON.parse(JSON.stringify(report).replace('HOME', home));
    expect(reports('a')).toEqual([expected, expected]);
    await until(() => reports('b').length === 1);
    expect(reports('b')).toEqual([done({ name: 'echo' })]);
    const log = box.on('/api/cap/b/log').map(request => (request.body as { chunk: string }).chunk);
    expect(log.join('')).toBe('--- step 1: echo ---\n[stdout] on\n');
  },
);

test('jobs for this desktop run once each, and no id leads to another path', async () => {
  queued = [{ id: 'waiting', capability: 'lint' }];
  start();
  await until(() => box.streams.size === 1 && reports('waiting').length === 1);
  expect(reports('waiting')).toEqual([failed('unknown plugin "lint"; installed: (none)')]);
  const jobs = [
    { id: 'waiting' },
    { id: 'for-the-box', host: 'box' },
    { id: 'legacy', host: 'mac' },
    { id: 7 },
    { id: '..' },
    { id: '../../auth/revoke?x' },
    { id: 'last' },
  ];
  for (const job of jobs) box.tell('capJob', { capability: 'lint', ...job });
  await until(() => reports('last').length === 1);
  const claims = box.requests.map(request => request.path).filter(path => path.endsWith('/start'));
  expect(claims).toEqual([
    '/api/cap/waiting/start',
    '/api/cap/legacy/start',
    '/api/cap/..%2F..%2Fauth%2Frevoke%3Fx/start',
    '/api/cap/last/start',
  ]);
  expect(box.requests.every(request => request.headers.authorization === 'Bearer secret')).toBe(true);
});

test('a job whose working tree moves under it is worth nothing', async () => {
  const git = (...args: string[]) => execFileSync('git', ['-C', home, ...args], { encoding: 'utf8' }).trim();
  const commit = '-c user.name=a -c user.email=a@b commit --quiet --allow-empty -m x';
  git('init', '--quiet');
  git(...commit.split(' '));
  const before = git('rev-parse', 'HEAD');
  install('move', `steps: [{run: git ${commit}, cwd: "~"}]`);
  queued = [{ id: 'a', capability: 'move' }];
  start();
  await until(() => reports('a').length === 1);
  expect(reports('a')).toEqual([
    failed(
      `working tree moved during the job: ${home} was ${before} at start, ${git('rev-parse', 'HEAD')} ` +
        'after the build — result discarded (another process reset the clone)',
    ),
  ]);
});

test('a job installs a plugin, and the box is told of the new list', async () => {
  const yaml = 'name: lint\ndescription: Looks\ntimeout: 1m\nsteps: [{run: ls}]\n';
  inputs = { good: { name: 'lint', yaml }, bad: { name: '../lint', yaml } };
  queued = ['bad', 'good'].map(id => ({ id, capability: 'plugin.write' }));
  install('Broken', '');
  install('other', 'steps: []');
  writeFileSync(join(home, PLUGINS_DIR, 'notes.yml'), '');
  start();
  await until(() => reports('good').length === 1);
  expect(reports('good')).toEqual([{ status: 'done', result: { name: 'lint', valid: true } }]);
  expect(reports('bad')).toEqual([
    failed('plugin.write: manifest name "lint" must match input.name "../lint"'),
  ]);
  expect(readFileSync(join(home, PLUGINS_DIR, 'lint.yaml'), 'utf8')).toBe(yaml);
  expect(existsSync(join(home, '.brelo/lint.yaml'))).toBe(false);

  const published = () => box.on('/api/plugins/registry');
  const before = published().length;
  await until(() => {
    vi.advanceTimersByTime(100);
    return published().length > before;
  });
  const nothing = { description: '', inputs: [], valid: false, stepCount: 0, timeoutMs: null };
  const rows = published().at(-1)?.body as { name: string }[];
  expect(rows.sort((a, b) => a.name.localeCompare(b.name))).toEqual([
    {
      ...nothing,
      name: 'Broken',
      yaml: '',
      error: 'filename "Broken.yaml": name must match ^[a-z0-9][a-z0-9-]{0,62}$',
    },
    { name: 'lint', description: 'Looks', inputs: [], valid: true, yaml, stepCount: 1, timeoutMs: MINUTE },
    {
      ...nothing,
      name: 'other',
      yaml: expect.any(String),
      error: 'steps: steps: at least one step is required',
    },
  ]);
});

test('with the switch off nothing happens', () => {
  const config = { projects: [], serverUrl: box.url };
  startCapExecutor(() => config, { platform: 'linux', home: join(home, 'off'), env: {} }).stop();
  expect(existsSync(join(home, 'off'))).toBe(false);
});
