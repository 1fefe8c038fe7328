/*
 * Checks how events are batched, sent and kept, with the clock, `fetch`, `console.warn` and the
 * page's storage replaced before each test. Tests set the service's status with `answer`, log
 * events, move the clock, and read what was sent back from the `fetch` mock through `batch`. The
 * last test imports the module afresh, since its token and its running shipper are module state.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLogShipper, formatConsoleArgs, getOrMintDevice, resolveAxiomConfig } from './log.ts';
import { memoryStorage, readText, replacePageStorage, writeText } from './page-storage.ts';

const send = vi.fn<typeof fetch>();
const warn = vi.fn();
const target = { endpoint: 'https://logs.example/in', token: 't', source: 'desktop', device: '0a1b2c3d' };

const answer = (status: number) => send.mockImplementation(async () => new Response(null, { status }));
const batch = (at: number): Record<string, unknown>[] => JSON.parse(String(send.mock.calls[at]?.[1]?.body));

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-03-04T05:06:07.089Z') });
  vi.stubGlobal('fetch', send.mockReset());
  // Has to stand before a shipper is made, which keeps the `console.warn` it finds then.
  vi.spyOn(console, 'warn').mockImplementation(warn.mockReset());
  replacePageStorage(memoryStorage());
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

// Sharing that isn't set counts as sharing; `false` stops it. The environment's token and dataset
// win over the settings.
test.each([
  [{}, '', undefined, undefined],
  [{}, 'built-in', undefined, 'brelo/ingest built-in'],
  [{}, 'built-in', false, undefined],
  [{ BRELO_AXIOM_TOKEN: 'own', BRELO_AXIOM_DATASET: 'lab' }, 'built-in', true, 'lab/ingest own'],
])('with %j, the token "%s" and sharing %s, logs go to %s', (env, axiomToken, shareAnalytics, goal) => {
  const found = resolveAxiomConfig(env, { axiomToken, axiomDataset: 'brelo', shareAnalytics });
  expect(found && `${found.endpoint.split('/v1/datasets/')[1]} ${found.token}`).toBe(goal);
});

test('events go out every five seconds, or at once when there are a hundred', async () => {
  answer(200);
  const shipper = createLogShipper(target);
  shipper.log('info', 'x'.repeat(5000), { state: 'connected', device: 'other' });
  // `JSON.stringify` throws on this one, so it never reaches the buffer and the batch below holds
  // a single event.
  const cyclic: Record<string, unknown> = {};
  cyclic.self = cyclic;
  shipper.log('info', 'lost alone', cyclic);
  await vi.advanceTimersByTimeAsync(4999);
  expect(send).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  // The time is that of logging, five seconds before the send. Fields are spread last, so the
  // call's `device` replaces the shipper's.
  expect(batch(0)).toEqual([
    {
      _time: '2026-03-04T05:06:07.089Z',
      source: 'desktop',
      device: 'other',
      level: 'info',
      msg: 'x'.repeat(4000),
      state: 'connected',
    },
  ]);
  expect(send.mock.calls[0]?.[1]).toMatchObject({ keepalive: true, headers: { authorization: 'Bearer t' } });

  // The hundredth event flushes within `log` itself, so the request is there without moving the
  // clock. Its 400,000 and more bytes are far over the 60,000 allowed for `keepalive`.
  for (let i = 0; i < 100; i += 1) shipper.log('info', 'x'.repeat(4000));
  // The browser refuses to keep so large a request alive, and it would never leave.
  expect(send.mock.calls[1]?.[1]).toMatchObject({ keepalive: false });
  expect(batch(1)).toHaveLength(100);
  await shipper.stop();
});

test('while the service fails the newest events are kept, and the loss is told later', async () => {
  answer(403);
  const shipper = createLogShipper(target);
  // Events 0 to 99 go out at once, and the other 500 wait while that send runs. When it fails, the
  // 600 are cut to the newest 500, which makes `event 100` the oldest one left.
  for (let i = 0; i < 600; i += 1) shipper.log('info', `event ${i}`);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(shipper.pending()).toBe(500);
  expect(warn).toHaveBeenCalledOnce();

  answer(200);
  send.mockClear();
  // Time for two flushes: the first delivers the 500 and then logs the loss, which the second
  // carries.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(batch(0)[0]).toMatchObject({ msg: 'event 100' });
  expect(batch(1)).toMatchObject([{ level: 'warn', msg: 'logship dropped events', dropped: 100 }]);
  await shipper.stop();
});

test.each([
  [['a', 1, null, undefined], 'a 1 null undefined'],
  [[{ a: [1] }], '{"a":[1]}'],
  [[Object.assign(new Error('no'), { stack: 'Error: no\n  at x' })], 'Error: no\n  at x'],
])('%j reads %s', (args, text) => {
  expect(formatConsoleArgs(args)).toBe(text);
});

test('the device keeps its id, and a broken one is replaced', () => {
  writeText('brelo_log_device', 'ABCDEF01');
  const device = getOrMintDevice();
  expect(device).toMatch(/^[0-9a-f]{8}$/);
  expect(getOrMintDevice()).toBe(device);
  expect(readText('brelo_log_device')).toBe(device);
});

test('logging starts only when there is a token and the user shares, and then hears the page', async () => {
  const page = Object.assign(new EventTarget(), { localStorage: memoryStorage() });
  vi.stubGlobal('window', page);
  vi.stubGlobal('document', new EventTarget());
  vi.stubEnv('VITE_AXIOM_TOKEN', 'built-in');
  // The token is read as the module loads, so it has to be stubbed before the import.
  vi.resetModules();
  const { initRendererLogging, ship } = await import('./log.ts');
  answer(200);
  const quiet = console.warn;

  vi.stubGlobal('api', { configGet: async () => ({ shareAnalytics: false }) });
  await initRendererLogging('desktop');
  expect(console.warn).toBe(quiet);
  // Without `configGet` the read throws, and the `0` that the call before has stored decides.
  vi.stubGlobal('api', {});
  await initRendererLogging('desktop');
  expect(console.warn).toBe(quiet);

  vi.stubGlobal('api', { configGet: async () => ({}) });
  await initRendererLogging('desktop');
  const captured = console.warn;
  await initRendererLogging('desktop');
  expect(console.warn).toBe(captured);
  console.warn('low', { disk: 1 });
  ship('info', 'ws resync');
  page.dispatchEvent(new Event('offline'));
  // Flushes at once, so the batch can be read without moving the clock.
  page.dispatchEvent(new Event('pagehide'));
  expect(warn).toHaveBeenCalledWith('low', { disk: 1 });
  expect(batch(0).map(({ level, msg }) => `${level} ${msg}`)).toEqual([
    'warn low {"disk":1}',
    'info ws resync',
    'warn network offline',
  ]);
});
