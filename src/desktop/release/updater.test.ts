/** The updater with a real feed, real archives and a real folder. Only the release in them is tiny. */
import { execFileSync } from 'node:child_process';
import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { LoopbackBox } from '../../../test/support/loopback-box.ts';
import { classifyUpdateError } from '../../main/services/updates.ts';
import type { UpdateEvent } from '../api.ts';
import { runner } from '../os/command.ts';
import { Installation } from './installation.ts';
import { FeedUpdater } from './updater.ts';

const keys = generateKeyPairSync('ed25519');
const run = runner(process.env);
let root: string;
let server: LoopbackBox;
let installation: Installation;

/**
 * The script prints its version whatever it is asked, which is enough for `Installation`: that
 * runs it with `--version` and compares the answer. It has to be executable.
 */
const writeRelease = async (folder: string, version: string) =>
  writeFileSync(join(folder, 'brelo-ui'), `#!/bin/sh\necho ${version}\n`, { mode: 0o755 });
/**
 * Dot-folders are listed too, so a scratch folder left behind shows up in the comparisons.
 */
const versions = () => readdirSync(join(root, 'versions')).sort();
const starting = async () => (await run([join(root, 'current', 'brelo-ui')])).trim();

/**
 * `fields` and `holds` act before the signing, so the signature still holds and a later check has
 * to refuse. `feed` and `archive` change what the server sends after it.
 */
interface Change {
  /** Of the feed's text. */
  fields?: object;
  key?: KeyObject;
  /** What the archive's program says that it is. */
  holds?: string;
  feed?(envelope: { text: string; signature: string }): string;
  archive?(bytes: Buffer, reply: ServerResponse): void;
}

/** Version 1.9.0, with 1.10.0 on its feed. */
async function updaterBefore({ fields, key = keys.privateKey, holds = '1.10.0', feed, archive }: Change) {
  mkdirSync(join(root, 'new'));
  await writeRelease(join(root, 'new'), holds);
  const bytes = execFileSync('tar', ['-cz', 'new'], { cwd: root });
  const sha512 = createHash('sha512').update(bytes).digest('base64');
  const ours = { channel: 'prod', target: 'linux-x64' };
  // `fields` comes last and so wins over the true values. Size and hash describe the real archive,
  // whatever its program claims to be.
  const text = JSON.stringify({
    ...ours,
    version: '1.10.0',
    file: 'a.tar.gz',
    size: bytes.length,
    sha512,
    ...fields,
  });
  // The signature covers these exact bytes of text, not the object, because the reader verifies
  // the string before it parses it. Ed25519 takes no separate digest, hence the null.
  const envelope = { text, signature: sign(null, Buffer.from(text), key).toString('base64') };
  server.answer =
    ({ path }) =>
    (reply: ServerResponse) => {
      if (path === '/linux-x64.json') reply.end((feed ?? JSON.stringify)(envelope));
      else if (archive) archive(bytes, reply);
      else reply.end(bytes);
    };
  const publicKey = keys.publicKey.export({ type: 'spki', format: 'pem' }).toString();
  const restart = vi.fn();
  const updater = new FeedUpdater({
    ...ours,
    version: '1.9.0',
    feed: server.url,
    publicKey,
    installation,
    run,
    restart,
  });
  const events: UpdateEvent[] = [];
  updater.on(event => events.push(event));
  return { updater, events, restart };
}

describe.skipIf(process.platform === 'win32')('an installed release', () => {
  beforeEach(async () => {
    root = mkdtempSync(join(tmpdir(), 'brelo-signature-'));
    server = await new LoopbackBox().start();
    installation = new Installation(root, run);
    // The link points into `versions`, so the release has to be there before the switch.
    await installation.add('1.9.0', folder => writeRelease(folder, '1.9.0'));
    installation.switchTo('1.9.0');
  });
  afterEach(async () => {
    await server.close();
    rmSync(root, { recursive: true });
  });

  // Two downloads at once share one fetch, and a third after them needs none. Until
  // `quitAndInstall` the link still leads to 1.9.0.
  test('fetches an update once, and starts it only at the word', async () => {
    const { updater, events, restart } = await updaterBefore({});
    expect(await updater.check()).toEqual({ version: '1.10.0', newer: true });
    expect(server.on('/a.tar.gz')).toEqual([]);
    await Promise.all([updater.download(), updater.download()]);
    expect(events.map(({ type }) => type)).toEqual(['checking', 'available', 'progress', 'downloaded']);
    await updater.download();
    expect(server.on('/a.tar.gz')).toHaveLength(1);
    expect(await starting()).toBe('1.9.0');
    updater.quitAndInstall();
    // Quitting takes a moment, in which the button can be pressed again.
    updater.quitAndInstall();
    expect(await starting()).toBe('1.10.0');
    expect(restart).toHaveBeenCalledOnce();
  });

  // The kind is read from the words of the error, so these cases also hold the messages to what
  // `classifyUpdateError` knows. `../2.0.0` is properly signed and fails at the version pattern. A
  // release that holds 1.2.0 has the right hash, but doesn't answer 1.10.0 when started. The file
  // without an end sends twice the signed size and leaves the reply open.
  test.each<[string, ReturnType<typeof classifyUpdateError>, Change]>([
    ['a tampered file', 'integrity', { archive: (bytes, reply) => reply.end(bytes.reverse()) }],
    [
      'a file without an end',
      'integrity',
      { archive: (bytes, reply) => reply.write(Buffer.concat([bytes, bytes])) },
    ],
    ['a feed of somebody else', 'integrity', { key: generateKeyPairSync('ed25519').privateKey }],
    ['a changed feed', 'integrity', { feed: signed => JSON.stringify(signed).replace('1.10.0', '1.11.0') }],
    ['an unsigned feed', 'integrity', { feed: ({ text }) => text }],
    ['another channel', 'feed', { fields: { channel: 'staging' } }],
    ['another system', 'feed', { fields: { target: 'linux-arm64' } }],
    ['a version that is a path', 'feed', { fields: { version: '../2.0.0' } }],
    ['a release that is another', 'feed', { holds: '1.2.0' }],
    ['an older version', 'transient', { fields: { version: '1.8.0' }, holds: '1.8.0' }],
    ['a sign-in page', 'transient', { feed: () => '<html>' }],
    [
      'a cut line',
      'transient',
      { archive: (bytes, reply) => reply.write(bytes.subarray(9), () => reply.destroy()) },
    ],
  ])('stays as it is after %s (%s)', async (_, kind, change) => {
    // Some changes fail in the check and others in the download; chained like this, either one
    // rejects. There must be exactly one error event for it.
    const { updater, events, restart } = await updaterBefore(change);
    await expect(updater.check().then(() => updater.download())).rejects.toThrow();
    expect(
      events.flatMap(event => (event.type === 'error' ? classifyUpdateError(event.message) : [])),
    ).toEqual([kind]);
    expect(() => updater.quitAndInstall()).toThrow();
    expect(restart).not.toHaveBeenCalled();
    expect([versions(), await starting()]).toEqual([['1.9.0'], '1.9.0']);
  });

  test('knows a full disk, whatever language the system speaks', async () => {
    const { updater } = await updaterBefore({});
    await updater.check();
    // The English words come only under `LC_ALL=C`, and they are what a full disk is known by.
    // With the other text the failure would get another kind.
    const words = '[ "$LC_ALL" = C ] && echo "No space left on device" >&2 || echo "Kein Speicherplatz" >&2';
    writeFileSync(join(root, 'tar'), `#!/bin/sh\n${words}\nexit 2\n`, { mode: 0o755 });
    // Set only now, because `updaterBefore` packs its archive with the real `tar`. The folder
    // comes first in the path, so its script is found instead.
    vi.stubEnv('PATH', `${root}:${process.env.PATH}`);
    const failure = await updater.download().catch((error: Error) => error.message);
    vi.unstubAllEnvs();
    expect(classifyUpdateError(String(failure))).toBe('space');
  });

  test('says so when its folder can’t be written', async () => {
    const { updater } = await updaterBefore({});
    await updater.check();
    chmodSync(join(root, 'versions'), 0o555);
    // Nothing is closed to root.
    const user = process.geteuid!();
    // Root (id 0) would write in spite of the folder's mode, so it takes another user id for the
    // download; anybody else keeps their own. The id has to be back before the mode is restored,
    // or the change could be refused.
    process.seteuid!(user || 65534);
    const failure = await updater.download().catch((error: Error) => error.message);
    process.seteuid!(user);
    chmodSync(join(root, 'versions'), 0o755);
    expect(classifyUpdateError(String(failure))).toBe('permission');
    expect([versions(), await starting()]).toEqual([['1.9.0'], '1.9.0']);
  });

  test('clears away what a killed run left unfinished, and all older versions but one', async () => {
    for (const name of ['1.2.0', '1.8.0', '1.10.0', '1.7.10']) mkdirSync(join(root, 'versions', name));
    // This fill never settles, so `add` hangs with its `.new-` folder in place, as after a kill.
    // The outer promise resolves once the filling has begun, when that folder surely exists.
    await new Promise(begun => installation.add('2.0.0', folder => new Promise(() => begun(folder))));
    // A new instance stands for the next run. Older than 1.9.0 are 1.2.0, 1.7.10 and 1.8.0, in
    // that order, and the last of them stays. 1.10.0 counts as newer, since versions are compared
    // by number, though the plain sort of `versions()` lists it first.
    await new Installation(root, run).tidy('1.9.0');
    expect(versions()).toEqual(['1.10.0', '1.8.0', '1.9.0']);
    expect(readdirSync(root).sort()).toEqual(['current', 'versions']);
  });
});
