/*
 * Runs the remote calls of `rpc.ts` against a real HTTP server on the loopback address, so that
 * redirects, broken lines and aborts behave as they do in `fetch`. A test assigns `answer` before
 * it calls; the server notes each request in `seen` and then lets `answer` write the reply. Both
 * are shared by all tests, which therefore can't run side by side. Logging is mocked, so tests can
 * check what would have been shipped.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { saveCredentials } from '../foundation/credentials.ts';
import { ship } from '../foundation/log.ts';
import { memoryStorage, replacePageStorage } from '../foundation/page-storage.ts';
import { useStore } from '../foundation/store/store.ts';
import { BoxLeftError, isUnanswered } from '../rules/failures.ts';
import {
  AuthRequiredError,
  answerListeners,
  boxUpgradingListeners,
  rpc,
  rpcOptional,
  rpcWithTimeout,
  serverBase,
  withTokenParam,
} from './rpc.ts';

// Vitest lifts this above the imports, so `rpc.ts` gets the mocked `ship` as well.
vi.mock('../foundation/log.ts', () => ({ ship: vi.fn() }));

const TOKEN = 'a'.repeat(32);
let answer: (response: ServerResponse) => void;
const seen: { request: IncomingMessage; body: string }[] = [];
/**
 * The body is read to its end before `answer` is looked up, so a test may replace `answer` between
 * two requests of one call.
 */
const server = createServer(async (request, response) => {
  seen.push({ request, body: await text(request) });
  answer(response);
});

const reply = (status: number, body: unknown) => (response: ServerResponse) => {
  response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
};

// Port 0 lets the system pick a free one. It is known only once the server listens, and
// `beforeEach` reads it.
beforeAll(() => new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve)));
afterAll(() => {
  // Some tests leave requests unanswered, and their open connections would keep the server from
  // closing.
  server.closeAllConnections();
  server.close();
});

beforeEach(() => {
  seen.length = 0;
  replacePageStorage(memoryStorage());
  const { port } = server.address() as AddressInfo;
  // The two slashes at the end must be taken off, or the path would not start with a single slash,
  // as the first test expects.
  saveCredentials({ brelo_server: `http://127.0.0.1:${port}//`, brelo_token: TOKEN });
});
afterEach(() => {
  vi.mocked(ship).mockClear();
  vi.unstubAllGlobals();
});

test('a call carries its channel, its arguments and the token', async () => {
  answer = reply(200, { result: { files: 3 } });
  // Passes undefined by the type check. JSON has no undefined, so in the argument list it arrives
  // as null and the next argument keeps its place.
  const missing = undefined as unknown as string;
  expect(await rpc('opencode:discover-models', missing, 'key')).toEqual({ files: 3 });
  const [{ request, body }] = seen as [(typeof seen)[0]];
  expect(`${request.method} ${request.url}`).toBe('POST /rpc/opencode%3Adiscover-models');
  expect(request.headers).toMatchObject({
    authorization: `Bearer ${TOKEN}`,
    'content-type': 'application/json',
  });
  expect(body).toBe('{"args":[null,"key"]}');
});

// A reply with an `error` fails even with status 200. Without usable words the status stands in,
// and a 401 ignores the box's words because `boxFetch` throws before the body is read.
test.each([
  [200, { error: 'no such session' }, 'no such session'],
  [500, '<html>', 'HTTP 500'],
  [503, { upgrade: true }, 'HTTP 503'],
  [401, { error: 'who?' }, 'authentication required'],
])('status %s with %j fails with "%s"', async (status, body, message) => {
  answer = reply(status, body);
  await expect(rpc('usage:list')).rejects.toThrow(message);
});

test.each([200, 401])('what a box still answers once it was left reaches nobody: %s', async status => {
  const heard = vi.fn();
  answerListeners.add(heard);
  // The pairing is cleared while the request is under way, so even a 401 must end as
  // `BoxLeftError`: it would otherwise be blamed on the next box's token.
  answer = response => {
    useStore.getState().clearPairing();
    reply(status, { result: ['of the old box'] })(response);
  };
  await expect(rpc('usage:list')).rejects.toThrow(BoxLeftError);
  answerListeners.delete(heard);
  expect(heard).not.toHaveBeenCalled();
});

test.each([
  ['is silent', () => {}],
  [
    'is in the middle of its answer',
    (response: ServerResponse) => response.writeHead(200).write('{"result":'),
  ],
])('nobody waits on for a box that %s when it is left', async (_, begin) => {
  // The silent box is caught in `boxFetch`. With half an answer `boxFetch` has already returned,
  // and `call` has to notice the leaving itself while it reads the body. The 50 ms let that first
  // half arrive.
  answer = response => {
    begin(response);
    setTimeout(() => useStore.getState().clearPairing(), 50);
  };
  await expect(rpc('usage:list')).rejects.toThrow(BoxLeftError);
});

test('a line that breaks in the middle of a reply is a failure, not an empty answer', async () => {
  answer = response => {
    // Promises 100 bytes and sends 10, so `fetch` can tell that the reply was cut off.
    response.writeHead(200, { 'content-length': 100 }).write('{"result":');
    setTimeout(() => response.destroy(), 20);
  };
  await expect(rpc('usage:list')).rejects.toThrow();
});

test('a success without a body is a success', async () => {
  answer = reply(200, '');
  expect(await rpc('opencode:abort', 's')).toBeUndefined();
});

// True means that something between page and box may have answered, so the call may or may not
// have been carried out. The last three come from the box itself: their words mention network
// trouble, yet the box has answered. The thrown error carries no status, so its message must
// suffice to tell them apart.
test.each([
  [200, '<html>Sign in to the hotel’s network', true],
  [200, '[]', true],
  [524, '<html>A timeout occurred', true],
  [502, { error: '502 Bad Gateway' }, true],
  [502, { error: 'The origin is unreachable.' }, true],
  [500, { error: 'GitHub is not reachable from the box: fetch failed' }, false],
  [500, { error: 'HTTP 502 from api.github.com' }, false],
  [500, { error: 'The merge was aborted.' }, false],
])('status %s with %j leaves open what the box has done: %s', async (status, body, isOpen) => {
  answer = reply(status, body);
  const failure = await rpc('usage:list').catch(error => error);
  expect(isUnanswered(failure)).toBe(isOpen);
});

test.each([
  'Load failed',
  'NetworkError when attempting to fetch resource.',
  'The operation was aborted. ',
  'signal is aborted without reason',
])('"%s" are a browser’s words for a line that has brought no answer', words =>
  expect(isUnanswered(words)).toBe(true),
);

test('a redirect takes a call’s body nowhere', async () => {
  answer = response => {
    // Were the redirect followed, the second request would succeed and show up in `seen`. A 307
    // repeats the method and the body, here with a key in it.
    answer = reply(200, {});
    response.writeHead(307, { location: '/elsewhere' }).end();
  };
  await expect(rpc('opencode:discover-models', 'http://models', 'gsk_123')).rejects.toThrow();
  expect(seen).toHaveLength(1);
});

test('a call with a limit gives up on a box that stays silent', async () => {
  answer = () => {};
  await expect(rpcWithTimeout('config:get', 50)).rejects.toMatchObject({ name: 'AbortError' });
});

test('every refusal of an upgrading box is told to all who listen', async () => {
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {});
  const heard = vi.fn();
  const broken = () => {
    throw new Error('broken');
  };
  // The throwing listener comes first, so `heard` is reached only if its error is caught. The
  // second 503 lacks `upgrade: true` and must tell nobody, hence one call each.
  boxUpgradingListeners.add(broken).add(heard);
  answer = reply(503, { upgrade: true });
  await rpc('usage:list').catch(() => {});
  answer = reply(503, {});
  await rpc('usage:list').catch(() => {});
  boxUpgradingListeners.clear();
  expect(heard).toHaveBeenCalledOnce();
  expect(failed).toHaveBeenCalledOnce();
  failed.mockRestore();
});

test('only a missing channel gives the fallback', async () => {
  answer = reply(500, { error: 'unknown rpc channel outbox:list' });
  expect(await rpcOptional('outbox:list', [], 's1')).toEqual([]);
  // The same words in capitals are no missing channel here, so the error passes through.
  answer = reply(500, { error: 'UNKNOWN RPC CHANNEL' });
  await expect(rpcOptional('outbox:list', [], 's1')).rejects.toThrow('UNKNOWN');
  answer = reply(401, {});
  await expect(rpcOptional('outbox:list', [], 's1')).rejects.toBeInstanceOf(AuthRequiredError);
});

test('what the box says of a key that it was sent is not logged', async () => {
  answer = reply(400, { error: 'bad key gsk_123' });
  await expect(rpc('config:update', {})).rejects.toThrow('gsk_123');
  await expect(rpc('opencode:discover-models', 'http://models', 'gsk_123')).rejects.toThrow('gsk_123');
  // Makes sure that both failures were logged at all; otherwise the next check would pass on an
  // empty list. The caller still gets the box's full words.
  expect(ship).toHaveBeenCalledTimes(2);
  expect(JSON.stringify(vi.mocked(ship).mock.calls)).not.toContain('gsk_123');
});

test('without a paired address only a page that a box serves knows one', async () => {
  replacePageStorage(memoryStorage());
  // A `URL` has the `protocol`, `hostname` and `origin` that `serverBase` reads. A page from
  // localhost doesn't count as served by a box.
  vi.stubGlobal('location', new URL('http://localhost:1/index.html'));
  await expect(rpc('usage:list')).rejects.toMatchObject({
    name: 'ServerNotConfiguredError',
    message: 'No server configured.',
    status: 0,
  });
  vi.stubGlobal('location', new URL('https://box.example/app'));
  expect(serverBase()).toBe('https://box.example');
});

test.each([
  ['ws://box/events', 'a b', 'ws://box/events?token=a%20b'],
  ['ws://box/events?v=1', 'ab', 'ws://box/events?v=1&token=ab'],
  ['ws://box/events', null, 'ws://box/events'],
])('%s with the token %s', (url, token, result) => {
  expect(withTokenParam(url, token)).toBe(result);
});
