/** The page's way to the installer, whose code is loaded when it is first asked for. */
import { join } from 'node:path';
import type { DesktopShell } from '../../desktop/api.ts';
import { IPC } from '../../shared/channels.ts';
import type { Notify } from '../context.ts';
import { answerPage } from '../operations.ts';
import type { PersistPairing } from '../pairing.ts';
import type { InstallSource } from './install-run.ts';
import type { Installer } from './installer.ts';

/** Returns a function that ends the installer, for when the host quits. */
export function registerInstallerHandlers(
  shell: DesktopShell,
  source: InstallSource,
  notify: Notify,
  persist: PersistPairing,
): () => Promise<void> | undefined {
  // `||` makes an empty `BRELO_SSH_BIN` count as unset, so plain `ssh` is then used.
  const machine = {
    ssh: process.env.BRELO_SSH_BIN || 'ssh',
    sshFolder: join(shell.paths.home, '.ssh'),
    platform: shell.platform,
  };
  // Holds the promise, not the finished installer, so calls that arrive while the import is still
  // running share one instance and its state.
  let loaded: Promise<Installer> | undefined;
  const installer = () => {
    loaded ??= import('./installer.ts').then(
      ({ Installer }) =>
        new Installer({ machine, source, persist, send: event => notify(IPC.installerEvent, event) }),
    );
    return loaded;
  };
  // Handlers wait for the shared installer, except diagnostics, which loads its own module and
  // creates no installer. Answers are narrowed on the way in: only a literal `true` counts as
  // trust, and any other value, like an empty secret, reaches `answer` as `null`.
  answerPage(shell, {
    'installer:list-hosts': async () => (await installer()).listHosts(),
    'installer:state': async () => (await installer()).state(),
    'installer:start': async (_from, input) => (await installer()).start(input?.alias),
    'installer:cancel': async (_from, input) => (await installer()).cancel(input?.handleId),
    'installer:trust-host': async (_from, { handleId, trust }) =>
      (await installer()).answer(handleId, 'fingerprint', trust === true || null),
    'installer:askpass-respond': async (_from, { handleId, secret }) =>
      (await installer()).answer(handleId, 'secret', secret || null),
    'installer:mint-and-claim': async (_from, input) =>
      (await installer()).claim(input?.alias, input?.claimUrlOverride),
    'installer:get-diagnostics': async (_from, input) =>
      (await import('./diagnostics.ts')).buildDiagnostics(input),
  });
  // Gives `undefined` when no call has loaded the installer, so quitting doesn't load it just to
  // stop it. If the import is still under way, the stop follows once it finishes.
  return () => loaded?.then(running => running.stop());
}
