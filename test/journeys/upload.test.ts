/** A large file takes another way to the box than any other body. */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import type { InstalledApi } from '../../src/shared/api.ts';
import { workday } from '../box/fixtures.ts';
import { startPaired } from '../support/paired.ts';

declare const api: InstalledApi;

const BYTES = 2_000_000;

test('a large file arrives whole, fails when the box is away, and follows no redirect', async () => {
  const { page, box, stop } = await startPaired(workday);
  onTestFinished(stop);
  const upload = () =>
    page.evaluate(bytes => {
      const buffer = new File([new Uint8Array(bytes)], 'ä.bin');
      return api.uploadBuffer!({ projectName: 'infra', filename: buffer.name, buffer });
    }, BYTES);
  const path = await upload();
  expect(path).toMatch(/ä\.bin$/);
  expect(box.state.files.get(path)).toHaveLength(BYTES);

  const port = Number(new URL(box.url).port);
  await box.goOffline();
  await expect(upload()).rejects.toThrow('Failed to fetch');

  const asked: unknown[] = [];
  const elsewhere = createServer((request, reply) => reply.end(void asked.push(request.method)));
  const impostor = createServer((request, reply) => {
    const location = `http://127.0.0.1:${(elsewhere.address() as AddressInfo).port}/`;
    request.resume().on('end', () => reply.writeHead(307, { location }).end());
  });
  onTestFinished(() => void [elsewhere, impostor].map(server => server.close()));
  await new Promise<void>(resolve => elsewhere.listen(0, '127.0.0.1', resolve));
  await new Promise<void>(resolve => impostor.listen(port, '127.0.0.1', resolve));
  await expect(upload()).rejects.toThrow('Failed to fetch');
  expect(asked).toEqual([]);
});
