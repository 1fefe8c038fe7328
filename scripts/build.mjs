// Builds the client, the simulated box, and the smallest host for tests.
import { join } from 'node:path';
import { build } from 'vite';
import { buildClient, program } from './bundle.mjs';
import { root } from './prepare.mjs';

const dist = join(root, 'dist');

await Promise.all([
  buildClient(dist),
  build(program(join(dist, 'box'), ['test/box/serve.ts'])),
  build(program(join(dist, 'probe'), ['test/support/probe-host.ts'])),
]);
