/** Finds a newer release on the feed, puts it beside the running one, and switches to it when it is told to. */
import { createHash } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { UpdateEvent, Updater } from '../api.ts';
import { Listeners } from '../listeners.ts';
import { send } from '../net/send.ts';
import type { Command, Run } from '../os/command.ts';
import { byAge, type Offer, readFeed } from './feed.ts';
import { type Installation, isDiskFull } from './installation.ts';

const SILENCE_MS = 60_000;
const FEED_LIMIT = 64 * 1024;

export interface UpdaterOptions {
  version: string;
  channel: string;
  /** As in "linux-x64". */
  target: string;
  /** The address of the folder with the feeds and their archives. */
  feed: string;
  publicKey: string;
  installation: Installation;
  run: Run;
  /** Ends this run, and starts the current version afterwards. */
  restart(): void;
}

export const noUpdater: Updater = {
  check: async () => null,
  download: () => Promise.reject(new Error('This client cannot update itself.')),
  quitAndInstall: () => {},
  on: () => () => {},
};

/** The line's own words are left out: a certificate's "signature" or a firewall's "EPERM" would mislead. */
async function* partsOf(address: string): AsyncGenerator<Buffer> {
  let status: number;
  try {
    const reply = await send(new URL(address), { silenceMs: SILENCE_MS });
    ({ status } = reply);
    if (status === 200) return yield* reply.body;
    reply.body.destroy();
  } catch (cause) {
    throw new Error('No connection to the update server', { cause });
  }
  throw new Error(`The update server answered HTTP ${status}`);
}

/** The system's failures by their code alone: a path could hold any word. */
function wordsFor(error: unknown): string {
  const { code, syscall, message, cause } = error as NodeJS.ErrnoException;
  if (isDiskFull(error) || isDiskFull(cause ?? error)) return 'The disk is full';
  if (syscall === undefined) return message;
  return code === 'EROFS' ? 'The folder is read-only' : `The update could not be written: ${code}`;
}

export class FeedUpdater implements Updater {
  private readonly listeners = new Listeners<UpdateEvent>();
  private offer: Offer | undefined;
  private downloading: Promise<void> | undefined;
  private downloaded: string | undefined;
  private restarting = false;

  constructor(private readonly options: UpdaterOptions) {}

  on(callback: (event: UpdateEvent) => void) {
    return this.listeners.add(callback);
  }

  async check() {
    this.listeners.tell({ type: 'checking' });
    const offer = await this.latest().catch(error => this.fail(error));
    const { version } = offer;
    const newer = byAge(version, this.options.version) > 0;
    this.offer = newer ? offer : undefined;
    this.listeners.tell({ type: newer ? 'available' : 'none', info: { version } });
    return { version, newer };
  }

  download(): Promise<void> {
    this.downloading ??= this.bring()
      .catch(error => this.fail(error))
      .finally(() => (this.downloading = undefined));
    return this.downloading;
  }

  quitAndInstall(): void {
    if (this.restarting) return;
    try {
      if (this.downloaded === undefined) throw new Error('No update has been downloaded');
      this.options.installation.switchTo(this.downloaded);
    } catch (error) {
      this.fail(error);
    }
    this.restarting = true;
    this.options.restart();
  }

  private fail(cause: unknown): never {
    const message = wordsFor(cause);
    this.listeners.tell({ type: 'error', message });
    throw new Error(message, { cause });
  }

  private async latest(): Promise<Offer> {
    const { feed, target } = this.options;
    let bytes = Buffer.alloc(0);
    for await (const part of partsOf(`${feed}/${target}.json`)) {
      bytes = Buffer.concat([bytes, part]);
      if (bytes.length > FEED_LIMIT) break;
    }
    return readFeed(bytes.toString(), this.options);
  }

  private async bring(): Promise<void> {
    const { offer } = this;
    if (!offer) throw new Error('No newer version is known');
    const { installation, run } = this.options;
    await installation.add(offer.version, async (folder, scratch) => {
      const archive = join(scratch, 'archive.tar.gz');
      // Fails only when the file is closed: one that is still being made would outlive its folder's removal.
      await writeFile(archive, this.verified(offer));
      const tar: Command = ['tar', '-xzf', archive, '-C', folder, '--strip-components=1', '--no-same-owner'];
      // Only its words tell that the disk is full.
      await run(tar, { LC_ALL: 'C' }).catch(cause => {
        throw new Error('The update could not be unpacked', { cause });
      });
    });
    this.downloaded = offer.version;
    this.listeners.tell({ type: 'downloaded', info: { version: offer.version } });
  }

  /** The archive's bytes. Fails in the end unless they are the ones that the feed vouches for. */
  private async *verified({ file, size, sha512 }: Offer): AsyncGenerator<Buffer> {
    const hash = createHash('sha512');
    let count = 0;
    let told = -1;
    for await (const part of partsOf(`${this.options.feed}/${encodeURIComponent(file)}`)) {
      hash.update(part);
      count += part.length;
      if (count > size) break;
      const percent = Math.floor((100 * count) / size);
      if (percent > told) this.listeners.tell({ type: 'progress', percent });
      told = percent;
      yield part;
    }
    if (hash.digest('base64') !== sha512) throw new Error('sha512 mismatch');
  }
}
