/** Real releases, made by `npm run package` with a key of their own, and a web host for them on loopback. */
import { execFile } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { createReadStream, mkdirSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream';
import { promisify } from 'node:util';
import { dist } from './desktop.ts';
import { LoopbackBox } from './loopback-box.ts';

export const execute = promisify(execFile);

export async function makeReleases(folder: string, versions: string[]) {
  // Started before packaging, since its URL is passed to the script for each release.
  const host = await new LoopbackBox().start();
  const key = join(folder, 'key.pem');
  writeFileSync(key, generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }));
  const script = join(dist, '..', 'scripts', 'package.mjs');
  // One private key file serves both options, as the public half can be derived from it.
  const settings = ['--web-host', host.url, '--public-key', key, '--signing-key', key];
  const env = { ...process.env, NODE_ENV: 'production' };
  // The versions are packaged side by side, each into a folder of its own; one failure rejects the
  // whole call.
  await Promise.all(
    versions.map(version =>
      execute(process.execPath, [script, ...settings, '--version', version, '--out', join(folder, version)], {
        env,
      }),
    ),
  );
  return {
    /** Gives the folder, as a user has it after the download. */
    async unpack(version: string): Promise<string> {
      // Version 1.2.0 on 64-bit Linux gives `brelo-ui-1.2.0-linux-x64`, the name of both the
      // archive and the folder inside it.
      const name = `brelo-ui-${version}-${process.platform}-${process.arch}`;
      const downloads = join(folder, 'My downloads');
      mkdirSync(downloads, { recursive: true });
      await execute('tar', ['-xzf', join(folder, version, `${name}.tar.gz`), '-C', downloads]);
      return join(downloads, name);
    },
    publish(version: string) {
      // Each call replaces the former answer, so one version is on offer at a time. Only the last
      // part of the path counts: `/updates/a/b.txt` is read from `b.txt` in that version's folder.
      // The empty callback keeps a broken transfer from throwing.
      host.answer = ({ path }) =>
        path.startsWith('/updates/')
          ? (reply: ServerResponse) =>
              pipeline(createReadStream(join(folder, version, basename(path))), reply, () => {})
          : 404;
    },
    stop: () => host.close(),
  };
}
