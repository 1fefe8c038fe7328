/*
 * Drives `TranscriptState` and `SessionStream`, and later `CatchUp`, through a window API made of
 * stubs and a clock that the tests move. A test sends frames through `hear`, lets time pass and
 * then answers the reads that wait in `asked` and `aside`, so it decides in which order replies
 * land. Before each test a stream is started and its first list is answered, which leaves "Hi|He"
 * on show. Tests that need another start replace the shared transcript, stream and stop function,
 * so the cleanup closes the new ones.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { QuestionRequest } from '../../shared/chat.ts';
import type { Message } from '../../shared/transcript.ts';
import { setWindowApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { CatchUp } from './catch-up.ts';
import { createEntryMotionState } from './entry-motion.ts';
import { getFileGeneration } from './file-generation.ts';
import { askFirstSight } from './first-sight.ts';
import { buildOptimisticUserMessage } from './merge.ts';
import { SessionStream } from './session-stream.ts';
import { LOAD_FAILED, TranscriptState } from './transcript.ts';

/** Transcript reads that wait for the test: "list" for the newest messages, "whole", or a message's id. */
let asked: { what: string; at: number; answer: (reply: unknown) => void; fail: () => void }[];
/** The same for what is read beside the transcript. */
let aside: typeof asked;
/**
 * Set when a stream subscribes. A stream that is started later takes it over, and frames then go
 * to that one.
 */
let hear: (frame: unknown) => void;
let hearRunningSet: (set: unknown) => void;
/**
 * The reply to a read of the questions, taken at the time of asking.
 */
let questions: QuestionRequest[];
let transcript: TranscriptState;
let stream: SessionStream;
let stop: () => void;

/**
 * All messages are made at the same moment, so a new one goes behind those that are there. None is
 * completed, so the agent's messages count as still being written.
 */
const message = (id: string, text: string): Message => ({
  info: { id, sessionID: 's', role: id.startsWith('u') ? 'user' : 'assistant', time: { created: 1 } },
  parts: [{ id: `${id}.text`, messageID: id, type: 'text', text }],
});
const HELLO = [message('u1', 'Hi'), message('a1', 'He')];

/**
 * Undefined as long as there is no transcript, which differs from an empty one.
 */
const shown = () =>
  transcript.messages?.map(({ parts: [part] }) => (part?.type === 'text' ? part.text : '')).join('|');
const frame = (sub: string, payload: unknown = {}, sessionId = 's') => hear({ sub, sessionId, payload });
/**
 * The message id is the part id up to its dot: "a2.text" belongs to a2.
 */
const flush = (text: string, part = 'a1.text', sessionId = 's') =>
  frame('flush', { messageID: part.split('.')[0], partID: part, field: 'text', text }, sessionId);
/**
 * The async variant also lets promise callbacks run, so even 0 milliseconds are enough for a reply
 * to land.
 */
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** Settles the first read of this kind. */
async function settle(what: string, reply: unknown) {
  // An answered read leaves the list. What is left in `asked` is still open, and several tests
  // compare exactly that.
  const [read] = asked.splice(
    asked.findIndex(each => each.what === what),
    1,
  );
  if (reply === 'fails') read!.fail();
  else read!.answer(reply);
  await wait(0);
}

/**
 * A new connection first, then its set of running sessions. A set that comes without a new
 * connection is treated differently, as a test below shows.
 */
function connect(sessions: string[]) {
  const store = useStore.getState();
  store.beginRunConnection();
  store.setRunEpoch('epoch');
  hearRunningSet({ sessions: sessions.map(sessionId => ({ sessionId })) });
}

beforeEach(async () => {
  // Has to come before the transcript and the stream are made, so that their timers and the times
  // noted in `asked` follow the test's clock.
  vi.useFakeTimers();
  vi.stubGlobal('window', new EventTarget());
  asked = [];
  aside = [];
  questions = [];
  // The function given to a promise runs at once, so the read stands in its list as soon as the
  // API is called.
  const ask = (what: string, reads = asked) =>
    new Promise((answer, reject) => {
      reads.push({ what, at: Date.now(), answer, fail: () => reject(new Error('no line')) });
    });
  const none = async () => null;
  setWindowApi({
    // A read of this session with a limit is "list", one without is "whole". Another session's
    // read goes by that session's id, which is how a subagent's shows up as "kid".
    opencodeMessages: (id: string, { limit }: { limit?: number }) =>
      ask(id === 's' ? (limit ? 'list' : 'whole') : id),
    opencodeMessage: (_: string, id: string) => ask(id),
    opencodeContext: none,
    opencodeCache: none,
    opencodeInbox: () => ask('inbox', aside),
    opencodePermissions: () => ask('permissions', aside),
    opencodeVcsBranch: () => ask('branch', aside),
    opencodeQuestions: async () => questions,
    opencodeQuestionReject: async (id: string) => {
      // Just this one id fails, for the dismissal that has to be reported.
      if (id === 'gone') throw new Error('no longer open');
    },
    onStreamEvent: (callback: typeof hear) => {
      hear = callback;
      return () => {};
    },
    onRunningSet: (callback: typeof hearRunningSet) => {
      hearRunningSet = callback;
      return () => {};
    },
  } as never);
  useStore.getState().setRunEpoch('epoch');
  transcript = new TranscriptState('s');
  transcript.setActive(true);
  stream = new SessionStream(transcript);
  stop = stream.start();
  // Starting has asked for the newest messages. Answering that here leaves `asked` empty for the
  // test.
  await settle('list', HELLO);
});

afterEach(() => {
  stop();
  transcript.close();
  vi.useRealTimers();
});

test('a burst of changes to one message is fetched once, without waiting for its end', async () => {
  const start = Date.now();
  // The changes come at 0, 50 and so on up to 450. The one read goes out at 500, counted from the
  // first change, and the second that passes afterwards brings no other.
  for (let change = 0; change < 10; change++) {
    frame('messageChanged', { messageID: 'a1' });
    await wait(50);
  }
  await wait(1000);
  expect(asked.map(({ what, at }) => [what, at - start])).toEqual([['a1', 500]]);
});

test('in whatever order replies land, the latest-asked one counts', async () => {
  frame('transcriptStale');
  await wait(300);
  frame('messageChanged', { messageID: 'a1' });
  await wait(300);
  frame('transcriptStale');
  await wait(300);
  // In the order of asking: a list, a1 alone, a list. They are answered from last to first, and
  // neither of the older two may undo the newest, not even the list that lacks a1.
  const [first, single, last] = asked;
  last!.answer([message('u1', 'Hi'), message('a1', 'Hello.')]);
  await wait(0);
  single!.answer(message('a1', 'Hel'));
  first!.answer([message('u1', 'Hi')]);
  await wait(0);
  expect(shown()).toBe('Hi|Hello.');
});

test('a new part shows whole, although its text came before it', async () => {
  frame('messageChanged', { messageID: 'a2' });
  flush('One ', 'a2.text');
  await wait(300);
  // This piece arrives while a2 is being fetched, and its part still has no place. The reply has
  // "One " and the kept text is "One two ", which continues it, so the longer one is shown.
  flush('two ', 'a2.text');
  await settle('a2', message('a2', 'One '));
  flush('three', 'a2.text');
  expect(shown()).toBe('Hi|He|One two three');
});

test('text that may have been lost after a gap is fetched again at once', async () => {
  // "He" becomes "Heo", as if the "ll" between had been lost. "!" then streams in during the read,
  // and the fetched "Hello" doesn't end with it, so a1 is torn and read again.
  flush('o');
  frame('messageChanged', { messageID: 'a1' });
  await wait(300);
  flush('!');
  await settle('a1', message('a1', 'Hello'));
  expect(shown()).toBe('Hi|Hello');
  await wait(300);
  await settle('a1', message('a1', 'Hello!'));
  expect(shown()).toBe('Hi|Hello!');
  // The second reply has everything, so no third read may follow.
  await wait(1000);
  expect(asked).toEqual([]);
});

test('a first load that fails twice says so, until the transcript is there after all', async () => {
  // A second transcript on the same API, since the shared one has already loaded.
  const other = new TranscriptState('s');
  other.setActive(true);
  void other.load();
  await settle('list', 'fails');
  await wait(2000);
  // One failure is not shown yet, because the load is tried again.
  expect(other.store.getState().transcriptLoadError).toBeNull();
  // The second try gets no answer at all. That counts as a failure once it has taken too long.
  await wait(15_000);
  expect(other.store.getState()).toMatchObject({
    transcriptLoadError: "Couldn't load the transcript. Check your connection and try again.",
    refreshing: false,
  });
  other.scheduleRefetch();
  await wait(300);
  // The unanswered try is still in the list, so the new read is the last one.
  asked.at(-1)!.answer(HELLO);
  await wait(0);
  expect(other.store.getState()).toMatchObject({ transcriptLoadError: null, messages: HELLO });
  other.close();
});

test('a transcript that takes longer than a first load may shows when it is there', async () => {
  const other = new TranscriptState('s');
  void other.load();
  await wait(35_000);
  expect(other.store.getState().transcriptLoadError).toBe(LOAD_FAILED);
  // This answers the oldest open read, the one that was given up. Its late reply still fills the
  // transcript and clears the error.
  await settle('list', HELLO);
  expect(other.store.getState()).toMatchObject({ transcriptLoadError: null, messages: HELLO });
  other.close();
});

test('once everything is loaded, no late or later reply cuts it short', async () => {
  frame('transcriptStale');
  await wait(300);
  const loading = transcript.loadEarlier();
  await settle('whole', [message('u0', 'Earlier'), ...HELLO]);
  expect(await loading).toBe(true);
  // This list was asked for before the whole transcript and lacks "Earlier", which must stay.
  await settle('list', HELLO);
  frame('transcriptStale');
  await wait(300);
  expect(shown()).toBe('Earlier|Hi|He');
  // From here on a stale transcript is read whole. A list of the newest messages could no longer
  // tell what has changed further up.
  expect(asked.map(({ what }) => what)).toEqual(['whole']);
});

test('the user’s own row stays until the box’s message takes its place, and that one doesn’t move in again', async () => {
  const motion = createEntryMotionState();
  motion.seen = new Set();
  transcript.motionStateRef.current = motion;
  const row = { sessionId: 's', text: '/go', attachments: [], now: 5, id: 'optimistic-user-5' };
  // The returned function ends the send and takes whether it succeeded.
  const sent = stream.beginSend();
  transcript.setMessages(held => [...held, buildOptimisticUserMessage(row)]);
  frame('transcriptStale');
  await wait(300);
  // The send is still under way and the reply doesn't know the prompt, so the row has to outlast
  // it.
  await settle('list', HELLO);
  expect(shown()).toBe('Hi|He|/go');
  sent(true);
  frame('messageChanged', { messageID: 'u2' });
  await wait(300);
  // The text differs from the row's and so does the id, so the row isn't matched by either.
  await settle('u2', message('u2', '/go now'));
  expect(shown()).toBe('Hi|He|/go now');
  expect(motion.seen).toEqual(new Set(['u2']));
});

/** Numbers are milliseconds that pass. */
async function play(frames: string) {
  for (const word of frames.split(' ')) {
    // A word that isn't a number gives NaN and falls through to the frames. Words without a branch
    // of their own, such as "aborted", are sent as the frame's name.
    if (Number(word)) await wait(Number(word));
    else if (word === 'complete') frame('turnComplete', { complete: true });
    else if (word === 'on' || word === 'off') frame('running', { running: word === 'on' });
    else frame(word);
  }
}

// A completed turn without an "off" ends by itself after 400 milliseconds: at 399 it still runs.
// An "on" within that time keeps it running. Two turns that end right after one another share one
// read.
test.each([
  ['on off complete', 'on off', 1],
  ['on complete off', 'on off', 1],
  ['on complete 399', 'on', 0],
  ['on complete 400', 'on off', 1],
  ['on complete 200 on 1000', 'on', 0],
  ['on aborted off', 'on off', 1],
  ['on sessionError complete', 'on off', 1],
  ['on off on off', 'on off on off', 1],
])('%s: the session shows %s and fetches %d times', async (frames, shows, fetches) => {
  const log: string[] = [];
  stream.store.subscribe(({ running }, before) => {
    // Logs changes alone, so an "off" that follows an end already shown adds nothing.
    if (running !== before.running) log.push(running ? 'on' : 'off');
  });
  await play(frames);
  expect(log.join(' ')).toBe(shows);
  if (fetches === 0) return;
  await wait(1000);
  expect(asked.map(({ what }) => what)).toEqual(Array(fetches).fill('list'));
});

test('a turn that ended or began while the line was down shows so with the next connection', async () => {
  await play('on');
  connect([]);
  expect(stream.fields.running).toBe(false);
  // The connection is the same as before, so this set must not start the session.
  hearRunningSet({ sessions: [{ sessionId: 's' }] });
  expect(stream.fields.running).toBe(false);
  connect(['s']);
  expect(stream.fields.running).toBe(true);
  // The part below has to begin with a session that doesn't run.
  await play('off');

  const sent = stream.beginSend();
  // The box doesn't list the session yet, but a prompt is on its way to it. The session stops when
  // the send is reported as failed.
  connect([]);
  expect(stream.fields.running).toBe(true);
  sent(false);
  expect(stream.fields.running).toBe(false);
});

test('a session that is opened in mid-turn shows that it works', () => {
  useStore.setState({ liveRunning: { s: true } });
  const late = new SessionStream(transcript);
  // Started and stopped at once: the state must have been taken from the store during the start
  // itself.
  late.start()();
  expect(late.fields.running).toBe(true);
  // The store is shared by all tests here, so the entry has to go again.
  useStore.setState({ liveRunning: {} });
});

test('"Aborted" goes when the agent works again, another error stays', async () => {
  await play('aborted');
  expect(stream.fields.sendError).toBe('Aborted');
  await play('on');
  expect(stream.fields.sendError).toBeNull();
  const reconnect = { providerID: 'anthropic', label: 'Claude' };
  // The display text is shown in place of the raw message, and the sign-in offer comes with it.
  frame('sessionError', { message: 'HTTP 401', display: { text: 'Signed out.', reconnect } });
  await play('on');
  expect(stream.fields).toMatchObject({ sendError: 'Signed out.', authReconnect: reconnect });
});

test('questions: a plan survives the read, a frame wins over an older reply, a failed dismissal stays', async () => {
  const question = (id: string) => ({ id, sessionID: 's', questions: [], plan: { title: id, text: '' } });
  // With a tool call, the call's id becomes the question's id and "q1" moves to `requestId`.
  questions = [{ ...question('q1'), tool: { callID: 'call1' } }];
  await stream.refreshQuestions();
  expect(stream.fields.questions).toEqual([
    { ...question('q1'), id: 'call1', requestId: 'q1', tool: { callID: 'call1' } },
  ]);

  // Not awaited yet: the frame below has to arrive while this read is open. The read would bring
  // q1 back.
  const reading = stream.refreshQuestions();
  const asks = [question('local'), { ...question('q2'), requestId: 'gone' }];
  frame('questions', { questions: asks });
  await reading;
  expect(stream.fields.questions).toEqual(asks);
  expect(await stream.rejectQuestions(asks)).toEqual({
    ok: false,
    error: "Couldn't dismiss the pending question: no longer open",
  });
  // The first question is gone although the other one's dismissal failed.
  expect(stream.fields.questions).toEqual([asks[1]]);
});

test.each([
  ['in order', [0, 1]],
  ['crossed', [1, 0]],
])('of two reads of the permissions that land %s, the later-asked one counts', async (_, order) => {
  void stream.refreshPermissions();
  void stream.refreshPermissions();
  // Other reads may stand before these in the list, so the two from above are taken from its end.
  const reads = aside.slice(-2);
  const replies = [[], [{ id: 'p', sessionID: 's', permission: 'bash' }]];
  for (const at of order) {
    reads[at]!.answer(replies[at]);
    await wait(0);
  }
  expect(stream.fields.permissions).toEqual(replies[1]);
});

test.each([null, {}])('a branch reply of %j keeps the branch', async reply => {
  // The first reply sets the branch, the second one tells none and must not clear it.
  for (const branch of ['main', reply]) {
    const reading = stream.refreshBranch('/app');
    aside.at(-1)!.answer(branch);
    await reading;
  }
  expect(stream.fields.branch).toBe('main');
});

test('what the inbox answers to a read from before the line was down no longer counts', async () => {
  frame('resync', {}, '');
  // The first read comes from the start, the second from the resync. The early one answers last
  // and with the higher revision, 9 against 1, but it belongs to another epoch and must not win.
  const [early, late] = aside.filter(({ what }) => what === 'inbox');
  late!.answer({ epoch: 'after', rev: 1, items: [{ id: 'waits' }] });
  await wait(0);
  early!.answer({ epoch: 'before', rev: 9, items: [] });
  await wait(0);
  expect(stream.fields.inboxItems).toEqual([{ id: 'waits' }]);
});

test('todos that were told before the line was down give way to those of the transcript', () => {
  frame('todos', { active: [{ content: 'Count the rows', status: 'in_progress' }] });
  frame('resync', {}, '');
  expect(stream.fields.liveTodos).toBeNull();
  // A list that the box has put away doesn't come back by it.
  frame('todos', { active: [] });
  frame('resync', {}, '');
  expect(stream.fields.liveTodos).toEqual([]);
});

test('a panel that is hidden before a changed message is fetched asks nothing, and owes it', async () => {
  frame('messageChanged', { messageID: 'a1' });
  // Hidden within the delay in which changes are gathered, so the read hasn't gone out yet.
  transcript.setActive(false);
  await wait(1000);
  expect([asked, transcript.refetchOwedWhileInactive]).toEqual([[], true]);
});

test('what streams in behind a hidden panel is there when it is shown, though the engine stores none of it yet', async () => {
  transcript.setActive(false);
  flush('llo');
  flush('One ', 'a2.text');
  // Text for a hidden panel is held back and not merged into the transcript yet.
  expect(shown()).toBe('Hi|He');
  transcript.setActive(true);
  void transcript.catchUp();
  flush('two', 'a2.text');
  // The engine's texts are still empty, which must not erase "He" and "llo", nor the two pieces of
  // a2 that came before their part.
  await settle('list', [message('u1', 'Hi'), message('a1', ''), message('a2', '')]);
  expect(shown()).toBe('Hi|Hello|One two');
});

test('a compaction shows its text, then its first line for 3 seconds', async () => {
  // Without a start there is no compaction to add to, so this text is dropped.
  frame('compaction', { phase: 'delta', text: 'lost' });
  expect(stream.fields.compactionState).toBeNull();
  frame('compaction', { phase: 'started' });
  frame('compaction', { phase: 'delta', text: 'So far' });
  expect(stream.fields.compactionState).toMatchObject({
    reason: 'context',
    text: 'So far',
    phase: 'running',
  });
  frame('compaction', { phase: 'ended', firstLine: 'Guarded.' });
  // The finished state stays for 3000 milliseconds: still there at 2999, gone one later.
  await wait(2999);
  expect(stream.fields.compactionState).toMatchObject({ phase: 'done', firstLine: 'Guarded.' });
  await wait(1);
  expect(stream.fields.compactionState).toBeNull();
});

test('a subagent’s frames reach its open card and the files of both sessions', async () => {
  frame('childSession', { childSessionId: 'kid' });
  // The subagent's card is closed, so its text brings no read.
  flush('?', 'k1.text', 'kid');
  await wait(300);
  expect(asked).toEqual([]);

  transcript.toggleTaskExpand('kid');
  await settle('kid', [message('k1', 'Wait')]);
  transcript.setActive(false);
  // The card is open now but the panel is hidden. The read is put off until the panel is shown
  // again.
  flush('!', 'k1.text', 'kid');
  await wait(300);
  expect(asked).toEqual([]);
  transcript.setActive(true);
  await wait(300);
  await settle('kid', [message('k1', 'Wait!')]);
  expect(transcript.store.getState().childMessages.get('kid')).toEqual([message('k1', 'Wait!')]);

  const before = [getFileGeneration('kid'), getFileGeneration('s')];
  frame('toolBoundary', { tool: 'read' }, 'kid');
  frame('toolBoundary', { tool: 'bash' }, 'kid');
  // Two frames raise each count by one: `read` leaves files as they are, while `bash` may change
  // them. A subagent's change counts for its parent session too.
  expect([getFileGeneration('kid'), getFileGeneration('s')]).toEqual(before.map(count => count + 1));
});

/** A session that was hidden while the agent wrote, and is shown again. */
function showAgain(draft: string) {
  // The text has to arrive while the panel is hidden, for that is what makes the session owe a
  // read.
  transcript.setActive(false);
  flush('llo');
  transcript.setActive(true);
  expect(transcript.refetchOwedWhileInactive).toBe(true);
  const sent: unknown[][] = [];
  const catchUp = new CatchUp({
    transcript,
    stream,
    sendRef: { current: (...send) => sent.push(send) },
    hasDraftRef: { current: () => draft !== '' },
  });
  // Not awaited, because it waits for a list that the test has yet to answer.
  void catchUp.run();
  return { catchUp, sent };
}

test('a prompt that is sent while the session catches up goes out once, when it has', async () => {
  const { catchUp, sent } = showAgain('Go on');
  catchUp.submitAfterTurn();
  // One prompt is held already, so this one must not be sent as well. What goes out has the
  // arguments of the first, with "queue" as the third.
  catchUp.submit('again');
  await wait(250);
  expect(sent).toEqual([]);
  expect(catchUp.store.getState().isSlow).toBe(true);
  await settle('list', [message('u1', 'Hi'), message('a1', 'Hello')]);
  expect(shown()).toBe('Hi|Hello');
  expect(sent).toEqual([[undefined, undefined, 'queue']]);
  expect(catchUp.store.getState()).toEqual({ hold: null, isSlow: false });
});

test.each([
  ['the user cancels it', 'Go on', (catchUp: CatchUp) => catchUp.cancelHold()],
  ['the composer is empty by then', '', () => {}],
])('a held prompt is not sent when %s', async (_, draft, meanwhile) => {
  const { catchUp, sent } = showAgain(draft);
  catchUp.submit();
  // Runs while the list is still open. A cancelled prompt must stay unsent even though the
  // catch-up then succeeds.
  meanwhile(catchUp);
  await settle('list', HELLO);
  expect(sent).toEqual([]);
});

test('a failed catch-up says that the prompt was not sent, and lets the next one pass', async () => {
  const { catchUp, sent } = showAgain('Go on');
  catchUp.submit();
  await settle('list', 'fails');
  expect(sent).toEqual([]);
  expect(stream.fields.sendError).toBe(
    "Not sent: couldn't load the latest steps. Retry, or press Enter to send anyway.",
  );
  // After the failure nothing is held back any more, so this goes out at once, without another
  // read.
  catchUp.submit('anyway');
  expect(sent).toEqual([['anyway', undefined]]);
});

test('a session that is hidden again while it catches up still owes it', async () => {
  const { catchUp, sent } = showAgain('Go on');
  catchUp.submit();
  transcript.setActive(false);
  catchUp.reset();
  await wait(250);
  expect(catchUp.store.getState().isSlow).toBe(false);
  // Asked for before the panel was hidden again. The reply is ignored, so the text stays, the
  // prompt isn't sent and the read is still owed.
  await settle('list', [message('a1', 'late')]);
  expect(sent).toEqual([]);
  expect(shown()).toBe('Hi|Hello');
  expect(transcript.refetchOwedWhileInactive).toBe(true);
  expect(transcript.store.getState().catchUpStatus).toBe('idle');
});

test.each([
  ['stands in until the chat has read for itself', ['first', 'own'], ['Hi|Hel 1', 'Hi|Hello. 0']],
  ['never replaces what the chat has read', ['own', 'first'], ['Hi|Hello. 0', 'Hi|Hello. 0']],
] as const)('what the start has asked for %s', async (_, order, expected) => {
  stop();
  // Emptied so that places count from here: in both lists 0 is the read made at the start and 1 is
  // the chat's own.
  aside.length = 0;
  askFirstSight('s');
  transcript = new TranscriptState('s');
  stream = new SessionStream(transcript);
  // The stream of the setup was stopped above. This one goes into the shared variables, so that
  // the cleanup stops it.
  stop = stream.start(false);
  void stream.showFirstSight();
  void stream.refreshPermissions();
  const seen = [];
  for (const whose of order) {
    const isOwn = whose === 'own';
    asked[Number(isOwn)]!.answer([message('u1', 'Hi'), message('a1', isOwn ? 'Hello.' : 'Hel')]);
    // The early reply still has a permission that the chat's own read no longer finds. The number
    // after the texts shows which of the two counts.
    aside[Number(isOwn)]!.answer(isOwn ? [] : [{ id: 'answered meanwhile', sessionID: 's' }]);
    await wait(0);
    seen.push(`${shown()} ${stream.fields.permissions.length}`);
  }
  expect(seen).toEqual(expected);
});

test.each([
  ['before', { held: 'Hi|Hel', catchUpStatus: 'failed', transcriptLoadError: null }],
  ['after', { held: undefined, catchUpStatus: 'idle', transcriptLoadError: LOAD_FAILED }],
])(
  "what the start has asked for hides no failure of the chat's own load, landing %s it",
  async (when, expected) => {
    stop();
    aside.length = 0;
    askFirstSight('s');
    transcript = new TranscriptState('s');
    stream = new SessionStream(transcript);
    stop = stream.start(false);
    void stream.showFirstSight();
    const land = async () => {
      asked[0]!.answer([message('u1', 'Hi'), message('a1', 'Hel')]);
      for (const read of aside) read.answer([]);
      await wait(0);
    };
    if (when === 'before') await land();
    // Place 0 is the early read, 1 the chat's own load and 2 its second try, which goes out within
    // the 2000 milliseconds.
    for (const attempt of [1, 2]) {
      asked[attempt]!.fail();
      await wait(2000);
    }
    // With the early reply landed first there is a transcript, so the failure shows as a failed
    // catch-up. Landing after the failure, it is not taken, and the load error stays.
    if (when === 'after') await land();
    expect({ ...transcript.store.getState(), held: shown() }).toMatchObject(expected);
  },
);
