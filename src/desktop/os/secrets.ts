/**
 * Seals short secrets with a random key. The system's secret service keeps the key; without one it
 * lies in a file that only the user can read.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

type Keeper = 'os' | 'file';

const CIPHER = 'aes-256-gcm';
const NONCE = 12;
const TAG = 16;

export class Secrets {
  private readonly keys = new Map<Keeper, Buffer>();

  constructor(
    private readonly folder: string,
    /** Fails where no service keeps secrets, and where it has no key and may not get one. */
    private readonly askSystem: (mayMakeKey: boolean) => Promise<Buffer>,
  ) {}

  /** Fetches the system's key. One that `sealed` waits for is never replaced. */
  async ready(sealed = ''): Promise<'os' | 'none'> {
    const key = await this.askSystem(!sealed.startsWith('os:')).catch(() => null);
    if (key) this.keys.set('os', key);
    return key ? 'os' : 'none';
  }

  seal(text: string): string {
    const keeper = this.keys.has('os') ? 'os' : 'file';
    const nonce = randomBytes(NONCE);
    const cipher = createCipheriv(CIPHER, this.key(keeper, true), nonce);
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return `${keeper}:${Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64')}`;
  }

  open(sealed: string): string {
    const [keeper, text = ''] = sealed.split(':');
    const bytes = Buffer.from(text, 'base64');
    const cipher = createDecipheriv(CIPHER, this.key(keeper), bytes.subarray(0, NONCE), {
      authTagLength: TAG,
    });
    cipher.setAuthTag(bytes.subarray(NONCE, NONCE + TAG));
    return Buffer.concat([cipher.update(bytes.subarray(NONCE + TAG)), cipher.final()]).toString('utf8');
  }

  /** A text sealed while no service was there keeps the file's key in use for it. */
  private key(keeper: string | undefined, mayMakeKey = false): Buffer {
    const filed = () => (keeper === 'file' ? keyOfFile(join(this.folder, 'secret.key'), mayMakeKey) : null);
    const key = this.keys.get(keeper as Keeper) ?? filed();
    if (!key) throw new Error('The key for this secret is not available');
    return key;
  }
}

export async function keyOfSystem(appId: string, mayMakeKey: boolean): Promise<Buffer> {
  // Loaded here, so that the browser's start doesn't wait for it.
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // Left to itself the library falls back to the kernel's memory, which forgets at every restart.
  const entry = new AsyncEntry(appId, 'secret key', { linux: { store: 'secret-service' } });
  const kept = await entry.getPassword();
  if (kept) return Buffer.from(kept, 'base64');
  // Some services hide what they hold until they are unlocked.
  if (!mayMakeKey) throw new Error('The service shows no key');
  const key = randomBytes(32);
  await entry.setPassword(key.toString('base64'));
  return key;
}

function keyOfFile(path: string, create: boolean): Buffer | null {
  try {
    return Buffer.from(readFileSync(path, 'utf8'), 'base64');
  } catch (error) {
    if (!create) return null;
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  const key = randomBytes(32);
  writeFileSync(path, key.toString('base64'), { mode: 0o600, flag: 'wx' });
  return key;
}
