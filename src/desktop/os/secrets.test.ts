/*
 * Checks which key seals a text, and which one opens it again, while the system's secret service
 * is missing, present or locked. Each step builds new Secrets over the same temporary folder, so
 * nothing carries over but the key file and what the fake service holds. The folder is made anew
 * for each test.
 */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Secrets } from './secrets.ts';

const TOKEN = '0123456789abcdef0123456789abcdef';
const noService = () => Promise.reject(new Error('no service'));

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'brelo-secrets-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

async function readySecrets(askSystem: (mayMakeKey: boolean) => Promise<Buffer>, sealed?: string) {
  const secrets = new Secrets(folder, askSystem);
  return { secrets, keeper: await secrets.ready(sealed) };
}

// Sealing is what creates the key file. The second instance shares no memory with the first, so it
// can open the text only by reading that file.
test('without a secret service the key lies in a file that only its owner reads', async () => {
  const { secrets, keeper } = await readySecrets(noService);
  const sealed = secrets.seal(TOKEN);
  expect(keeper).toBe('none');
  expect(sealed).not.toContain(TOKEN);
  expect(statSync(join(folder, 'secret.key')).mode & 0o777).toBe(0o600);
  expect((await readySecrets(noService)).secrets.open(sealed)).toBe(TOKEN);
});

test('a secret sealed before there was a service opens once there is one, and never without its key', async () => {
  const key = randomBytes(32);
  const before = (await readySecrets(noService)).secrets.seal(TOKEN);
  const { secrets, keeper } = await readySecrets(async () => key);
  expect(keeper).toBe('os');
  expect(secrets.open(before)).toBe(TOKEN);

  const sealed = secrets.seal(TOKEN);
  // Without any service key the `os:` prefix finds nothing to open with. A foreign key is found,
  // but then the authentication tag doesn't match.
  const { secrets: locked } = await readySecrets(noService);
  expect(() => locked.open(sealed)).toThrow('not available');
  const { secrets: foreign } = await readySecrets(async () => randomBytes(32));
  expect(() => foreign.open(sealed)).toThrow();
});

test('a service that hides its key while it is locked gets no new one in its place', async () => {
  let key: Buffer | undefined;
  let isLocked = false;
  // While locked it would replace its key if allowed to. The `os:` prefix of `sealed` makes
  // `ready` forbid that, so the new text is sealed with the file's key, and both open after the
  // unlocking.
  const service = async (mayMakeKey: boolean) => {
    if (isLocked || !key) {
      if (!mayMakeKey) throw new Error('no key');
      key = randomBytes(32);
    }
    return key;
  };
  const sealed = (await readySecrets(service)).secrets.seal(TOKEN);
  isLocked = true;
  const { secrets, keeper } = await readySecrets(service, sealed);
  expect(keeper).toBe('none');
  // Somebody pairs anew instead.
  const again = secrets.seal(TOKEN);
  isLocked = false;
  const { secrets: unlocked } = await readySecrets(service, sealed);
  expect([unlocked.open(sealed), unlocked.open(again)]).toEqual([TOKEN, TOKEN]);
});
