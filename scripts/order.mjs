// Who may import whom. Tests may reach anywhere; circles are Biome's to find.
import { readdirSync, readFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import { root } from './prepare.mjs';

/** The page's folders: each imports only from those before it. */
const PAGE = `rules foundation box stream transcript files models seats composer routines header
  new-session secrets chat cto onboarding updates settings shell demo call`
  .split(/\s+/)
  .map(folder => `renderer/${folder}/`);

/** What a file may import, by how its path below src begins. The first line that fits holds. */
const MAY_IMPORT = [
  ['shared/', ['shared/']],
  ['bridge/', ['shared/', 'bridge/']],
  ['desktop/', ['shared/', 'bridge/', 'desktop/', 'node:']],
  ['main/main.ts', ['shared/', 'bridge/', 'main/', 'desktop/', 'node:']],
  ['main/', ['shared/', 'bridge/', 'main/', 'desktop/api.ts', 'desktop/net/', 'node:']],
  ...PAGE.map((folder, at) => [folder, ['shared/', ...PAGE.slice(0, at + 1)]]),
  ['renderer/main.tsx', ['shared/', 'renderer/']],
];

const IMPORT = /\b(?:from|import)\s*\(?\s*['"`](\.[^'"`]*|node:[^'"`]*)['"`]/g;

function faultsOf(file) {
  const allowed = MAY_IMPORT.find(([begin]) => file.startsWith(begin))?.[1];
  if (!allowed) return [`src/${file} has no place in the order (scripts/order.mjs).`];
  return [...readFileSync(join(root, 'src', file), 'utf8').matchAll(IMPORT)]
    .map(([, path]) => (path.startsWith('.') ? posix.join(posix.dirname(file), path) : path))
    .filter(target => target !== '../package.json' && !allowed.some(begin => target.startsWith(begin)))
    .map(target => `src/${file} may not import ${target} (scripts/order.mjs).`);
}

const faults = readdirSync(join(root, 'src'), { recursive: true })
  .map(file => file.replaceAll('\\', '/'))
  .filter(file => /\.(tsx?|mjs|css)$/.test(file) && !/\.test\.tsx?$/.test(file))
  .flatMap(faultsOf);
for (const fault of faults) console.error(fault);
process.exit(faults.length > 0 ? 1 : 0);
