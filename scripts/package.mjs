// Makes a release for this system: one archive that carries Node, and its signed feed. See CONTRIBUTING.md.
import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { ensurePackages, root, run, say } from './prepare.mjs';
import { bringNode, NODE_VERSION, nodeProblem } from './release-node.mjs';

function refuse(reason) {
  console.error(reason);
  process.exit(1);
}

const readJson = name => JSON.parse(readFileSync(join(root, name), 'utf8'));

if (process.platform !== 'linux') refuse('A release can be made on Linux only: here, use `npm start`.');

const { values: settings } = parseArgs({
  options: {
    channel: { type: 'string', default: 'prod' },
    version: { type: 'string', default: readJson('package.json').version },
    'web-host': { type: 'string' },
    'public-key': { type: 'string' },
    'signing-key': { type: 'string' },
    out: { type: 'string' },
  },
});
const { channel, version, 'web-host': webHost } = settings;
if (!['prod', 'staging'].includes(channel)) refuse('The channel is "prod" or "staging".');
if (!/^\d+\.\d+\.\d+$/.test(version)) refuse('A version is three numbers, as in 1.5.0.');
if (webHost !== undefined && !/^(https:\/\/[\w.-]+|http:\/\/127\.0\.0\.1)(:\d+)?$/.test(webHost)) {
  refuse('The web host is an HTTPS address without a path, as in https://example.com.');
}

/**
 * Gives undefined when the option is absent, so both keys are optional: the public one then
 * becomes null in the build, and without the signing one no feed is written.
 */
function keyIn(setting, create) {
  if (settings[setting] === undefined) return undefined;
  const key = create(readFileSync(settings[setting]));
  if (key.asymmetricKeyType !== 'ed25519') refuse(`--${setting} names no ed25519 key.`);
  return key;
}
const publicKey = keyIn('public-key', createPublicKey)?.export({ type: 'spki', format: 'pem' }) ?? null;
const signingKey = keyIn('signing-key', createPrivateKey);

/** The real folder, so that a running version keeps its files when "current" moves on. */
const script = args => `#!/bin/sh
here=$(readlink -f "$0")
here=\${here%/*}
exec "$here/node" "$here/host/main.js" ${args}
`;

/** Node's, and those of all packages that aren't for developers alone. */
function licences(ofNode) {
  // The entry with an empty path is the project itself. The lock file also lists optional packages
  // for other systems, which aren't installed here and so have no folder to read.
  const ofPackages = Object.entries(readJson('package-lock.json').packages)
    .filter(([path, { dev }]) => path !== '' && !dev && existsSync(join(root, path)))
    .map(([path, { version, license = '' }]) => {
      const files = readdirSync(join(root, path)).filter(name => /^(licen[cs]e|notice|copying)/i.test(name));
      const texts = files.map(name => readFileSync(join(root, path, name), 'utf8'));
      // A nested package goes by its last part: "node_modules/a/node_modules/b" is listed as "b".
      return [`${path.split('node_modules/').at(-1)} ${version} ${license}`, ...texts].join('\n\n');
    });
  return [`Node.js ${NODE_VERSION}\n\n${ofNode}`, ...ofPackages].join('\n\n-----\n\n');
}

const target = `${process.platform}-${process.arch}`;
const problem = nodeProblem(target);
if (problem) refuse(problem);

ensurePackages();
/**
 * Imported only now, because bundle.mjs loads Vite, which `ensurePackages` may just have
 * installed.
 */
const { buildClient, NATIVE_PACKAGE } = await import('./bundle.mjs');

/**
 * Version 1.5.0 on x64 gives "brelo-ui-1.5.0-linux-x64" for prod and
 * "brelo-ui-staging-1.5.0-linux-x64" for staging. The archive and the folder inside it share this
 * name.
 */
const name = `brelo-ui${channel === 'prod' ? '' : `-${channel}`}-${version}-${target}`;
const out = resolve(settings.out ?? join(root, 'release', channel === 'prod' ? '' : channel));
const scratch = mkdtempSync(join(tmpdir(), 'brelo-release-'));
// An exit handler also runs after `process.exit`, so the folder goes even when `run` or `refuse`
// ends the process halfway.
process.on('exit', () => rmSync(scratch, { recursive: true, force: true }));
const folder = join(scratch, name);

say(`Building ${name}…`);
await buildClient(folder, {
  __RELEASE__: { version, channel, publicKey },
  ...(webHost && { __WEB_HOST__: webHost }),
});
const node = bringNode(target, scratch);
cpSync(join(node, 'bin/node'), join(folder, 'node'));
const scope = join('node_modules', dirname(NATIVE_PACKAGE));
for (const part of readdirSync(join(root, scope))) {
  if (!join(scope, part).includes(NATIVE_PACKAGE)) continue;
  cpSync(join(root, scope, part), join(folder, 'host', scope, part), { recursive: true, dereference: true });
}
writeFileSync(join(folder, 'LICENCES.txt'), licences(readFileSync(join(node, 'LICENSE'), 'utf8')));
// The first script hands its own arguments on to the host; the second starts the same host with
// `--install` and ignores any it is given.
for (const [file, args] of [
  ['brelo-ui', '"$@"'],
  ['install', '--install'],
]) {
  writeFileSync(join(folder, file), script(args));
  chmodSync(join(folder, file), 0o755);
}

say('Packing…');
const file = `${name}.tar.gz`;
mkdirSync(out, { recursive: true });
// With `-C` the paths in the archive begin at the release's folder, not at the scratch folder.
// Root owns the entries, whoever packs them.
run('tar', ['-czf', join(out, file), '--owner=0', '--group=0', '-C', scratch, name]);
const bytes = readFileSync(join(out, file));
say(`${join(out, file)}, ${Math.round(bytes.length / 1e6)} MB`);

const feed = join(out, `${target}.json`);
if (signingKey) {
  const sha512 = createHash('sha512').update(bytes).digest('base64');
  // The signature covers this exact string, which the feed therefore carries as a string and not
  // as a nested object: written out anew, the same values could give other bytes. The hash and
  // size in it bind the archive to the signature.
  const text = JSON.stringify({ channel, target, version, file, size: bytes.length, sha512 });
  const signature = sign(null, Buffer.from(text), signingKey).toString('base64');
  writeFileSync(feed, `${JSON.stringify({ text, signature }, null, 2)}\n`);
  say(feed);
} else {
  // That of an earlier build would vouch for other bytes.
  rmSync(feed, { force: true });
  say('No feed was written: there is no --signing-key.');
}
if (!publicKey) say('This release has no updater: there is no --public-key.');
