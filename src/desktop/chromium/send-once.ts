/** One HTTP request that is never sent again by itself, and that may wait for its answer as long as it takes. */
import { Agent as HttpAgent, request as httpRequest, type OutgoingHttpHeaders } from 'node:http';
import { Agent as HttpsAgent, request as httpsRequest } from 'node:https';

export interface Reply {
  status: number;
  type: string;
  body: Buffer;
}

/**
 * How long an unused connection is kept. A browser notices when the machine has slept or changed its
 * network; nobody does here, and on a dead connection a prompt would wait for minutes.
 */
const KEPT_MS = 4_000;
const http = new HttpAgent({ keepAlive: true, timeout: KEPT_MS });
const https = new HttpsAgent({ keepAlive: true, timeout: KEPT_MS });

export function sendOnce(
  url: string,
  { method, headers, body }: { method: string; headers: OutgoingHttpHeaders; body: Buffer },
): Promise<Reply> {
  const secure = url.startsWith('https:');
  return new Promise((resolve, reject) => {
    const call = (secure ? httpsRequest : httpRequest)(url, {
      agent: secure ? https : http,
      method,
      headers: { ...headers, 'content-length': body.length },
    });
    call.on('error', reject);
    call.on('response', reply => {
      const parts: Buffer[] = [];
      reply.on('error', reject);
      reply.on('data', (part: Buffer) => parts.push(part));
      reply.on('end', () =>
        resolve({
          status: reply.statusCode ?? 0,
          type: reply.headers['content-type'] ?? 'application/json',
          body: Buffer.concat(parts),
        }),
      );
    });
    call.end(body);
  });
}
