/**
 * The installed releases: side by side in "versions", and a link "current" to the one that starts. Whatever is
 * unfinished lies in a dot-folder and takes its place by one rename, so the machine may die at any moment.
 */
import { existsSync, realpathSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { mkdir, mkdtemp, open, readdir, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { Command, Run } from '../os/command.ts';
import { byAge, VERSION } from './feed.ts';

/** In every release's folder. */
export const LAUNCHER = 'brelo-ui';

/** How the desktop starts and shows the release in a folder. */
export const startOf = (folder: string): { command: Command; icon: string } => ({
  command: [join(folder, LAUNCHER)],
  icon: join(folder, 'host', 'icon.svg'),
});

/** Puts a release into the first folder, and may use the second. */
type Fill = (folder: string, scratch: string) => Promise<void>;

export const isDiskFull = (error: unknown): boolean =>
  /ENOSPC|EDQUOT|No space left/.test(String((error as Error).message));

const remove = (path: string) => rm(path, { recursive: true, force: true });

async function syncToDisk(folder: string): Promise<void> {
  const paths = (await readdir(folder, { recursive: true })).map(name => join(folder, name));
  for (const path of [...paths, folder]) {
    const file = await open(path);
    await file.sync().finally(() => file.close());
  }
}

export class Installation {
  readonly current: string;
  private readonly versions: string;
  private tidied: Promise<void> | undefined;

  constructor(
    private readonly root: string,
    private readonly run: Run,
  ) {
    this.current = join(root, 'current');
    this.versions = join(root, 'versions');
  }

  /** The one that a release's folder is a part of; null for a release that was only unpacked. */
  static around(folder: string, run: Run): Installation | null {
    const versions = dirname(folder);
    const isPart = basename(versions) === 'versions' && VERSION.test(basename(folder));
    return isPart ? new Installation(dirname(versions), run) : null;
  }

  private async starts(folder: string, version: string): Promise<boolean> {
    const said = await this.run([join(folder, LAUNCHER), '--version']).catch(() => '');
    return said.trim() === version;
  }

  /** Puts a version beside the others. One that is there and starts stays. */
  async add(version: string, fill: Fill): Promise<void> {
    await this.tidied;
    if (!(await this.starts(join(this.versions, version), version))) await this.replace(version, fill);
  }

  /** Puts a version in the place of whatever is there of it. */
  async replace(version: string, fill: Fill): Promise<void> {
    const place = join(this.versions, version);
    await mkdir(this.versions, { recursive: true });
    const scratch = await mkdtemp(join(this.versions, '.new-'));
    try {
      const folder = join(scratch, 'release');
      await mkdir(folder);
      await fill(folder, scratch);
      if (!(await this.starts(folder, version)))
        throw new Error('No files provided that start on this system');
      await syncToDisk(folder);
      // A folder can't take the place of a full one.
      if (existsSync(place)) await rename(place, join(scratch, 'before'));
      await rename(folder, place);
    } finally {
      await remove(scratch);
    }
  }

  switchTo(version: string): void {
    const link = join(this.root, '.current');
    rmSync(link, { force: true });
    symlinkSync(join('versions', version), link);
    renameSync(link, this.current);
  }

  /** Once in a run: removes what was left unfinished, and of the versions before this one all but the last. */
  tidy(running: string): Promise<void> {
    const sweep = async () => {
      const names = await readdir(this.versions);
      const linked = existsSync(this.current) ? basename(realpathSync(this.current)) : '';
      const older = names.filter(name => VERSION.test(name) && byAge(name, running) < 0).sort(byAge);
      for (const name of names) if (name.startsWith('.')) await remove(join(this.versions, name));
      for (const name of older.slice(0, -1)) {
        if (name === linked) continue;
        // Half a version must not pass for a whole one.
        await rename(join(this.versions, name), join(this.versions, `.${name}`));
        await remove(join(this.versions, `.${name}`));
      }
    };
    this.tidied ??= sweep().catch(error => console.warn('[auto-update] Could not tidy up:', error));
    return this.tidied;
  }
}
