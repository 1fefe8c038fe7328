/** The program behind `npm start`, and behind a release's launcher and its installer. */
import { dirname, join } from 'node:path';
import { version as sourceVersion } from '../../package.json';
import { createDesktopShell } from '../desktop/index.ts';
import { runner } from '../desktop/os/command.ts';
import { tellFailure } from '../desktop/os/tell-failure.ts';
import { RELEASE as release } from '../shared/release-channels.ts';
import { startHost } from './host.ts';
import { startServices, wireUpdater } from './services/index.ts';

const scriptFolder = import.meta.dirname;
const folder = dirname(scriptFolder);
/**
 * Without release data, as in a run from the sources, the version comes from package.json, and
 * `--install` below is not recognised.
 */
const version = release?.version ?? sourceVersion;
const { env } = process;

async function run(args: string[]): Promise<void> {
  if (args[0] === '--version') return console.log(version);
  if (args[0] === '--install' && release) {
    const { install } = await import('../desktop/release/install.ts');
    return console.log(await install(release, folder, env));
  }

  // One service's mistake must not take the window with it.
  for (const event of ['uncaughtException', 'unhandledRejection']) {
    // A listener on these events replaces Node's default of ending the process. They are added
    // after the two short commands, which have no window to keep.
    process.on(event, error => console.error('[host]', error));
  }
  const shell = createDesktopShell({ pageFolder: join(folder, 'page'), scriptFolder, release, version, env });
  const host = await startHost(shell, args, { startServices, wireUpdater });
  // `once` restores the default after the first signal, so a second one of the same kind ends a
  // process whose quitting hangs.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => host.quit());
  await host.ended;
}

// Both outcomes exit explicitly, so that open handles can't keep the process alive once the host
// has ended.
run(process.argv.slice(2)).then(
  () => process.exit(),
  async (error: Error) => {
    console.error(error.message);
    // Started from a menu, nobody reads that.
    if (!process.stderr.isTTY && env.BRELO_HEADLESS !== '1')
      await tellFailure(process.platform, error.message, runner(env));
    process.exit(1);
  },
);
