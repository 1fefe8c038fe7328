/** For tests: a host on a desktop without a screen, and a small server in the box's place. */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { MemoryShell } from '../desktop/memory.ts';
import type { ServiceContext } from './context.ts';
import { startHost } from './host.ts';

export interface SeenRequest {
  method: string;
  url: string;
  headers: IncomingHttpHeaders;
  body: string;
}

/**
 * Keeps each request in `seen` and leaves the reply to `answer`. The body is read to its end
 * first, so `answer` gets it whole and `seen` follows the order in which bodies were complete.
 */
export async function startServer(answer: (reply: ServerResponse, request: SeenRequest) => void) {
  const seen: SeenRequest[] = [];
  const server = createServer(async (incoming, reply) => {
    const { method = '', url = '', headers } = incoming;
    const request = { method, url, headers, body: await text(incoming) };
    seen.push(request);
    answer(reply, request);
  });
  // Port 0 lets the system pick a free one. It is known only once the server listens, so the
  // address below must not be read before this.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    seen,
    close: () => {
      // `close` alone would wait for connections that are still open, such as those kept alive.
      server.closeAllConnections();
      server.close();
    },
  };
}

export function temporaryFolder() {
  const path = mkdtempSync(join(tmpdir(), 'brelo-host-'));
  return { path, remove: () => rmSync(path, { recursive: true, force: true }) };
}

/** `log` holds what the services were told, in order. */
export async function startTestHost(folder: string, argv: string[] = [], change?: (shell: MemoryShell) => void) {
  // `change` runs before the host starts and before `quit` is wrapped, so a `quit` that it
  // replaces is still logged.
  mkdirSync(join(folder, 'Downloads'), { recursive: true });
  const shell = new MemoryShell(folder);
  change?.(shell);
  const log: string[] = [];
  let context: ServiceContext | undefined;
  const shellQuit = shell.quit.bind(shell);
  shell.quit = () => {
    log.push('shell quits');
    return shellQuit();
  };
  const host = await startHost(shell, argv, {
    wireUpdater: () => log.push('updater'),
    startServices: given => {
      context = given;
      log.push('services');
      return { stop: () => log.push('stop'), stopScreenshots: () => log.push('stop screenshots') };
    },
  });
  // `context` is a function because the variable is filled only when the host starts its services;
  // until then it gives undefined.
  return { shell, host, log, context: () => context };
}
