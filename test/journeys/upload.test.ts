/** A large file takes another way to the box than any other body. */
import { randomBytes } from 'node:crypto';
import { appendFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { InstalledApi } from '../../src/shared/api.ts';
import { workday } from '../box/fixtures.ts';
import { startPaired } from '../support/paired.ts';

declare const api: InstalledApi;

const BYTES = 2_000_000;
/**
 * With these headers on a reply the browser lets a page of another origin read it. Without them a
 * fetch fails, whatever the reply says.
 */
const OPEN_TO_ALL = {
  'access-control-allow-origin': '*',
  'access-control-allow-headers': 'authorization, content-type, x-filename',
};

test('a large file arrives whole, can be taken back, fails when the box is away, and takes no redirect for an answer', async () => {
  const { page, box, home, stop } = await startPaired(workday);
  onTestFinished(stop);

  // Playwright would make a file in memory, which any process may read.
  const picked = join(home.folder, 'picked.bin');
  // Random bytes make a lost, repeated or misplaced piece show in the comparison below.
  const bytes = randomBytes(BYTES);
  writeFileSync(picked, bytes);
  const session = await page.context().newCDPSession(page);
  // The file is set by its path on disk: `Runtime.evaluate` gives a handle on the input, and
  // `DOM.setFileInputFiles` has the browser open the file itself.
  const pick = async () => {
    const { result } = await session.send('Runtime.evaluate', {
      expression: `document.querySelector('input[type="file"]')`,
    });
    await session.send('DOM.setFileInputFiles', { objectId: result.objectId, files: [picked] });
  };
  await page.locator('input[type=file]').first().waitFor({ state: 'attached' });
  await pick();
  const chip = page.getByRole('listitem').filter({ hasText: 'picked.bin' });
  await expect.poll(() => chip.getAttribute('title')).toMatch(/^.+\/.*picked\.bin$/);
  // The chip's title has become the path on the box, which is also the key under which the box
  // keeps the bytes.
  const arrived = box.state.files.get((await chip.getAttribute('title')) ?? '') as Uint8Array;
  expect(bytes.equals(arrived)).toBe(true);
  await page.getByRole('button', { name: 'Remove attachment' }).click();

  // A log, for example, which is written to before it has gone.
  const ahead = box.hold('GET /api/version');
  await pick();
  await ahead.arrived();
  // The pick has led to a request that is still held, so the file grows by four bytes between the
  // choice and the sending.
  appendFileSync(picked, 'more');
  ahead.end();
  await expect.poll(() => chip.getAttribute('title')).toContain('has changed since you chose it');
  await page.getByRole('button', { name: 'Remove attachment' }).click();

  const upload = (projectName = 'infra') =>
    page.evaluate(
      ({ bytes, projectName }) => {
        // The page gets the length alone and fills the file with zeros there. The name has a
        // letter outside ASCII, which has to come back unharmed in the path.
        const buffer = new File([new Uint8Array(bytes)], 'ä.bin');
        return api.uploadBuffer!({ projectName, filename: buffer.name, buffer });
      },
      { bytes: BYTES, projectName },
    );
  const path = await upload();
  expect(path).toMatch(/ä\.bin$/);
  expect(box.state.files.get(path)).toHaveLength(BYTES);

  // 999 lies outside the 200 to 599 that a `Response` can be made with. Such an answer must end
  // the upload as a failure.
  const odd = box.intercept('POST /api/upload', async () => ({ status: 999, headers: {}, body: '' }));
  await expect(upload()).rejects.toThrow('Failed to fetch');
  odd();

  // A file that is taken back while it is on its way.
  const held = box.hold('POST /api/upload');
  // Waited for before the click that causes it, or the event could pass unheard. The box is let go
  // only after `ended`, so the request fails without any answer from it.
  const ended = page.waitForEvent('requestfailed', request => request.url().includes('/api/upload'));
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('button', { name: 'Attach files' }).click(),
  ]);
  await chooser.setFiles({ name: 'a.bin', mimeType: '', buffer: Buffer.alloc(BYTES) });
  await held.arrived();
  await page.getByRole('button', { name: 'Remove attachment' }).click();
  await ended;
  held.end();

  // The box has it all and falls silent.
  await page.clock.install();
  const silent = box.hold('POST /api/upload');
  // The `catch` is attached at once, since the upload may fail while something else is awaited,
  // and a rejection without a handler would fail the run.
  const outcome = upload().catch(error => error.message);
  await silent.arrived();
  // Eleven minutes, 660,000 ms, go by on the page's clock alone, and the timers that fall due in
  // them fire.
  await page.clock.fastForward(11 * 60_000);
  expect(await outcome).toContain('aborted');
  silent.end();

  // Noted before the box goes, because the impostor below has to listen where the client expects
  // its box.
  const port = Number(new URL(box.url).port);
  await box.goOffline();
  await expect(upload()).rejects.toThrow('Failed to fetch');

  const asked: unknown[] = [];
  let headers = {};
  /** The page's frame of the box, which sends the file, or the page has to send it itself. */
  let hasFrame = true;
  let breaksOff = false;
  const elsewhere = createServer((request, reply) => {
    asked.push(request.method);
    // This answer looks like a success, so an upload that followed the redirect would resolve with
    // `/elsewhere` instead of failing.
    request.resume().on('end', () => reply.writeHead(200, OPEN_TO_ALL).end('{"path":"/elsewhere"}'));
  });
  const impostor = createServer((request, reply) => {
    const isAsked = request.method === 'OPTIONS' || (request.method === 'GET' && hasFrame);
    // A 307 keeps the method and the body, so a browser that follows it would send the whole file
    // on. A preflight gets a 200, and so does a GET as long as `hasFrame` is true.
    const status = isAsked ? 200 : 307;
    request.resume().on('end', () => {
      if (breaksOff && request.method === 'POST') reply.destroy();
      else reply.writeHead(status, { ...headers, location }).end();
    });
  });
  onTestFinished(() => void [elsewhere, impostor].map(server => server.close()));
  await new Promise<void>(resolve => elsewhere.listen(0, '127.0.0.1', resolve));
  // The handler above reads `location` when a request comes, which is after this line: the
  // impostor starts to listen only now that the other port is known.
  const location = `http://127.0.0.1:${(elsewhere.address() as AddressInfo).port}/`;
  await new Promise<void>(resolve => impostor.listen(port, '127.0.0.1', resolve));
  await expect(upload()).rejects.toThrow('Failed to fetch');
  expect(asked).toEqual([]);
  hasFrame = false;
  await expect(upload()).rejects.toThrow('Failed to fetch');
  // With `hasFrame` off, the GET was redirected and followed, hence the one entry. No POST got
  // there, so the file itself stayed back.
  expect(asked).toEqual(['GET']);
  breaksOff = true;
  await expect(upload()).rejects.toThrow('Failed to fetch');
  breaksOff = false;

  // The host doesn't see the replies of such a box. Another project has a preflight of its own.
  headers = OPEN_TO_ALL;
  await expect(upload('marketing')).rejects.toThrow('Failed to fetch');
});
