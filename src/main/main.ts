/** The program that `npm start` runs. */
import { join } from 'node:path';
import { version } from '../../package.json';
import { createDesktopShell } from '../desktop/index.ts';
import { startHost } from './host.ts';
import { startServices, wireUpdater } from './services/index.ts';

// One service's mistake must not take the window with it.
for (const event of ['uncaughtException', 'unhandledRejection']) {
  process.on(event, error => console.error('[host]', error));
}

const folder = import.meta.dirname;
const shell = createDesktopShell({
  pageFolder: join(folder, '..', 'page'),
  scriptFolder: folder,
  packaged: false,
  version,
  env: process.env,
});

try {
  const host = await startHost(shell, process.argv.slice(2), { startServices, wireUpdater });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => host.quit());
  await host.ended;
  process.exit();
} catch (error) {
  console.error((error as Error).message);
  process.exit(1);
}
