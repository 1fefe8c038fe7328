/** What the user sends, on a real line to a box that works, refuses, or is cut off in the middle. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deliver, tellAsks } from '../../../../test/box/agents/session.ts';
import type { TestBox } from '../../../../test/box/box.ts';
import { reply } from '../../../../test/box/line.ts';
import type { Step } from '../../../../test/box/script.ts';
import type { ChatSession, Prompt } from '../../../../test/box/state.ts';
import { startPairedPage } from '../../../../test/support/paired-page.ts';
import { closeEvents } from '../../box/events.ts';
import { httpApi } from '../../box/http-api.ts';
import { ComposerController } from '../../composer/controller.ts';
import { ModelChoice } from '../../composer/model-choice.ts';
import { writingAt } from '../../composer/writing.ts';
import { refreshBoxCapabilities } from '../../foundation/capabilities.ts';
import type { ComposerAttachment } from '../../foundation/store/state.ts';
import { useStore } from '../../foundation/store/store.ts';
import { isWindowHeld } from '../../foundation/unsent.ts';
import { SessionStream } from '../../stream/session-stream.ts';
import { TranscriptState } from '../../stream/transcript.ts';
import { buildHelpText } from '../help-notice.tsx';
import { pendingItems } from './pending.ts';
import { Sender } from './send.ts';
import { SentWriting } from './sent-writing.ts';

/**
 * Set anew by beforeEach, since a turn, a script or an intercepted call left over from one test
 * would change the next.
 */
let box: TestBox;
let session: ChatSession;
let transcript: TranscriptState;
let stream: SessionStream;
let composer: ComposerController;
let sender: Sender;
let stops: (() => void)[];

const PLACE = { project: 'infra', window: 0 };
/**
 * Without asPathRef it travels as media beside the text, so no "@/up/totals.png" shows up in what
 * is sent.
 */
const picture: ComposerAttachment = {
  id: 'a1',
  filename: 'totals.png',
  mime: 'image/png',
  status: 'ready',
  remotePath: '/up/totals.png',
};

beforeEach(async () => {
  vi.spyOn(Math, 'random').mockReturnValue(0.999);
  // Reads that the end of a test cuts off say so.
  vi.spyOn(console, 'warn').mockReturnValue();
  box = await startPairedPage();
  session = box.core.createSession('/home/dev/projects/infra');
  // The composer doesn't hold this list yet: its commands are null until a "/" is typed or a send
  // asks for them.
  box.state.commands = [{ name: 'review', description: 'Reviews the changes' }];

  transcript = new TranscriptState(session.id);
  transcript.setActive(true);
  stream = new SessionStream(transcript);
  composer = new ComposerController(
    {
      transcript,
      place: PLACE,
      cwd: session.directory,
      configDefaultModel: null,
    },
    new ModelChoice(session.id, { kind: 'server-default' }, null),
    writingAt(session.id),
  );
  sender = new Sender({ transcript, stream, composer });
  // Both starts return the function that ends them; afterEach calls these before the box goes
  // away.
  stops = [stream.start(), sender.start()];
  await refreshBoxCapabilities();
  // An empty list instead of null means that the first read is back, and one listener means that
  // the box can reach the page. A test that sent earlier could miss what the box tells.
  await vi.waitFor(() => expect(transcript.messages).toEqual([]));
  await vi.waitFor(() => expect(box.listeners).toBe(1));
});

// The page's side is stopped first, then the box. The spies go last, so warnings from reads that
// are cut off here stay silent.
afterEach(async () => {
  for (const stop of stops) stop();
  transcript.close();
  closeEvents();
  await box.stop();
  vi.restoreAllMocks();
});

/** Types and sends, as with Enter. */
function write(text: string): Promise<void> {
  // Called without arguments, submit takes text and files from the composer. The promise is often
  // left pending on purpose, to look at what shows before the box has answered.
  composer.setInput(text);
  return sender.submit();
}

/**
 * Counts optimistic rows as well, so it tells what the user sees and not what the box has. A
 * transcript that isn't loaded reads as no prompts.
 */
const asked = () =>
  (transcript.messages ?? [])
    .filter(({ info }) => info.role === 'user')
    .map(({ parts: [part] }) => (part?.type === 'text' ? part.text : ''));
/**
 * What the box holds in its inbox, merged with what the page is still sending or taking back.
 */
const waiting = () => pendingItems(stream.fields.inboxItems, sender.pending.store.getState());
const prompts = () => box.calls.filter(({ channel }) => channel === 'opencode:prompt').length;

/** The agent works until the test lets it go on. */
async function startTurn(...steps: Step[]) {
  // The hold keeps session.running true until box.release('on'). Tests that never release it stay
  // busy to their end, so whatever they write next goes the way for a working agent.
  box.script([{ say: 'On it.' }, { hold: 'on' }, ...steps]);
  await write('Begin');
  await vi.waitFor(() => expect(session.running).toBe(true));
}

test('a prompt shows before the box has answered, and the box keeps it under the same id', async () => {
  box.script([{ say: 'Rounding.' }]);
  // Holds the answer back, so that the expectations below see the page on its own.
  const call = box.hold('opencode:prompt');
  composer.setAttachments(() => [picture]);
  const sent = write('Why do the totals differ?');
  // Nothing is awaited between the send and this line: the row, the emptied composer and the
  // running mark must be there within the same call of submit.
  expect(asked()).toEqual(['Why do the totals differ?']);
  expect(composer.fields).toMatchObject({ input: '', attachments: [] });
  expect(stream.fields.running).toBe(true);
  const [row] = transcript.messages!;

  await call.arrived();
  call.end();
  await sent;
  await vi.waitFor(() => expect(session.running).toBe(false));
  // The optimistic mark is gone once the box's own message has replaced the row. The same id is
  // what makes it a replacement and not a second row.
  await vi.waitFor(() => expect(transcript.messages![0]!.info.optimistic).toBeUndefined());
  expect(transcript.messages![0]!.info.id).toBe(row!.info.id);
  expect(asked()).toHaveLength(1);
  expect(session.messages[0]!.parts[1]).toMatchObject({ filename: 'totals.png' });
});

// One case is a refusal in the box's words, the other a connection that breaks before the prompt
// is taken in. To the user both end alike: text and picture are back, and the optimistic row is
// gone.
test.each(['Your plan is used up.', 'network'])(
  'what could not be sent (%s) is in the composer again',
  async failure => {
    box.fail('opencode:prompt', failure, 1);
    composer.setAttachments(() => [picture]);
    await write('Why do the totals differ?');
    await vi.waitFor(() => expect(composer.fields.input).not.toBe(''));
    expect(asked()).toEqual([]);
    expect(composer.fields).toMatchObject({ input: 'Why do the totals differ?', attachments: [picture] });
    expect(stream.fields.running).toBe(false);
    expect(stream.fields.sendError).toMatch(/^Couldn't send the message: ./);
    // Once the connection has failed, the page may ask what became of the prompt, but it doesn't
    // send it a second time by itself.
    expect(prompts()).toBe(1);
  },
);

// A prompt can be found again by its id, a command only by its words, and an idle and a busy agent
// are served by different code. Hence the four combinations.
test.each([
  ['Then add the endpoint', 'an idle', 'opencode:prompt'],
  ['Then add the endpoint', 'a busy', 'opencode:prompt'],
  ['/review the tests', 'an idle', 'opencode:run-command'],
  ['/review the tests', 'a busy', 'opencode:run-command'],
])(
  '"%s" to %s agent got through before the line broke, and is never offered again',
  async (text, agent, channel) => {
    // Typing "/" loads the commands. With the list at hand, "/review the tests" is known as a
    // command from the start.
    composer.setInput('/');
    await vi.waitFor(() => expect(composer.fields.commands).not.toBeNull());
    if (agent === 'a busy') await startTurn();
    else box.script([{ say: 'Done.' }]);
    // Nothing but asking the box can tell.
    box.silenceSockets();
    // The box takes the message in first and goes offline after that; null stands for the lost
    // answer. So the text has arrived, though the page can't know it yet.
    box.intercept(channel, async (_, answer) => {
      await answer();
      await box.goOffline();
      return null;
    });
    await write(text);
    // As long as the box can't be asked, the error only says that it may have arrived, and the
    // field stays empty. Giving the text back now would invite sending it twice.
    expect(stream.fields.sendError).toMatch(/may have arrived/);
    expect(composer.fields.input).toBe('');
    transcript.setActive(false);
    await box.comeBack();
    // Tries the connection at once instead of waiting for the next attempt.
    httpApi.connectionRetryNow();
    await vi.waitFor(() => expect(stream.fields.sendError).toBeNull());
    // Checked again after the error has gone: the page has found the message by now, and must not
    // have put its text back on the way.
    expect(composer.fields.input).toBe('');
  },
);

// The first /review has the same words as the second, which never gets in. Its row was there
// before the second send, so the trace looks past it, finds no match and the text comes back.
// Words are weaker proof than an id, so the error says that it can't tell.
test('a command that is not found comes back, though the same has run before, and may have arrived in other words', async () => {
  composer.setInput('/');
  await vi.waitFor(() => expect(composer.fields.commands).not.toBeNull());
  box.script([{ say: 'Done.' }]);
  await write('/review');
  await vi.waitFor(() => expect(transcript.messages).toHaveLength(2));
  // Fails one call, so the /review above has run and this one alone is lost.
  box.fail('opencode:run-command', 'network', 1);
  await write('/review');
  await vi.waitFor(() => expect(composer.fields.input).toBe('/review'));
  expect(stream.fields.sendError).toMatch(/can't tell whether/);
});

// The page gives the text back too early here, since the box takes the prompt in later. What came
// back has to leave the field again, or the user would send it twice.
test.each([
  ['a lost answer', null, null],
  [
    'a refusal',
    reply(500, { error: 'The engine is away: fetch failed' }),
    "Couldn't send the message: The engine is away: fetch failed",
  ],
])(
  'a prompt that the box takes in after %s has given it back leaves the field again',
  async (_, answer, told) => {
    box.script([{ say: 'Done.' }]);
    let takeIn = async (): Promise<unknown> => null;
    // Keeps the function that takes the prompt in without calling it, so the test decides when the
    // box gets it.
    box.intercept('opencode:prompt', async (_, take) => {
      takeIn = take;
      return answer;
    });
    const sent = write('One');
    // Typed while the prompt is under way. The returned text goes above it with a blank line
    // between, "One\n\nMore", and later only the upper part is removed.
    composer.setInput('More');
    await sent;
    await vi.waitFor(() => expect(composer.fields.input).toBe('One\n\nMore'));
    await takeIn();
    await vi.waitFor(() => expect(composer.fields.input).toBe('More'));
    // The word about a lost answer is settled once the prompt turns up. A refusal was really told
    // by the box, so that one stays.
    expect(stream.fields.sendError).toBe(told);
  },
);

// The box has stored the prompt and refuses the turn after that. The text must not return, as the
// conversation already holds it, but without the error nobody would learn why no answer follows.
test('a refusal is told, though the conversation shows the prompt by then', async () => {
  box.intercept('opencode:prompt', async ({ args: [prompt] }) => {
    deliver(box.core, session, prompt as Prompt);
    // The refusal is sent only when the page shows the box's copy, which fixes the order that this
    // test is about.
    await vi.waitFor(() => expect(transcript.messages![0]!.info.optimistic).toBeUndefined());
    return reply(500, { error: 'Your credit balance is too low' });
  });
  await write('One');
  expect(composer.fields.input).toBe('');
  expect(stream.fields).toMatchObject({
    running: false,
    sendError: "Couldn't send the message: Your credit balance is too low",
  });
});

// Here the prompt sits in the inbox when the 500 comes. It will still be read by the working
// agent, so neither an error nor the text in the field would be true.
test('no refusal is told of a prompt that waits for a working agent', async () => {
  await startTurn();
  box.intercept('opencode:prompt', async (_, take) => {
    await take();
    await vi.waitFor(() => expect(stream.fields.inboxItems).toHaveLength(1));
    return reply(500, { error: 'The engine has not answered in time' });
  });
  await write('One');
  expect([composer.fields.input, stream.fields.sendError]).toEqual(['', null]);
});

// The refused send leaves the text where it is. Once no file is uploading the complaint goes by
// itself, but the prompt isn't sent: that takes another Enter.
test('a prompt waits for its files, and the word of it goes when they are there', async () => {
  composer.setAttachments(() => [{ ...picture, status: 'uploading' }]);
  await write('Look');
  expect([prompts(), stream.fields.sendError]).toEqual([0, 'Wait for attachments to finish uploading.']);
  composer.setAttachments(() => [picture]);
  expect([composer.fields.input, stream.fields.sendError]).toEqual(['Look', null]);
});

// Without a count the box fails both calls. Each text is put back at its place by the order of
// sending, so "Two" lands below "One" and above the words typed since.
test('failed sends come back in their order, above what was typed meanwhile', async () => {
  await startTurn();
  box.fail('opencode:prompt', 'Too long.');
  const sends = [write('One'), write('Two')];
  composer.setInput('And th');
  await Promise.all(sends);
  expect(composer.fields.input).toBe('One\n\nTwo\n\nAnd th');
});

test('a send that fails while earlier prompts are looked through keeps what was being written', async () => {
  await startTurn();
  box.fail('opencode:prompt', 'Too long.');
  const send = write('One');
  composer.setInput('And th');
  // Puts an earlier prompt into the field while "And th" is kept aside as the draft. The returned
  // text has to join that draft, not the old prompt on display.
  composer.navigateHistory(-1);
  await send;
  expect(composer.fields.input).toBe('One\n\nAnd th');
});

test('prompts to a busy agent reach it in their order, and one that fails holds up none', async () => {
  await startTurn();
  // The count of 1 makes "One" fail and lets "Two" through.
  box.fail('opencode:prompt', 'Too long.', 1);
  const first = write('One');
  const second = write('Two');
  // Read before anything is awaited: both show as being sent at once, though "Two" has yet to wait
  // for its turn.
  expect(waiting().map(({ text, sending }) => [text, sending])).toEqual([
    ['One', true],
    ['Two', true],
  ]);
  await Promise.all([first, second]);
  await vi.waitFor(() => expect(waiting().map(({ text }) => text)).toEqual(['Two']));
  expect(composer.fields.input).toBe('One');
  expect(stream.fields.sendError).toBe("Couldn't send the message: Too long.");
});

// Sends to a busy agent go one after another, so a call without an answer would block those behind
// it for good. After a while the next one goes, and the first is neither repeated nor given back.
test('a prompt whose answer never comes holds up the next for a while only, and is sent once', async () => {
  await startTurn();
  // Only these two timers are faked, and they go on with real time, so that waitFor and the line
  // to the box still work while the test can jump ahead.
  vi.useFakeTimers({ toFake: ['setInterval', 'setTimeout'], shouldAdvanceTime: true });
  const stop = box.intercept('opencode:prompt', async (_, answer) => {
    // Ends the interception at the first call, so "Second" gets its normal answer.
    stop();
    await answer();
    return new Promise(() => {});
  });
  // Not awaited, as the answer to "First" never comes.
  void write('First');
  void write('Second');
  await vi.waitFor(() => expect(session.inbox.waiting).toHaveLength(1));
  vi.advanceTimersByTime(10_000);
  await vi.waitFor(() => expect(session.inbox.waiting.map(({ text }) => text)).toEqual(['First', 'Second']));
  expect(composer.fields.input).toBe('');
  vi.useRealTimers();
});

// Two things end at different times. The send gives up its place in the row after a while, but the
// window stays held until the box has answered, or closing it could lose the message.
test('the window is held until the box has a message, though later ones no longer wait for it', async () => {
  await startTurn();
  vi.useFakeTimers({ toFake: ['setInterval', 'setTimeout'], shouldAdvanceTime: true });
  const slow = box.hold('opencode:prompt');
  const sending = write('First');
  await slow.arrived();
  vi.advanceTimersByTime(15_000);
  // Resolves though the box still holds the call.
  await sending;
  expect(isWindowHeld()).toBe(true);
  slow.end();
  await vi.waitFor(() => expect(isWindowHeld()).toBe(false));
  vi.useRealTimers();
});

// A prompt to a working agent dismisses the questions that are open. Which ones is settled when
// the user writes it: "Two" leaves only after "after" was asked, but the user hadn't seen that
// question when writing.
test('a message that waits behind a slow one dismisses only what was asked before it', async () => {
  await startTurn();
  const ask = (id: string) => {
    const request = { id, requestId: id, sessionID: session.id, questions: [] };
    session.questions.push({
      request,
      // Takes the question off the box's list when it is answered or dismissed; the last line of
      // the test reads what is left.
      answer: () => {
        session.questions = session.questions.filter(each => each.request !== request);
      },
    });
    tellAsks(box.core, session);
    // Waits until the page shows the question, so that the next write does or doesn't know of it
    // for certain.
    return vi.waitFor(() => expect(stream.fields.questions.map(question => question.id)).toContain(id));
  };
  const slow = box.hold('opencode:prompt');
  const first = write('One');
  await slow.arrived();
  await ask('before');
  const second = write('Two');
  await ask('after');
  slow.end();
  await Promise.all([first, second]);
  expect(session.questions.map(({ request }) => request.id)).toEqual(['after']);
});

test('the newest waiting message comes back to be edited, also when the answer to that is lost', async () => {
  await startTurn();
  await write('Use the ledger');
  await vi.waitFor(() => expect(stream.fields.inboxItems).toHaveLength(1));
  // Whoever is quick presses again while it is on its way.
  expect([sender.pending.editLast(), sender.pending.editLast()]).toEqual([true, true]);
  await vi.waitFor(() => expect(composer.fields.input).toBe('Use the ledger'));

  await sender.submit();
  await vi.waitFor(() => expect(stream.fields.inboxItems).toHaveLength(1));
  // The box does cancel the message, but the answer is lost. The page must find out that it has
  // left the inbox and still bring its text back, above what was typed meanwhile.
  box.intercept('opencode:inbox-cancel', async (_, answer) => {
    await answer();
    return null;
  });
  sender.pending.editLast();
  composer.setInput('And');
  await vi.waitFor(() => expect(waiting()).toEqual([]));
  await vi.waitFor(() => expect(composer.fields.input).toBe('Use the ledger\n\nAnd'));
});

// The texts are put together one by one from the newest, and still have to read in the order of
// sending. Of "/review " the trimmed words return without the "@/up/totals.png" that was sent
// along, since that file comes back as an attachment.
test('waiting messages that are taken back stand in the order in which they were sent, with their files', async () => {
  await startTurn();
  const report = { ...picture, id: 'a2', filename: 'report.png' };
  const list = { ...picture, id: 'a3', filename: 'list.csv', asPathRef: true };
  composer.setAttachments(() => [picture]);
  await write('One');
  composer.setAttachments(() => [report, list]);
  // Chosen from the list, a command ends in a blank.
  await write('/review ');
  const otherChat = { stream, composer, transcript: new TranscriptState('other') };
  // Another chat has sent the same words with other files. If what was written were looked up by
  // words alone, the picture could come back with this chat's /review.
  new SentWriting(otherChat).take('/review ', [picture, list], 'sent there');
  await vi.waitFor(() => expect(waiting()).toHaveLength(2), { timeout: 500 });
  await write('Three');
  await vi.waitFor(() => expect(stream.fields.inboxItems).toHaveLength(3));
  for (const text of ['Three', '/review\n\nThree', 'One\n\n/review\n\nThree']) {
    sender.pending.editLast();
    await vi.waitFor(() => expect(composer.fields.input).toBe(text));
    // Presses again only when the last one is done, so each step takes back exactly one message.
    await vi.waitFor(() => expect(sender.pending.store.getState().busyIds.size).toBe(0));
  }
  expect(composer.fields.attachments).toEqual([picture, report, list]);
});

// Two ways lead to the text's return: the user takes the message back, and the broken first call
// looks for a message that is no longer there. Only one of them may put it into the field.
test('a waiting message comes back once, though the first try for it and its own call break', async () => {
  await startTurn();
  let breakOff = () => {};
  const stop = box.intercept('opencode:prompt', async (_, answer) => {
    await answer();
    return new Promise(resolve => {
      breakOff = () => resolve(null);
    });
  });
  const sending = write('Use the ledger');
  await vi.waitFor(() => expect(stream.fields.inboxItems).toHaveLength(1));
  // Leaves the first call hanging, and lets later prompts through.
  stop();
  box.fail('opencode:inbox-cancel', 'network', 1);
  sender.pending.editLast();
  // The first attempt to take it back fails and says so; the message is still waiting, so a second
  // press can work.
  await vi.waitFor(() => expect(stream.fields.sendError).not.toBeNull());
  sender.pending.editLast();
  await vi.waitFor(() => expect(composer.fields.input).toBe('Use the ledger'));
  // Only now does the first call end without an answer, after its message has left the inbox.
  breakOff();
  await sending;
  // As long as the box is asked what has become of them.
  await new Promise(resolve => setTimeout(resolve, 1500));
  expect(composer.fields.input).toBe('Use the ledger');
});

test('a waiting message that comes back takes nothing from what the user is writing', async () => {
  await startTurn();
  await write('Use the ledger');
  await vi.waitFor(() => expect(stream.fields.inboxItems).toHaveLength(1));
  composer.setInput('And the tests');
  sender.pending.editLast();
  await vi.waitFor(() => expect(composer.fields.input).toBe('Use the ledger\n\nAnd the tests'));
});

// The box stops the turn, but the call looks failed. The complaint that the agent couldn't be
// stopped holds while the stream is running, so it goes with the end of the turn and "Aborted" is
// left.
test('an agent that has stopped is not said to go on, though the answer to that was lost', async () => {
  await startTurn();
  box.intercept('opencode:abort', async (_, answer) => {
    await answer();
    return null;
  });
  await sender.abort();
  await vi.waitFor(() => expect(stream.fields.running).toBe(false));
  expect(stream.fields.sendError).toBe('Aborted');
});

// The page can't tell a command from a prompt before it has the box's list, so it has to ask
// first. "/review" then goes out as a command with its arguments, while "/nothing", which the box
// doesn't know, goes as plain text.
test.each([
  ['/review focus on tests', 'an idle', { command: 'review', arguments: 'focus on tests' }],
  ['/review focus on tests', 'a busy', { command: 'review', arguments: 'focus on tests' }],
  ['/nothing here', 'an idle', null],
])(
  '%s to %s agent goes where it belongs, though the box has yet to tell its commands',
  async (text, agent, command) => {
    if (agent === 'a busy') await startTurn();
    else box.script([{ say: 'Done.' }]);
    await write(text);
    const call = await box.waitForCall(command ? 'opencode:run-command' : 'opencode:prompt');
    expect(call.args[0]).toMatchObject(command ?? { text });
    box.release('on');
    await vi.waitFor(() => expect(session.running).toBe(false));
    // Shows the text as typed, also for a command, which is sent as a name and arguments.
    await vi.waitFor(() => expect(asked().at(-1)).toBe(text));
  },
);

// /help leaves no row, since it never becomes a prompt. /compact would change the conversation
// under a running turn, so it is refused and put back; after the turn the same words run.
test('the page answers /help itself, and refuses its own commands while the agent works', async () => {
  await write('/help');
  expect(useStore.getState().systemNotice).not.toBeNull();
  expect(buildHelpText()).toContain('\n  /clear    — Start a fresh chat in this window\n');
  expect(asked()).toEqual([]);
  await startTurn();
  await write('/compact');
  expect(stream.fields.sendError).toBe('Stop the agent or wait for it to finish before /compact');
  expect(composer.fields.input).toBe('/compact');
  box.release('on');
  await vi.waitFor(() => expect(stream.fields.running).toBe(false));
  await write('/compact');
  expect(stream.fields.sendError).toBeNull();
});

// "One" marks the stream as running before its model is known, so "Two" takes the way for a busy
// agent. That way has to wait for the routing, or "Two" would arrive first.
test('on Auto, nothing overtakes a prompt whose model is still being picked', async () => {
  composer.model.store.setState({ choice: { kind: 'auto' } });
  const routing = box.hold('routing:choose');
  const first = write('One');
  const second = write('Two');
  await routing.arrived();
  routing.end();
  await Promise.all([first, second]);
  const texts = box.calls.flatMap(({ channel, args }) =>
    channel === 'opencode:prompt' ? (args[0] as { text: string }).text : [],
  );
  expect(texts).toEqual(['One', 'Two']);
});

// Nothing has reached the box yet, so stopping must keep the prompt from leaving at all. The
// router's answer comes after the stop and must change nothing.
test('on Auto, Stop keeps back a prompt whose model is still being picked', async () => {
  composer.model.store.setState({ choice: { kind: 'auto' } });
  const routing = box.hold('routing:choose');
  const sending = write('Drop the table');
  await routing.arrived();
  expect(isWindowHeld()).toBe(true);
  await sender.abort();
  routing.end();
  await sending;
  expect([prompts(), composer.fields.input, stream.fields.running]).toEqual([0, 'Drop the table', false]);
});

// Picking a model by hand in between replaces the routed one. When the router then names the same
// model as before, it still has to be set again, or the prompt would go to the model picked by
// hand.
test('back on Auto, the model that the router keeps is the one that answers', async () => {
  const { model } = composer;
  const routed = { providerID: 'anthropic', modelID: 'opus' };
  model.selectAuto();
  model.applyRouted(routed, 'strong at code');
  model.selectModel({ providerID: 'openai', modelID: 'gpt' });
  model.selectAuto();
  box.answer('routing:choose', () => ({ kind: 'routed', model: routed, alternatives: [] }));
  await write('One');
  const { args } = await box.waitForCall('opencode:prompt');
  expect(args[0]).toMatchObject({ model: routed });
  expect(model.fields.modelOverride).toEqual(routed);
});

test('a compaction is a reason to route for one turn, however soon that follows', async () => {
  const routed = { providerID: 'anthropic', modelID: 'opus' };
  composer.model.selectAuto();
  const choose = vi.fn(() => ({ kind: 'routed', model: routed, alternatives: [] }));
  box.answer('routing:choose', choose);
  // Sets a finished compaction directly. It stays in the store over both turns, so the router must
  // remember that it has already acted on it.
  stream.store.setState({ compactionState: { reason: 'manual', text: '', firstLine: null, phase: 'done' } });
  for (const text of ['One', 'Two']) {
    box.script([{ say: 'Done.' }]);
    await write(text);
    // "Two" has to start from an idle agent; sent earlier it would go the other way and prove
    // nothing about routing.
    await vi.waitFor(() => expect(stream.fields.running).toBe(false));
  }
  expect(choose).toHaveBeenCalledOnce();
});

// Both excluded models belong to one provider, so 'anthropic' is offered for a reset once. The
// prompt is back in the field, ready to be sent again after it.
test('where Auto finds no healthy model, the prompt stays and the health can be reset', async () => {
  composer.model.store.setState({ choice: { kind: 'auto' } });
  box.answer('routing:choose', () => ({
    kind: 'no-healthy-endpoint',
    model: null,
    excluded: ['anthropic/a', 'anthropic/b'],
  }));
  await write('One');
  expect(prompts()).toBe(0);
  expect(composer.fields.input).toBe('One');
  expect(sender.store.getState().healthReset?.providerIDs).toEqual(['anthropic']);
  await sender.resetHealth();
  expect(stream.fields.sendError).toMatch(/^Health reset — anthropic: /);
});
