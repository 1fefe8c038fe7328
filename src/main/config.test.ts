/*
 * Checks migrateConfig and HostConfig against a real config.json in a temporary folder that lives
 * for one test. load() builds a new HostConfig over the same path, so calling it again after a
 * commit shows what a restart would find, while config.current shows what the running one holds.
 * The tests of failing writes compare the two, since memory and disk may then differ.
 */
import {
  chmodSync,
  chownSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { MemoryShell } from '../../test/support/memory-shell.ts';
import { configPath, HostConfig, migrateConfig } from './config.ts';

const TOKEN = '0123456789abcdef0123456789abcdef';
const BALANCED = { preset: 'balanced' };

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'brelo-config-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Shared by the loads below, so that what one HostConfig has sealed another can open.
 */
const { secrets } = new MemoryShell('');
const write = (content: unknown) =>
  writeFileSync(configPath(folder), typeof content === 'string' ? content : JSON.stringify(content));
const onDisk = () => JSON.parse(readFileSync(configPath(folder), 'utf8'));
function load(with_: ConstructorParameters<typeof HostConfig>[1] = secrets) {
  const config = new HostConfig(configPath(folder), with_);
  config.loadConfig();
  return config;
}

// Stored keys are spread over the defaults, so a stored null for modelRouting wins over the
// preset. A project without tmuxSession is rebuilt from name and defaultCwd: { name: 'a', extra: 1
// } loses extra, while the one with tmuxSession 'b' passes as it is. The old switch counts when it
// is exactly true and pluginsEnabled is absent, so a stored false stands.
test.each([
  ['nothing known', { newer: { a: 1 } }, { projects: [], modelRouting: BALANCED, newer: { a: 1 } }],
  ['a routing of its own', { modelRouting: null }, { projects: [], modelRouting: null }],
  [
    'the old plugin switch',
    { capExecutorEnabled: true },
    { projects: [], modelRouting: BALANCED, pluginsEnabled: true },
  ],
  [
    'both switches',
    { capExecutorEnabled: true, pluginsEnabled: false },
    { projects: [], modelRouting: BALANCED, pluginsEnabled: false },
  ],
  ['an old switch that is only truthy', { capExecutorEnabled: 1 }, { projects: [], modelRouting: BALANCED }],
  [
    'retired keys',
    {
      sessions: [],
      host: 'h',
      user: 'u',
      identityFile: 'i',
      transport: 't',
      uploadCleanupHours: 1,
      iosBuildRepoPath: 'r',
      iosSimulatorName: 's',
    },
    { projects: [], modelRouting: BALANCED },
  ],
  [
    'old projects',
    { projects: [{ name: 'a', extra: 1 }, {}, { tmuxSession: 'b', extra: 2 }, { defaultCwd: '/c' }] },
    {
      projects: [
        { tmuxSession: 'a', defaultCwd: '~' },
        { tmuxSession: 'untitled', defaultCwd: '~' },
        { tmuxSession: 'b', extra: 2 },
        { tmuxSession: 'untitled', defaultCwd: '/c' },
      ],
      modelRouting: BALANCED,
    },
  ],
  ['no record at all', [1, 2], { projects: [], modelRouting: BALANCED }],
])('a file with %s', (_what, stored, expected) => {
  expect(migrateConfig(stored)).toEqual(expected);
});

// The first breaks JSON.parse, the other two migrateProjects. read() catches both alike, so even a
// readable serverUrl is given up.
test.each([
  ['half-written', '{"serverUrl": "https://b'],
  ['a project that is no record', { serverUrl: 'https://b', projects: ['a'] }],
  ['projects that are no list', { serverUrl: 'https://b', projects: { a: 1 } }],
])('a broken file (%s) gives the defaults and stays until the first change', (_what, content) => {
  write(content);
  const before = readFileSync(configPath(folder), 'utf8');
  const config = load();
  expect(config.current).toEqual({ projects: [], modelRouting: BALANCED });
  expect(readFileSync(configPath(folder), 'utf8')).toBe(before);
  config.commit({ pluginsEnabled: true });
  expect(onDisk()).toEqual({ projects: [], modelRouting: BALANCED, pluginsEnabled: true });
});

describe('the box token', () => {
  test('never lies in the file as it is, and comes back whole', () => {
    write({ boxToken: TOKEN, serverUrl: 'https://b' });
    const config = load();
    expect(config.current.boxToken).toBe(TOKEN);
    config.commit({ theme: 'light' });
    expect(readFileSync(configPath(folder), 'utf8')).not.toContain(TOKEN);
    expect(load().current).toMatchObject({ boxToken: TOKEN, serverUrl: 'https://b', theme: 'light' });
  });

  test('waits in the file while its key is away, until another pairing or none takes its place', () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const locked = {
      seal: secrets.seal,
      open: () => {
        throw new Error('locked');
      },
    };
    load().commit({ boxToken: TOKEN });
    const config = load(locked);
    expect(config.current.boxToken).toBe('');
    // The patch has no boxToken, so saveConfig writes the kept sealed text instead of the empty
    // token in memory.
    config.commit({ pluginsEnabled: true });
    expect(load().current.boxToken).toBe(TOKEN);
    // The key's presence in the patch ends the keeping, so an empty token does it too.
    config.commit({ boxToken: '' });
    expect(onDisk().boxToken).toBe('');
  });
});

test('writes a private file that reads well', () => {
  const nested = join(folder, 'new', 'folder');
  const config = new HostConfig(configPath(nested), secrets);
  config.loadConfig();
  config.commit({ pluginsEnabled: true });
  // The mask drops the file type bits. The draft gets its mode when it is opened, and the rename
  // keeps it.
  expect(statSync(configPath(nested)).mode & 0o777).toBe(0o600);
  expect(readFileSync(configPath(nested), 'utf8')).toBe(
    '{\n  "projects": [],\n  "modelRouting": {\n    "preset": "balanced"\n  },\n  "pluginsEnabled": true\n}',
  );
});

describe('a write that fails leaves the old pairing on disk and says so', () => {
  const pairing = { serverUrl: 'https://old', boxToken: TOKEN };

  test.runIf(process.platform === 'linux')('on a full disk', () => {
    load().commit(pairing);
    const config = load();
    // The draft's path now leads to a device that refuses writes for lack of space. replaceFile
    // fails before its rename and then removes the link, so the next commit can succeed. That one
    // also brings the new serverUrl to disk, since memory kept it.
    symlinkSync('/dev/full', `${configPath(folder)}.new`);
    expect(() => config.commit({ serverUrl: 'https://new' })).toThrow('ENOSPC');
    expect(config.current.serverUrl).toBe('https://new');
    expect(load().current).toMatchObject(pairing);
    config.commit({ theme: 'dark' });
    expect(load().current).toMatchObject({ serverUrl: 'https://new', theme: 'dark' });
  });

  test.runIf(process.platform !== 'win32')('in a folder that may only be read', () => {
    load().commit(pairing);
    const config = load();
    const root = process.getuid!() === 0;
    // Root may write whatever the mode says, so the test goes on as another user. The file changes
    // hands too: with mode 0600 load() could not read it otherwise.
    if (root) for (const path of [folder, configPath(folder)]) chownSync(path, 65534, 65534);
    chmodSync(folder, 0o500);
    try {
      if (root) process.seteuid!(65534);
      expect(() => config.commit({ serverUrl: 'https://new' })).toThrow('EACCES');
      expect(load().current).toMatchObject(pairing);
    } finally {
      // Root's rights come back for the tests that follow, and the folder becomes writable so that
      // afterEach can empty it.
      if (root) process.seteuid!(0);
      chmodSync(folder, 0o700);
    }
  });
});
