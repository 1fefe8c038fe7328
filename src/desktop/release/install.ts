/** Makes an unpacked release an application of this user's: no root, and nothing outside the home folder. */
import { cp, mkdir, rename, rm, symlink } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { channelConfig, type Release } from '../../shared/release-channels.ts';
import { findBrowser, NO_BROWSER } from '../chromium/find-browser.mjs';
import { runner } from '../os/command.ts';
import { systemFolders } from '../os/folders.ts';
import { registerUrlScheme } from '../os/scheme.ts';
import { Installation, isDiskFull, LAUNCHER, startOf } from './installation.ts';

/** Returns what to tell the user, one sentence in each line. */
export async function install({ version, channel }: Release, unpacked: string, env: NodeJS.ProcessEnv) {
  const { platform } = process;
  const { id, appName, userDataDir, urlScheme: scheme } = channelConfig(channel);
  const { home, data, appData } = systemFolders(platform, env.HOME ?? homedir(), env);
  const run = runner(env);
  const installation = new Installation(join(data, userDataDir), run);
  // Also where this version is installed, since something may have damaged it.
  await installation
    .replace(version, folder => cp(unpacked, folder, { recursive: true }))
    .catch(error => {
      throw isDiskFull(error) ? new Error('The disk is full, so nothing was installed.') : error;
    });
  installation.switchTo(version);

  const programs = join(home, '.local', 'bin');
  const name = id === 'prod' ? LAUNCHER : `${LAUNCHER}-${id}`;
  const launcher = join(programs, name);
  await mkdir(programs, { recursive: true });
  // An earlier launcher stays until the new one takes its place.
  const link = join(programs, `.${name}`);
  await rm(link, { force: true });
  await symlink(join(installation.current, LAUNCHER), link);
  await rename(link, launcher);

  const command = env.PATH?.split(delimiter).includes(programs) ? name : launcher;
  const said = [`${appName} ${version} is installed. Start it from your menu, or with ${command}`];
  const handler = { scheme, appName, name: userDataDir, ...startOf(installation.current) };
  await registerUrlScheme(handler, {
    platform,
    entries: join(data, 'applications'),
    choices: appData,
    run,
  }).catch(() => said.push(`Links with ${scheme}:// won't open it until xdg-mime (of xdg-utils) is there.`));
  if (!findBrowser({ env, platform })) said.push(NO_BROWSER);
  return said.join('\n');
}
