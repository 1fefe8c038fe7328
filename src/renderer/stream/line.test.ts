/** A session on a real line: the box client, a socket that drops, and an agent that goes on writing. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TestBox } from '../../../test/box/box.ts';
import { bash, type Step } from '../../../test/box/script.ts';
import type { ChatSession } from '../../../test/box/state.ts';
import { startPairedPage } from '../../../test/support/paired-page.ts';
import type { Message } from '../../shared/transcript.ts';
import { closeEvents } from '../box/events.ts';
import { httpApi } from '../box/http-api.ts';
import { getRunMap } from '../foundation/run-map.ts';
import { useStore } from '../foundation/store/store.ts';
import { SessionStream } from './session-stream.ts';
import { TranscriptState } from './transcript.ts';

let box: TestBox;
let session: ChatSession;
let transcript: TranscriptState;
let stream: SessionStream;
let stop: () => void;

/**
 * Joins the text parts with line breaks, so two parts of a turn can be told from one.
 */
const written = (messages: Message[] | null): string =>
  (messages ?? [])
    .filter(({ info }) => info.role === 'assistant')
    .flatMap(({ parts }) => parts.flatMap(part => (part.type === 'text' ? [part.text] : [])))
    .join('\n');

beforeEach(async () => {
  // A dropped line comes back when the test says so, not a random while later.
  vi.spyOn(Math, 'random').mockReturnValue(0.999);
  box = await startPairedPage({ pace: 1 });
  session = box.core.createSession('/home/dev/projects/infra');
  transcript = new TranscriptState(session.id);
  transcript.setActive(true);
  stream = new SessionStream(transcript);
  stop = stream.start();
  // The messages are null until the first read has landed; an empty list means that it has.
  await vi.waitFor(() => expect(transcript.messages).toEqual([]));
  // A turn begun before the box has a listener could send its first frames to nobody.
  await vi.waitFor(() => expect(box.listeners).toBe(1));
});

afterEach(async () => {
  stop();
  transcript.close();
  closeEvents();
  await box.stop();
  vi.restoreAllMocks();
});

async function send(steps: Step[]) {
  // The script has to be in place before the prompt goes out, since the prompt sets the agent to
  // work.
  box.script(steps);
  const sent = stream.beginSend();
  await httpApi.opencodePrompt(session.id, 'Go on');
  sent(true);
}

/** Words of nine letters and a blank, in pieces of six: most pieces end inside a word. */
const prose = (words: number) =>
  Array.from({ length: words }, (_, i) => `word${String(i).padStart(5, '0')} `).join('');

/**
 * Asks the box directly, past the transcript, to have something to measure the transcript against.
 */
const boxList = () => httpApi.opencodeMessages(session.id, { limit: 100, view: true });

const reconnect = async () => {
  // Waits until the client has noticed the drop, so that the retry falls on a line it knows to be
  // down.
  await vi.waitFor(() => expect(useStore.getState().connectionState.state).not.toBe('connected'));
  httpApi.connectionRetryNow();
};

/** The turn's last fetch has landed. */
const settlesAsTheBoxSays = async () => {
  // Asks the box anew at each try, as the list may still be changing while the transcript catches
  // up.
  await vi.waitFor(async () => expect(transcript.messages).toEqual(await boxList()));
  expect(stream.fields.running).toBe(session.running);
};

test('200 pieces a second survive a line that drops in the middle of a word', async () => {
  // The box reads at once and answers late, so that eight pieces overtake each reply.
  for (const channel of ['opencode:messages', 'opencode:message'] as const) box.delay(channel, 40);
  // At ten characters a word this makes 1800 characters, or 300 pieces: about a second and a half
  // of writing.
  const text = prose(180);
  let hasDropped = false;
  /** What has been read must stay. What the drop took comes only with the text's end. */
  let read = '';
  // Gathered here and checked at the end, so that a fault that shows for a moment only still fails
  // the test.
  const faults: string[] = [];
  transcript.store.subscribe(({ messages }) => {
    const ids = (messages ?? []).map(({ info }) => info.id);
    if (new Set(ids).size < ids.length) faults.push(`doubled: ${ids}`);
    const held = written(messages);
    // Until the drop, what is held must extend what was read and be a head of the whole text.
    // Afterwards a gap may follow, so only the part read before the drop is still required.
    const isWhole = held.startsWith(read) && (hasDropped || text.startsWith(held));
    if (!hasDropped) read = held;
    if (!isWhole) faults.push(`…${held.slice(-60)}`);
  });
  await send([{ say: text, perSecond: 200 }]);

  // A piece comes about every 5 milliseconds, so looking once a millisecond can catch the text
  // inside a word. At 402 characters it ends in "wo", which doesn't match; at 408 it ends in
  // "word0004", which does.
  await vi.waitFor(
    () => {
      expect(written(transcript.messages).length).toBeGreaterThan(400);
      expect(written(transcript.messages)).toMatch(/word\d{0,4}$/);
    },
    { timeout: 15_000, interval: 1 },
  );
  // Set before the sockets go, so that the first change after the drop is already judged by the
  // looser rule.
  hasDropped = true;
  box.dropSockets();
  // Some 40 pieces are written in this time with nobody listening.
  await new Promise(resolve => setTimeout(resolve, 200));
  await reconnect();

  await vi.waitFor(() => expect(session.running).toBe(false));
  await settlesAsTheBoxSays();
  expect(written(transcript.messages)).toBe(text);
  expect(faults).toEqual([]);
});

test('a turn that ends while the line is down shows as ended, with all of its text', async () => {
  await send([{ say: 'Almost', perSecond: 200 }, { hold: 'line' }, { say: ' there.', perSecond: 200 }]);
  await vi.waitFor(() => expect(written(transcript.messages)).toBe('Almost'));
  await box.goOffline();
  box.release('line');
  await vi.waitFor(() => expect(session.running).toBe(false));
  // The box is done, but no frame could say so, and the page still takes the turn to be running.
  expect(stream.fields.running).toBe(true);
  await box.comeBack();
  await reconnect();
  await settlesAsTheBoxSays();
  // The two pieces of speech are separate text parts; the line break comes from joining them.
  expect(written(transcript.messages)).toBe('Almost\n there.');
});

test('a box that starts anew in mid-turn keeps the run of tool calls in one piece', async () => {
  const call = (command: string) => bash(command, 'ok', { takes: 20 });
  await send([
    call('one'),
    call('two'),
    { hold: 'restart' },
    call('three'),
    { say: 'Done.', perSecond: 200 },
  ]);
  const runs = () => [...getRunMap(session.id).runs.values()];
  // Both calls must be in the run map first, so that the restart falls between the second and the
  // third.
  await vi.waitFor(() => expect(runs().map(({ label }) => label)).toEqual(['Ran 2 commands']));
  const before = getRunMap(session.id).epoch;
  box.restart();
  await reconnect();
  // The new epoch in the run map shows that the page has read the runs of the restarted box,
  // before the third call may go on.
  await vi.waitFor(() => expect(getRunMap(session.id).epoch).toBe(box.core.epoch));
  expect(getRunMap(session.id).epoch).not.toBe(before);
  box.release('restart');
  await vi.waitFor(() => expect(session.running).toBe(false));
  await settlesAsTheBoxSays();
  // One entry with three commands means that the third call joined the old run and didn't open a
  // second one.
  expect(runs().map(({ label, rev }) => [label, rev.epoch])).toEqual([['Ran 3 commands', box.core.epoch]]);
});
