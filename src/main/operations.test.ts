/*
 * Exercises the page's operations from the outside. Before each test the host starts anew on an
 * in-memory shell with a temporary folder, beside a box that listens on loopback. Most tests set
 * `box.answer`, send a channel call through `shell.ask`, and then compare the reply with what the
 * box received, what the shell recorded and what lies on disk. Replies held back in closures such
 * as `late` let a test fix the order of two overlapping operations. A few tests call an imported
 * function directly, where a time limit, a platform or the end of the process has to be chosen.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import type { ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { LoopbackBox } from '../../test/support/loopback-box.ts';
import { MemoryShell } from '../../test/support/memory-shell.ts';
import { dropUnfinished, localFileName } from './download.ts';
import { type HostParts, startHost } from './host.ts';
import { claimPairing } from './pairing.ts';

const TOKEN = '0123456789abcdef0123456789abcdef';
/**
 * It has the same shape as a token, 32 lower-case hex digits, so several tests use it as a second
 * valid token that can be told from TOKEN.
 */
const BOX_ID = 'fedcba9876543210fedcba9876543210';
const GRANT = { box_token: TOKEN, box_id: BOX_ID };

/**
 * Stands in for the background services, so that the host under test runs its page operations
 * alone.
 */
const noServices: HostParts = {
  wireUpdater: () => {},
  startServices: () => ({ stop: () => {}, stopScreenshots: () => {} }),
};

let folder: string;
let shell: MemoryShell;
let box: LoopbackBox;

// The spy silences warnings and also counts them for the title bar test. The host starts last
// because it needs the shell and its folder.
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  folder = mkdtempSync(join(tmpdir(), 'brelo-operations-'));
  shell = new MemoryShell(folder);
  box = await new LoopbackBox().start();
  await startHost(shell, [], noServices);
});
// The box closes before its folder goes, and restoring the mocks gives `console.warn` back, so
// that no count carries over into the next test.
afterEach(async () => {
  await box.close();
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

const onDisk = () => JSON.parse(readFileSync(join(folder, 'config.json'), 'utf8'));
/**
 * Replaces `box.answer`, so a test that wants another reply must set it after pairing, not before.
 */
async function pair(token = TOKEN) {
  box.answer = () => ({ ...GRANT, box_token: token });
  expect(await shell.ask('auth:claim', { serverUrl: box.url, code: '123456' })).toMatchObject({ ok: true });
}

describe('a claim', () => {
  test('writes the pairing and opens the way to that box alone', async () => {
    box.answer = () => GRANT;
    // The spaces and trailing slashes must be gone from the stored address, and the box's own id
    // must win over the one sent along.
    const claim = { serverUrl: ` ${box.url}// `, boxId: 'ignored', code: '12345' };
    expect(await shell.ask('auth:claim', claim)).toEqual({ ok: true, boxToken: TOKEN, boxId: BOX_ID });
    expect(box.requests).toMatchObject([
      { method: 'POST', path: '/auth/claim', body: { pairing_code: '12345' } },
    ]);
    expect(box.requests[0]?.headers.authorization).toBeUndefined();
    const pairing = { serverUrl: box.url, boxId: BOX_ID, boxToken: TOKEN };
    expect(await shell.ask('config:get')).toMatchObject(pairing);
    // The file holds the token sealed, while `config:get` above hands it to the page in plain
    // form.
    expect(onDisk()).toMatchObject({ ...pairing, boxToken: shell.secrets.seal(TOKEN) });
    expect(shell.server).toBe(box.url);
  });

  // The upper-case token shows that the form is checked to the letter. The redirect points back at
  // the same box, so following it would show up as a second request.
  test.each([
    [400, 'wrong_code'],
    [401, 'server_error'],
    [429, 'rate_limited'],
    [{ ...GRANT, box_token: TOKEN.toUpperCase() }, 'invalid_response'],
    [(reply: ServerResponse) => void reply.end('<html>'), 'invalid_response'],
    [(reply: ServerResponse) => void reply.destroy(), 'network'],
    [(reply: ServerResponse) => void reply.writeHead(302, { location: box.url }).end(), 'server_error'],
  ])('answered with %j is %s and changes nothing', async (answer, kind) => {
    box.answer = () => answer;
    expect(await shell.ask('auth:claim', { serverUrl: box.url, code: '123456' })).toMatchObject({
      ok: false,
      kind,
    });
    expect(box.requests).toHaveLength(1);
    expect(existsSync(join(folder, 'config.json'))).toBe(false);
    expect(shell.server).toBeNull();
  });

  test.each([{}, { boxId: BOX_ID.slice(1) }, { serverUrl: 'box.example' }, { serverUrl: 'file:///etc' }])(
    'without an address to go to (%j) is a network failure',
    async input => {
      expect(await shell.ask('auth:claim', { ...input, code: '123456' })).toMatchObject({ kind: 'network' });
    },
  );

  // Calls `claimPairing` directly to give it a limit of 50 ms. The reply begins in time but its
  // body is finished only after the limit, so the limit has to cover reading the body and not just
  // the headers.
  test('that comes too late is never written', async () => {
    const persist = vi.fn();
    let late = () => {};
    box.answer = () => reply => {
      reply.writeHead(200).write(JSON.stringify(GRANT).slice(0, 10));
      late = () => reply.end(JSON.stringify(GRANT).slice(10));
    };
    expect(await claimPairing({ serverUrl: box.url, code: '1' }, persist, 50)).toMatchObject({
      kind: 'network',
    });
    late();
    // Leaves the late bytes time to arrive; checked at once, `persist` would look unused whatever
    // the code did.
    await new Promise(resolve => setTimeout(resolve, 20));
    expect(persist).not.toHaveBeenCalled();
  });

  // In both cases a second claim succeeds before the first is answered. The first reply carries
  // BOX_ID as its token, so the final configuration shows which of the two was written.
  test.each(['cancelled', 'overtaken'])('that was %s meanwhile is never written', async how => {
    let late = () => {};
    box.answer = () => reply => {
      late = () => reply.end(JSON.stringify({ ...GRANT, box_token: BOX_ID }));
    };
    const claim = shell.ask('auth:claim', { serverUrl: box.url, code: '123456' });
    // The first request must have reached the box before `pair` replaces the answer, or it would
    // get the second claim's reply and `late` would still do nothing.
    await vi.waitFor(() => expect(box.requests).toHaveLength(1));
    if (how === 'cancelled') await shell.ask('auth:cancel-claim');
    await pair();
    late();
    expect(await claim).toMatchObject({ ok: false });
    expect(await shell.ask('config:get')).toMatchObject({ boxToken: TOKEN });
  });
});

// Both boxes answer with the same id and token, so the address is all that tells them apart.
// Pairing again with the first keeps the permission; pairing with the other loses it.
test('plugins stay allowed to the box that they were allowed to, not to another that bears its id', async () => {
  await pair();
  await shell.ask('plugins:set-enabled', true);
  await pair();
  expect(await shell.ask('plugins:get-enabled')).toBe(true);
  const other = await new LoopbackBox().start();
  other.answer = () => GRANT;
  await shell.ask('auth:claim', { serverUrl: other.url, code: '123456' });
  await other.close();
  expect(await shell.ask('plugins:get-enabled')).toBe(false);
});

describe('the end of a pairing', () => {
  // The outcome tells how the box replied, but the pairing is cleared here in every case, even
  // when the connection breaks off.
  test.each([
    [200, { ok: true }],
    [204, { kind: 'unexpected' }],
    [401, { kind: 'auth_rejected' }],
    [503, { kind: 'server_error' }],
    [(reply: ServerResponse) => void reply.destroy(), { kind: 'network' }],
  ])('answered with %s clears it here', async (answer, outcome) => {
    await pair();
    box.answer = () => answer;
    expect(await shell.ask('auth:unpair')).toMatchObject(outcome);
    expect(box.requests.at(-1)).toMatchObject({ method: 'DELETE', path: '/auth/revoke', body: undefined });
    expect(box.requests.at(-1)?.headers.authorization).toBe(`Bearer ${TOKEN}`);
    expect(onDisk()).toMatchObject({ serverUrl: '', boxId: '', boxToken: '', projects: [] });
    expect(shell.server).toBeNull();
  });

  test('asks nobody when there is none', async () => {
    expect(await shell.ask('auth:unpair')).toEqual({ ok: false, kind: 'network', message: '' });
    expect(box.requests).toEqual([]);
  });

  // The revocation is held open while a new pairing with another token is made. Its late answer
  // may still report success, but must not clear the newer pairing.
  test('leaves alone the pairing that was made while the old box was silent', async () => {
    await pair();
    let answerRevoke = () => {};
    box.answer = () => reply => {
      answerRevoke = () => reply.writeHead(200).end();
    };
    const unpaired = shell.ask('auth:unpair');
    // Without this wait `pair` could swap the answer first, and `answerRevoke` would never be set.
    await vi.waitFor(() => expect(box.on('/auth/revoke')).toHaveLength(1));
    await pair(BOX_ID);
    answerRevoke();
    expect(await unpaired).toEqual({ ok: true });
    expect(await shell.ask('config:get')).toMatchObject({ serverUrl: box.url, boxToken: BOX_ID });
  });
});

describe('a download', () => {
  const download = (remotePath: string, name = '') =>
    shell.ask('agent:download-to-downloads', remotePath, name);
  const saved = () => (existsSync(shell.paths.downloads) ? readdirSync(shell.paths.downloads).sort() : []);

  test('takes the next free name, even beside another that runs at the same time', async () => {
    await pair();
    box.answer =
      ({ path }) =>
      reply =>
        void reply.end(`bytes of ${path}`);
    mkdirSync(shell.paths.downloads);
    // A link to nothing looks absent to `existsSync`, yet its name is taken. Three downloads
    // therefore get "plot.png", "plot (2).png" and "plot (3).png", and nothing is written through
    // the link to its target.
    symlinkSync(join(folder, 'elsewhere'), join(shell.paths.downloads, 'plot (1).png'));
    await Promise.all([download('/out/a b/plot.png'), download('/out/plot.png'), download('/out/plot.png')]);
    expect(saved()).toEqual(['plot (1).png', 'plot (2).png', 'plot (3).png', 'plot.png']);
    expect(existsSync(join(folder, 'elsewhere'))).toBe(false);
    expect(box.requests.at(-1)?.headers.authorization).toBe(`Bearer ${TOKEN}`);

    // A given name wins over that of the remote path and loses its folders, so "../../.env" lands
    // as ".env". The remote path is encoded whole, which keeps its "&" and "=" from becoming a
    // parameter of their own.
    const path = await download('/x/&y=1', '../../.env');
    expect(path).toBe(join(shell.paths.downloads, '.env'));
    expect(readFileSync(path as string, 'utf8')).toBe('bytes of /api/download?path=%2Fx%2F%26y%3D1');
    // The number goes before the last extension, and a leading dot doesn't start one: ".env (1)",
    // but "archive.tar (1).gz".
    expect(await download('/x', '.env')).toBe(join(shell.paths.downloads, '.env (1)'));
    await download('/x', 'archive.tar.gz');
    expect(await download('/x', 'archive.tar.gz')).toBe(join(shell.paths.downloads, 'archive.tar (1).gz'));
  });

  test.each([
    ['refused', 404],
    ['redirected', (reply: ServerResponse) => void reply.writeHead(302, { location: '/' }).end('x')],
    [
      'broken off',
      (reply: ServerResponse) => {
        // Announces 100 bytes and sends 4, then waits briefly before cutting the connection, so
        // that the download has begun when it fails.
        reply.writeHead(200, { 'content-length': 100 }).write('half');
        setTimeout(() => reply.destroy(), 20);
      },
    ],
  ])('that is %s leaves nothing behind', async (_what, answer) => {
    await pair();
    box.answer = () => answer;
    expect(await download('/out/plot.png')).toBe('');
    expect(saved()).toEqual([]);
  });

  // The partial file already bears its final name, so something must remove it if the process
  // ends. The test checks that `dropUnfinished` listens for the exit and then calls it by hand,
  // since a real exit would end the test run.
  test('that the end of the host cuts off leaves nothing behind', async () => {
    await pair();
    box.answer = () => reply => void reply.writeHead(200).write('half');
    const cutOff = download('/out/plot.png');
    await vi.waitFor(() => expect(saved()).toEqual(['plot.png']));
    expect(process.listeners('exit')).toContain(dropUnfinished);
    dropUnfinished();
    expect(saved()).toEqual([]);
    await box.close();
    expect(await cutOff).toBe('');
  });

  test('asks nobody while unpaired', async () => {
    expect(await download('/out/plot.png')).toBe('');
    expect(box.requests).toEqual([]);
  });

  // Columns are the wanted name, its form on Linux and its form on Windows. A backslash separates
  // folders only on Windows, where a colon would also name a hidden stream of the file. "aux" is a
  // reserved device there even with an extension, while "console" merely begins like one. Where
  // nothing usable remains, the name is "file".
  test.each([
    ['../x.txt', 'x.txt', 'x.txt'],
    ['..', 'file', 'file'],
    ['/', 'file', 'file'],
    ['..\\..\\Start\\run.bat', '..\\..\\Start\\run.bat', 'run.bat'],
    ['C:\\', 'C:\\', 'file'],
    ['a.txt:hidden.exe', 'a.txt:hidden.exe', 'a.txt_hidden.exe'],
    ['aux.h', 'aux.h', '_aux.h'],
    ['console.log', 'console.log', 'console.log'],
    ['.. ', '.. ', 'file'],
    ['a\0b', 'a_b', 'a_b'],
  ])('called %j is saved as %j, on Windows as %j', (wanted, here, onWindows) => {
    expect(localFileName(wanted, 'linux')).toBe(here);
    expect(localFileName(wanted, 'win32')).toBe(onWindows);
  });
});

test('only web and mail addresses are opened', async () => {
  // The address is opened in its parsed form, hence the lower-case scheme and the added slash.
  await shell.ask('shell:open-external', 'HTTPS://example.com');
  for (const address of ['file:///bin/sh', 'smb://evil/share', '/bin/sh', '', null]) {
    await expect(shell.ask('shell:open-external', address)).rejects.toThrow('Only web and mail addresses');
  }
  expect(shell.opened).toEqual(['https://example.com/']);
});

test('reveals what exists, below the home folder too', async () => {
  writeFileSync(join(folder, 'a.txt'), '');
  // Only the first two name something that exists. A bare "~" isn't expanded, and what is empty or
  // absent is passed over without an error.
  for (const path of ['~/a.txt', join(folder, 'a.txt'), '~', '', '~/b.txt', join(folder, 'b.txt')]) {
    await shell.ask('shell:reveal-in-folder', path);
  }
  expect(shell.revealed).toEqual([join(folder, 'a.txt'), join(folder, 'a.txt')]);
});

test('reads a local file, or says why it cannot', async () => {
  writeFileSync(join(folder, 'a.bin'), Buffer.from([0, 255, 10]));
  expect(await shell.ask('fs:read-local-file', join(folder, 'a.bin'))).toEqual(Buffer.from([0, 255, 10]));
  await expect(shell.ask('fs:read-local-file', join(folder, 'none'))).rejects.toThrow('ENOENT');
});

test('the plugin switch is on only for exactly true', async () => {
  for (const [value, on] of [
    [true, true],
    ['true', false],
    [1, false],
  ]) {
    await shell.ask('plugins:set-enabled', value);
    expect(await shell.ask('plugins:get-enabled')).toBe(on);
  }
});

test('the downloads folder is an absolute path, one below the home folder, or none', async () => {
  const folderAfter = async (typed: string) => {
    await shell.ask('downloads:set-dir', typed);
    return ((await shell.ask('config:get')) as { downloadsDir: string }).downloadsDir;
  };
  expect(await folderAfter(' ~/inbox ')).toBe(join(shell.paths.home, 'inbox'));
  await expect(folderAfter('inbox')).rejects.toThrow('absolute path');
  expect(await folderAfter('')).toBe('');
});

test('the file dialog answers a path or that there is none', async () => {
  expect(await shell.ask('dialog:show-open-file')).toEqual({ canceled: true });
  shell.chosenFile = '/home/u/.ssh/id';
  expect(await shell.ask('dialog:show-open-file')).toEqual({ canceled: false, path: '/home/u/.ssh/id' });
});

// The last two columns say whether the colours are applied and how many warnings follow. Windows
// warns of colours it refuses; elsewhere the call is ignored silently, even with null.
test.each([
  ['win32', { color: '#FAF9F7', symbolColor: '#0b1020' }, true, 0],
  ['win32', { color: '#fff', symbolColor: '#0b1020' }, false, 1],
  ['win32', { color: 'red;}' }, false, 1],
  ['linux', { color: '#FAF9F7', symbolColor: '#0b1020' }, false, 0],
  ['linux', null, false, 0],
])('on %s the title bar takes %j: %s', async (platform, colors, taken, warnings) => {
  // This needs a shell of its own: `registerHandlers` reads the platform once, so it must be set
  // before the host starts.
  const windows = new MemoryShell(folder);
  windows.platform = platform;
  await startHost(windows, [], noServices);
  await windows.ask('window:set-title-bar-overlay', colors);
  expect(windows.windows()[0]?.titleBar).toEqual(taken ? colors : null);
  expect(console.warn).toHaveBeenCalledTimes(warnings);
});
