/*
 * Runs real boxes and talks to them as a client would: by calls, by plain requests and by the
 * frames the box sends unasked. Each test opens its own box with `open`, usually starts a session,
 * and then compares what was announced with what can be fetched afterwards. Turns run without
 * pauses, so a test that needs an agent in mid-turn holds it there, by a script's `hold` or by an
 * open question or permission. Waiting is done on frames, through `heard` and `idle`. The boxes
 * are collected in one shared list and stopped after each test.
 */
import { afterEach, expect, test } from 'vitest';
import type { SyncPayload } from '../../src/shared/workspace.ts';
import { type BoxOptions, startBox, type TestBox } from './box.ts';
import { BoxClient } from './client.ts';
import { workday } from './fixtures.ts';
import { bash, type Step } from './script.ts';

const boxes: TestBox[] = [];

/**
 * The box goes on the list before the client connects, so it is stopped even when connecting
 * fails. `box.pair()` makes a token directly, without spending the pairing code.
 */
async function open(options: BoxOptions = {}) {
  const box = await startBox(options);
  boxes.push(box);
  const client = await new BoxClient(box.pair()).connect();
  return { box, client };
}

afterEach(async () => {
  // `splice(0)` empties the list while handing over its boxes, so the next test starts with none
  // and no box is stopped twice.
  for (const box of boxes.splice(0)) await box.stop();
});

async function newSession(client: BoxClient): Promise<string> {
  const made = await client.call('tmux:new-session', {
    nameHint: '~/projects/infra',
    cwd: '~/projects/infra',
    windowName: 'default',
    chatMode: true,
  });
  // A box in old mode answers with the list of projects, which holds no session id to go on with.
  // The check also narrows the type for the line below.
  if (Array.isArray(made)) throw new Error('an old box');
  return made.sessionId;
}

/**
 * `more` is spread last, so it can add a delivery or a message id and could replace the defaults
 * too.
 */
const prompt = (sessionId: string, text: string, more = {}) => ({
  sessionId,
  text,
  attachments: [],
  ...more,
});

/** The texts of a transcript, one line a message. */
const texts = async (client: BoxClient, sessionId: string) =>
  (await client.call('opencode:messages', sessionId, {})).map(({ info, parts }) =>
    [info.role, ...parts.flatMap(part => (part.type === 'text' ? [part.text.trim()] : []))].join(': '),
  );

test('what was streamed is what the transcript holds, and the views agree', async () => {
  const { box, client } = await open();
  const sessionId = await newSession(client);
  await client.call('opencode:prompt', prompt(sessionId, 'Guard the route', { messageID: 'msg_mine' }));
  // The turn waits for this permission, so it has to be answered below before `idle` can come.
  const asked = await client.heard(
    ({ sub, payload }) => sub === 'attention' && payload?.kind === 'permission',
  );
  expect(asked.sessionId).toBe(sessionId);
  const [request] = await client.call('opencode:permissions', sessionId);
  await client.call('opencode:permission-reply', { requestId: request!.id, reply: 'once', sessionId });
  await client.idle(sessionId);

  // Puts the pieces of each part together in the order they arrived: "Ha" and "lf" for one id make
  // "Half". A Map keeps the order in which its keys were first set, so the comparison with the
  // transcript checks the order of the parts as well as their text.
  const streamed = new Map<string, string>();
  for (const { sub, payload } of client.frames) {
    if (sub !== 'flush') continue;
    const { partID, text } = payload as { partID: string; text: string };
    streamed.set(partID, (streamed.get(partID) ?? '') + text);
  }
  const messages = await client.call('opencode:messages', sessionId, { view: true });
  const written = messages.flatMap(({ info, parts }) =>
    parts.flatMap(part =>
      info.role === 'assistant' && (part.type === 'text' || part.type === 'reasoning')
        ? [[part.id, part.text] as const]
        : [],
    ),
  );
  expect([...streamed]).toEqual(written);
  // The id sent along with the prompt must be the one the transcript uses, so a client can
  // recognise its own message.
  expect(messages[0]!.info.id).toBe('msg_mine');
  expect(messages.at(-1)!.view?.turn?.tokens).toBeGreaterThan(0);

  const told = client.frames
    .filter(({ sub }) => sub === 'toolRuns')
    .flatMap(({ payload }) => payload!.runs as object[]);
  // Runs with a `ref` are left out of the comparison. The length check keeps the loop below from
  // passing on an empty list.
  const fetched = messages.flatMap(({ view }) => view?.runs ?? []).filter(run => !run.ref);
  expect(fetched.length).toBeGreaterThan(1);
  // Checked in one direction only: the frames may also hold earlier states of a run, but the state
  // that is fetched in the end must have been told as well.
  for (const run of fetched) expect(told).toContainEqual(run);
  expect(box.state.sessions.get(sessionId)!.running).toBe(false);
});

test('what is sent to a busy agent steers it or waits for the end of the turn', async () => {
  const { box, client } = await open();
  const sessionId = await newSession(client);
  // Each script serves one turn, in order. The hold keeps the first turn busy until both further
  // messages are in the inbox.
  box.script([{ hold: 'start' }, bash('make', 'ok'), { say: 'Made.' }]);
  box.script([{ say: 'Second turn.' }]);
  await client.call('opencode:prompt', prompt(sessionId, 'Make it'));
  // Without this wait the next messages might find an agent that isn't busy yet.
  await client.heard(({ sub, payload }) => sub === 'running' && payload?.running === true);
  await client.call(
    'opencode:prompt',
    prompt(sessionId, 'Then rest', { delivery: 'queue', messageID: 'msg_b' }),
  );
  await client.call(
    'opencode:prompt',
    prompt(sessionId, 'Use make -j', { delivery: 'steer', messageID: 'msg_c' }),
  );
  const { items } = await client.call('opencode:inbox', sessionId);
  expect(items.map(({ id }) => id)).toEqual(['msg_b', 'msg_c']);
  box.release('start');
  await client.idle(sessionId);
  // The steering message was sent last but comes first, between the tool call and the rest of the
  // same turn; the queued one opens a turn of its own. The bare "assistant" is the message with
  // the tool call, which has no text, and ": " also joins the two texts of the message after it.
  expect(await texts(client, sessionId)).toEqual([
    'user: Make it',
    'assistant',
    'user: Use make -j',
    "assistant: Understood: Use make -j. I'll work that in.: Made.",
    'user: Then rest',
    'assistant: Second turn.',
  ]);
});

test('stopping the agent closes its question and leaves what was queued', async () => {
  const { client } = await open();
  const sessionId = await newSession(client);
  await client.call('opencode:prompt', prompt(sessionId, 'ask me'));
  // The question must be open before the abort, or there would be nothing for it to close.
  await client.heard(({ sub, payload }) => sub === 'attention' && payload?.kind === 'question');
  await client.call('opencode:prompt', prompt(sessionId, 'Later', { delivery: 'queue' }));
  await client.call('opencode:abort', sessionId);
  await client.idle(sessionId);
  expect(client.frames.some(({ sub }) => sub === 'aborted')).toBe(true);
  expect(await client.call('opencode:questions', sessionId)).toEqual([]);
  expect((await client.call('opencode:inbox', sessionId)).items).toHaveLength(1);
});

test.each([
  ['auto', 'committed'],
  ['suggest', 'ready'],
  ['off', undefined],
] as const)(
  'a conversation that outgrows its context in the mode %s leaves a handoff %s',
  async (mode, state) => {
    const { client } = await open();
    const sessionId = await newSession(client);
    await client.call('handoff:set-mode', { sessionId, mode });
    await client.call('opencode:prompt', prompt(sessionId, 'Fill your context'));
    await client.idle(sessionId);
    // The handoff is waited for by its frame, as `idle` alone doesn't promise that it has got this
    // far. In the mode "off" there is nothing to wait for, and the empty list below matches only
    // if no record exists.
    if (state) await client.heard(({ kind, payload }) => kind === 'handoff' && payload?.state === state);
    const { records } = await client.call('handoff:list', { sessionId });
    expect(records).toMatchObject(state ? [{ kind: 'auto', state }] : []);
  },
);

test("a shell and the box's files see each other's changes", async () => {
  const { box, client } = await open({ fixture: workday });
  const cwd = '/home/dev/projects/infra';
  await client.call('pty:spawn', { sessionKey: 'sh', cwd, cols: 80, rows: 24 });
  // Written after the shell was started, so the file has to reach a shell that is already running.
  box.state.files.set(`${cwd}/late.txt`, 'from the box');
  // The loop waits until the file is there and not empty. Then the shell makes changes of its own
  // for the box to notice: a new file, an added line and a removed folder.
  const line =
    'until [ -s late.txt ]; do sleep 0.2; done; cp late.txt new.txt; echo >> docs/billing.md; rm -r services';
  await client.call('pty:write', 'sh', `${line}\r`);
  // The shell works at its own speed, so the status is asked for until it fits. The comparison is
  // exact: neither "late.txt" nor the removed "services" may turn up among the changes.
  await expect
    .poll(() => client.call('fs:git-status', { root: cwd }), { timeout: 20_000 })
    .toEqual({ ok: true, changes: { 'new.txt': '?', 'docs/billing.md': 'M' } });
  expect(await (await client.request(`/api/peek?path=${cwd}/new.txt`)).text()).toBe('from the box');
});

test('changes are told in order, and a cursor brings only what came after it', async () => {
  const { box, client } = await open({ fixture: workday });
  const first = await client.call('sync:snapshot', {});
  expect(Object.keys(first.changed)).toEqual(['config', 'projects']);
  await client.call('config:update', { 'cto.enabled': false });
  await client.call('tmux:rename-window', { sessionName: 'lumerant', windowIndex: 0, newName: 'Export' });
  // The rename comes second, so once its frame is here the one for the configuration has arrived
  // as well.
  const last = await client.heard(
    ({ kind, payload }) => kind === 'sync' && 'projects' in (payload!.changed as object),
  );
  const told = client.frames
    .filter(({ kind }) => kind === 'sync')
    .map(({ payload }) => payload as unknown as SyncPayload);
  // Each change raises the number by exactly one, counted from the first snapshot, and both belong
  // to the same run of the box.
  expect(told.map(({ seq }) => seq - first.seq)).toEqual([1, 2]);
  expect(told.map(({ gen }) => gen)).toEqual([first.gen, first.gen]);
  expect(told[0]!.changed.config?.cto).toEqual({ enabled: false });

  // A cursor set at the first change must bring the second one only: projects, without the
  // configuration.
  const { seq: sinceSeq, gen: sinceGen } = told[0]!;
  expect(Object.keys((await client.call('sync:snapshot', { sinceSeq, sinceGen })).changed)).toEqual([
    'projects',
  ]);
  box.restart();
  // The cursor carries the newest number but names the run before the restart, so it counts for
  // nothing and everything is sent again.
  const { gen, changed } = await client.call('sync:snapshot', {
    sinceSeq: Number(last.payload!.seq),
    sinceGen,
  });
  expect(gen).not.toBe(sinceGen);
  expect(Object.keys(changed)).toEqual(['config', 'projects']);
});

test('a working day: jobs under their parent, one permission open, one conversation halted', async () => {
  const { client } = await open({ fixture: workday });
  const { projects = [] } = (await client.call('sync:snapshot', {})).changed;
  expect(projects.flatMap(({ windows }) => windows)).toHaveLength(12);
  expect(
    projects[0]!.tree!.map(({ title, children }) => [title, ...children.map(child => child.title)]),
  ).toEqual([
    ['Deploy billing service', 'Backfill the invoices', 'Write the rollback runbook'],
    ['Rotate database keys'],
  ]);
  expect(projects[1]!.tree).toBeUndefined();
  const status = await client.call('sessions:window-status');
  // Finds a window's status by its position: project first, then window, both from 0.
  const of = (project: number, window: number) =>
    status[projects[project]!.windows[window]!.opencodeSessionId!];
  expect(of(0, 0)).toMatchObject({ running: true, busy: true, attention: 'permission' });
  expect(of(1, 0)).toMatchObject({ running: true, attention: null });
  expect(of(1, 1)).toMatchObject({ running: false, stopped: true });
  expect(of(1, 2)).toMatchObject({ running: false, attention: 'idle' });
  const jobs = await client.call('delegate:list');
  // The channel may answer with something other than a list; the expression is then false and
  // fails the comparison.
  expect(Array.isArray(jobs) && jobs.map(({ view }) => `${view?.steps?.done}/${view?.steps?.total}`)).toEqual(
    ['3/7', '1/1'],
  );
  // The greeting is the first thing a socket hears, before any change. Only the number of running
  // sessions is compared.
  expect(client.frames[0]).toMatchObject({ kind: 'runningSet', payload: { sessions: { length: 3 } } });
});

test('a code pairs once; wrong ones are refused, and then all', async () => {
  const { box } = await open();
  // Sent by plain `fetch` without a token, since a device that wants to pair has none yet.
  const claim = async (code: string) => {
    const reply = await fetch(`${box.url}/auth/claim`, {
      method: 'POST',
      body: JSON.stringify({ pairing_code: code }),
    });
    return { status: reply.status, body: (await reply.json()) as Record<string, string> };
  };
  const code = box.pairingCode;
  const { status, body } = await claim(code);
  expect(status).toBe(200);
  const paired = new BoxClient({ serverUrl: box.url, boxToken: body.box_token! });
  expect(await paired.call('config:get')).toEqual({});
  const later: number[] = [];
  for (let i = 0; i < 6; i += 1) later.push((await claim(code)).status);
  // The code is used up, so trying it again counts as a wrong one: five tries are refused with
  // 400, and the sixth meets the limit with 429.
  expect(later).toEqual([400, 400, 400, 400, 400, 429]);
  expect((await paired.request('/auth/revoke', { method: 'DELETE' })).status).toBe(200);
  // The client has revoked its own token, so its next call is turned away like that of a stranger.
  await expect(paired.call('config:get')).rejects.toThrow('authentication required');
});

test('answers can be failed, and held back until they arrive in another order', async () => {
  const { box, client } = await open();
  const sessionId = await newSession(client);
  // The 1 limits the failure to a single call; the second one gets the real answer, null.
  box.fail('opencode:context', 'no luck', 1);
  await expect(client.call('opencode:context', sessionId)).rejects.toThrow('no luck');
  expect(await client.call('opencode:context', sessionId)).toBeNull();

  // Holding the replies lets each call do its work first and keeps back only the answer, so each
  // answer shows the theme at the time of its call.
  const held = box.hold('config:get', 'replies');
  const arrived: string[] = [];
  const read = (name: string) =>
    client.call('config:get').then(({ theme }) => arrived.push(`${name} ${theme}`));
  await client.call('config:update', { theme: 'dark' });
  const first = read('first');
  // The first read must have reached the box before the theme changes, or it could see "light" as
  // well.
  await held.arrived();
  await client.call('config:update', { theme: 'light' });
  const second = read('second');
  await held.arrived(2);
  // Counted from 0, so this lets the second reply out while the first stays held. `end` then frees
  // the rest.
  held.release(1);
  await second;
  held.end();
  await first;
  expect(arrived).toEqual(['second light', 'first dark']);
  expect((await box.waitForCall('config:update', ({ theme }) => theme === 'light')).args).toEqual([
    { theme: 'light' },
  ]);
});

/**
 * Each state is brought about after the client has connected, and each is refused at a different
 * point: the token check, the list of newer channels, and the upgrade.
 */
const unwell: [what: string, act: (box: TestBox) => void, error: string][] = [
  ['without its tokens', box => box.revokeTokens(), 'authentication required'],
  ['from before capabilities', box => box.behaveOld(), 'unknown rpc channel model-prefs:get'],
  ['in the middle of an upgrade', box => box.upkeep.reach('migrate', 0.5), 'HTTP 503'],
];
test.each(unwell)('a box %s says so', async (_, act, error) => {
  const { box, client } = await open();
  act(box);
  await expect(client.call('model-prefs:get')).rejects.toThrow(error);
});

test('the box goes away and comes back on the same port; the agents work on meanwhile', async () => {
  const { box, client } = await open();
  const sessionId = await newSession(client);
  const steps: Step[] = [{ say: 'Half' }, { hold: 'gone' }, { say: 'Whole' }];
  box.script(steps);
  await client.call('opencode:prompt', prompt(sessionId, 'Go'));
  // The first text has been streamed, so the turn is under way when the box goes offline. The hold
  // keeps it from finishing before that.
  await client.heard(({ sub }) => sub === 'flush');
  await box.goOffline();
  await expect(client.call('config:get')).rejects.toThrow();
  // Released while nobody can connect, so "Whole" can only be learned from the transcript later
  // on.
  box.release('gone');
  await box.comeBack();
  // The client still uses the address it was paired with, so this works only if the box has opened
  // on the same port.
  await client.connect();
  expect((await texts(client, sessionId)).at(-1)).toBe('assistant: Half: Whole');
});

test('the host hears of a plugin job and can take it once', async () => {
  const { box, client } = await open();
  // The stream is opened before the job is queued, so that the news of it arrives here.
  const events = await client.request('/events');
  const job = box.host.queueJob('deploy', { env: 'staging' });
  let heard = '';
  // An event may be split over several chunks, so the text is gathered until the job shows up. The
  // stream itself doesn't end, hence the `break`.
  for await (const chunk of events.body!) {
    heard += Buffer.from(chunk).toString();
    if (heard.includes('capJob')) break;
  }
  expect(heard).toContain(
    `data: {"kind":"capJob","payload":{"id":"${job.id}","capability":"deploy","host":"desktop"}}\n\n`,
  );
  const post = async (path: string, body = {}) =>
    (await client.request(`/api/cap/${job.id}/${path}`, { method: 'POST', body: JSON.stringify(body) }))
      .status;
  // The awaits in the list run one after another, so the second "start" meets a job that is
  // already taken and gets 409. The log is still accepted after that.
  expect([await post('start'), await post('start'), await post('log', { chunk: 'on it\n' })]).toEqual([
    200, 409, 200,
  ]);
  await post('done', { status: 'failed', error: 'no key' });
  // `job` is the box's own record and not a copy, so what the host posted can be read from it
  // directly.
  expect(job).toMatchObject({ status: 'failed', error: 'no key', log: 'on it\n' });
});
