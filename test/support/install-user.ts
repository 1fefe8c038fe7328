/** A user of the installer who answers every question, and tells the story afterwards. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { Installer, type InstallerContext } from '../../src/main/installer/installer.ts';
import type { InstallerEvent } from '../../src/shared/installer.ts';
import type { SshTarget } from '../../src/shared/ssh-target.ts';

/**
 * The keys are the `secretKind` values by which `user` looks up its answer. The values hold a
 * space, a dollar sign, a quote and a letter outside ASCII, so careless quoting or encoding on the
 * way would change them.
 */
export const SECRETS = { passphrase: 'öpen $esame', 'sudo-password': "r00t's word" };
export const SCRIPT_URL = 'https://get.test/install.sh';

export function newHome() {
  const home = mkdtempSync(join(tmpdir(), 'brelo-install-'));
  // Registers with the running test, so `newHome` and `installerAt` have to be called from inside
  // one.
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  return home;
}

export function installerAt(home: string, ssh: string, url: string, send: InstallerContext['send']) {
  const machine = { ssh, sshFolder: join(home, '.ssh'), platform: 'linux' };
  const source: InstallerContext['source'] = {
    id: 'dev',
    installShUrl: url,
    releaseHost: 'https://get.test',
  };
  const installer = new Installer({ machine, source, send, persist: () => {} });
  onTestFinished(() => installer.stop());
  return installer;
}

/** `install` tells questions and the end, such as "trust ED25519, passphrase, exit 0". */
export function user(home: string, ssh: string, installShUrl = SCRIPT_URL, secrets = SECRETS) {
  // `story` and `end` belong to the run in progress and are replaced by each `install`, so runs
  // must follow one another and not overlap.
  let story: string[] = [];
  let end = () => {};
  // Refers to `installer`, which is assigned further down; that works as long as no event arrives
  // during its construction.
  const send = (event: InstallerEvent) => {
    if (event.kind === 'stage' || event.kind === 'line') return;
    if (event.kind === 'fingerprint') {
      const { algo, jumpHost } = event.fingerprint;
      // With algo ED25519 and a jump host "gate" this tells "trust ED25519 of gate"; without a
      // jump host, just "trust ED25519".
      story.push(`trust ${algo}${jumpHost ? ` of ${jumpHost}` : ''}`);
      return installer.answer(event.handleId, event.kind, true);
    }
    if (event.kind === 'secret') {
      story.push(event.secretKind);
      return installer.answer(event.handleId, event.kind, secrets[event.secretKind]);
    }
    // What gets here ends the run: "exit 0" for a done event with code 0, the causes joined by
    // spaces where there are failures, otherwise the message.
    story.push(
      event.kind === 'done'
        ? `exit ${event.code}`
        : 'failures' in event
          ? event.failures.map(({ cause }) => cause).join(' ')
          : event.message,
    );
    end();
  };
  const installer = installerAt(home, ssh, installShUrl, send);
  // An install that fails through an event still resolves, with the failure as the last part of
  // its story. The promise rejects when `start` itself does.
  const install = (target: SshTarget = 'prod') =>
    new Promise<string>((resolve, reject) => {
      story = [];
      end = () => resolve(story.join(', '));
      installer.start(target).catch(reject);
    });
  return { installer, install };
}
