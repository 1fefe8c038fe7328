/** Speaking, with the browser's own fake microphone: notes, dictation, and a call in a build with the voice switch. */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import type { WindowApi } from '../../src/shared/api.ts';
import { rebindCto } from '../box/answers/cto-conversation.ts';
import { REFUSED_KEY, TRANSCRIPT } from '../box/answers/voice.ts';
import type { Fixture } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { expectAccessible } from '../support/axe.ts';
import { dist } from '../support/desktop.ts';
import { promptField, startPaired } from '../support/paired.ts';
import { tapToTalk } from '../support/tap-to-talk.ts';

declare const api: WindowApi;

/**
 * Puts a key on top of the workday fixture. The first test swaps it for `REFUSED_KEY` and back to
 * make one transcription fail.
 */
const withKey: Fixture = agents => {
  workday(agents);
  agents.core.state.config.groqApiKey = 'key';
};

/**
 * Starts a client with a microphone, opens one chat and returns helpers bound to its page.
 * `program` lets the call test start another build. The stop is registered here, so the tests need
 * no `finally`.
 */
async function startSpeaking(program?: string) {
  const flags = '--use-fake-device-for-media-stream --mute-audio';
  const paired = await startPaired(withKey, 0, { flags, program });
  onTestFinished(paired.stop);
  const { page } = paired;
  await page.getByRole('treeitem', { name: 'Investigate 500s' }).first().click();
  // Until then the keys may still go to the chat that was open at the start.
  await page.getByText('Each request takes').first().waitFor();
  // Chats that are swapped out can stay in the page with buttons of the same names, so hidden ones
  // are left out.
  const button = (name: string | RegExp) => page.getByRole('button', { name }).filter({ visible: true });
  await button('hold to talk').waitFor();
  /** A click only swaps the chats. They hear of it, and take the keys, once the page has time. */
  const switched = () => page.evaluate(() => new Promise<void>(done => requestIdleCallback(() => done())));
  const speak = async () => {
    await switched();
    await tapToTalk(page);
    // The pattern takes 0:02 to 0:59 and not 0:00 or 0:01, so a take has some sound in it before
    // anything ends it. `speak` leaves it running: the caller sends, pauses or discards it.
    await page.locator('[data-take]', { hasText: /0:(0[2-9]|[1-5]\d)/ }).waitFor();
  };
  return { ...paired, button, speak, switched };
}

test('a note goes as words and is played; one that the box could not transcribe is sent again', async () => {
  const { box, page, button, speak } = await startSpeaking();
  const spoken = page.locator('[data-role=user]', { hasText: TRANSCRIPT });

  // One scripted turn for each of the two notes that reach the agent. The discarded take and the
  // dictation start no turn.
  for (const say of ['They add up.', 'They still do.']) box.script([{ say }]);

  await speak();
  await page.keyboard.press('Space');
  await page.getByText('paused · space resume').waitFor();
  await expectAccessible(page);
  await page.keyboard.press('Enter');
  await button('Play voice note').click();
  await button('Pause voice note').waitFor();
  // The name goes from Play to Pause and back to Play with a single click, so the note was played
  // and came to its end by itself.
  await button('Play voice note').waitFor();

  box.state.config.groqApiKey = REFUSED_KEY;
  await speak();
  await button('recording — tap to send').click();
  await page.getByText('transcription failed').waitFor();
  await expectAccessible(page);
  box.state.config.groqApiKey = 'key';
  // Playwright matches a plain string anywhere in a name. The anchors keep out longer ones such as
  // "Retry dictation".
  await button(/^Retry$/).click();
  await expect.poll(() => spoken.getByRole('button', { name: 'Play voice note' }).count()).toBe(2);
  // The first note, the refused one and its Retry make three. The takes below have not been spoken
  // yet.
  expect(box.requests.filter(({ name }) => name.startsWith('POST /api/voice'))).toHaveLength(3);

  // Escape discards a take; the shortcut only puts its words at the caret.
  await promptField(page).fill('Before after');
  // Five presses, one for each letter, put the caret between "Before " and "after".
  for (const _ of 'after') await page.keyboard.press('ArrowLeft');
  await speak();
  await page.keyboard.press('Escape');
  await speak();
  await page.keyboard.press('Control+Shift+M');
  await expect.poll(() => promptField(page).inputValue()).toBe(`Before ${TRANSCRIPT} after`);
  // The exclamation mark shows where the caret stands after the insertion: right behind the words,
  // before the space that was added.
  await page.keyboard.type('!');
  expect(await promptField(page).inputValue()).toBe(`Before ${TRANSCRIPT}! after`);

  await page.reload();
  // The second button, counted from zero: both notes can still be played after a reload, the
  // retried one too.
  await spoken.getByRole('button', { name: 'Play voice note' }).nth(1).waitFor();
});

test('a recording that the box did not take waits for Retry, also behind a later note', async () => {
  const { box, page, button, speak, switched } = await startSpeaking();
  // Calls that were made to fail count as well. The lost note and the later one make 2, and the
  // Retry makes 3.
  const uploads = () => box.calls.filter(({ channel }) => channel === 'POST /api/voice').length;
  for (const say of ['They add up.', 'They still do.']) box.script([{ say }]);
  // The failure is kept until the page has reported it, and `mend` ends it before the later note
  // is spoken.
  const mend = box.fail('POST /api/voice', 'network');
  // A chat without a message has no tail for it to stand in.
  const row = (name: string | RegExp) => page.getByRole('treeitem', { name }).first();
  await row(/^new session/).click();
  await page.getByText('Welcome. Type a message').filter({ visible: true }).waitFor();
  await speak();
  await page.keyboard.press('Enter');
  await page.getByText('upload failed').waitFor();
  mend();

  // A take goes on behind the settings, and neither their Escape nor a menu's discards it. Leaving the chat pauses it.
  await speak();
  await button('Session actions').click();
  await page.keyboard.press('Escape');
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await page.keyboard.press('Control+,');
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.locator('[data-take=recording]').waitFor();
  // To the other chat and back again. The take belongs to the new session, so that is where it is
  // found paused.
  for (const name of ['Investigate 500s', /^new session/]) await row(name).click();
  await page.locator('[data-take=paused]').waitFor();
  await switched();
  // Enter sends the paused take without a resume. The earlier note still waits behind it.
  await page.keyboard.press('Enter');
  await page.getByText('They add up.').first().waitFor();
  expect(uploads()).toBe(2);

  // Two quick clicks must send the recording once: the count goes from 2 to 3, not to 4.
  await button(/^Retry$/).dblclick();
  await page.getByText('They still do.').first().waitFor();
  expect(uploads()).toBe(3);
  expect(await page.getByText('upload failed').count()).toBe(0);
});

test('a recording for the CTO that the box did not take waits for Retry, and neither the dashboard nor a rebind loses one', async () => {
  const { box, page, button, speak } = await startSpeaking();
  await button('Open the CTO overview').click();
  await page.getByLabel('Message the CTO').waitFor();
  box.fail('POST /api/voice', 'network', 1);
  await speak();
  await page.keyboard.press('Enter');
  await page.getByText('upload failed').waitFor();
  // The dashboard takes the place of the conversation for a moment. The failed recording has to be
  // there with its Retry afterwards.
  await button('Dashboard').click();
  await button('Back to the conversation').click();
  await button(/^Retry$/).click();
  await box.waitForCall('cto:conversation-submit', ({ text }) => text === TRANSCRIPT);

  // Another device's doing ends a recording, and its words are kept.
  await speak();
  // No key ends this take. That its words appear in the field shows that the rebind ended it and
  // that the recording was still transcribed.
  rebindCto(box.agents);
  await expect.poll(() => page.getByLabel('Message the CTO').inputValue()).toBe(TRANSCRIPT);
});

test("a recording whose chat is handed off by itself ends as words in the successor's field, or waits there for Retry", async () => {
  const { box, page, button, speak } = await startSpeaking();
  const windows = box.state.projects.flatMap(project => project.windows);
  // This is the box's own object, not a copy. Further down its session is exchanged by an
  // assignment.
  const window = windows.find(({ name }) => name.startsWith('Investigate 500s'))!;
  const sessionId = window.opencodeSessionId!;
  // In this mode the handoff needs no click: `onOutgrown` below is enough to set it going while
  // the take is running.
  await page.evaluate(sessionId => api.handoffSetMode({ sessionId, mode: 'auto' }), sessionId);
  await speak();
  box.agents.onOutgrown(box.core.session(sessionId));
  await page.getByText('I have read the handoff').first().waitFor();
  await expect.poll(() => promptField(page).inputValue()).toBe(TRANSCRIPT);

  // Another device clears it, and the box doesn't take the recording.
  box.fail('POST /api/voice', 'network', 1);
  await speak();
  // The window keeps its place and gets an empty session in the same folder. The page hears of it
  // through `projectsChanged`, in the middle of the take.
  window.opencodeSessionId = box.core.createSession(window.paneCurrentPath).id;
  box.core.projectsChanged();
  await button(/^Retry$/).click();
  // The words of the first take were never sent and still stand in the field, so the second ones
  // follow after a space.
  await expect.poll(() => promptField(page).inputValue()).toBe(`${TRANSCRIPT} ${TRANSCRIPT}`);
});

test('a draft takes dictation, and a refused microphone says so', async () => {
  const { box, page, button } = await startSpeaking();
  await page.keyboard.press('Control+T');
  const prompt = page.getByRole('textbox', { name: 'Prompt' });
  /** Two seconds, which begin when the microphone is open: that takes a busy machine longer. */
  const dictate = async (begin = () => page.mouse.down(), end = () => page.mouse.up()) => {
    // Not awaited yet: it resolves when a recorder starts, which needs `begin` first, so waiting
    // here would never end.
    const isOpen = page.evaluate(
      () =>
        new Promise<void>(begin => {
          const { prototype } = MediaRecorder;
          const { start } = prototype;
          prototype.start = function (slice) {
            // The real method is put back before it is called. The wrapper thus serves one
            // recording, and the next `dictate` wraps the original and not an old wrapper.
            prototype.start = start;
            start.call(this, slice);
            begin();
          };
        }),
    );
    await button('hold to speak').hover();
    await begin();
    await isOpen;
    await page.waitForTimeout(2000);
    await end();
  };
  await prompt.fill('First:');
  await dictate();
  await expect.poll(() => prompt.inputValue()).toBe(`First: ${TRANSCRIPT}`);

  // The draft has its speech transcribed over this channel, while the notes go to `POST
  // /api/voice`.
  box.fail('voice:transcribe', 'network', 1);
  await dictate();
  await button('Retry dictation').click();
  await expect.poll(() => prompt.inputValue()).toBe(`First: ${TRANSCRIPT} ${TRANSCRIPT}`);

  // What was said before a dialog is in the prompt, which that may send or leave.
  await prompt.fill('Then:');
  // The take is begun by the shortcut and cut short by the dialog that Control+K opens. Nobody
  // sends or ends it by hand.
  await dictate(
    () => tapToTalk(page),
    () => page.keyboard.press('Control+K'),
  );
  await page.keyboard.press('Escape');
  await expect.poll(() => prompt.inputValue()).toBe(`Then: ${TRANSCRIPT}`);

  // Enter may be quicker than the words, and whoever closes the window then is asked.
  await prompt.fill('Second:');
  // Holds the transcription back, so that both the closing of the window and Enter come before the
  // words do.
  const words = box.hold('voice:transcribe');
  await dictate();
  await words.arrived();
  const question = page.waitForEvent('dialog');
  // Without `runBeforeUnload` Playwright would close the page and skip the question. Dismissing it
  // keeps the page open.
  await page.close({ runBeforeUnload: true });
  await (await question).dismiss();
  // Enter comes while the words are still held. The prompt that reaches the box must have them all
  // the same, behind "Second:".
  await prompt.press('Enter');
  words.end();
  const { args } = await box.waitForCall('opencode:prompt');
  expect(args[0].text).toBe(`Second: ${TRANSCRIPT}`);

  await page.getByRole('treeitem', { name: 'Investigate 500s' }).first().click();
  await page.getByText('Each request takes').filter({ visible: true }).first().waitFor();
  // Permissions are set for the whole browser, hence a session on the browser and not on the page.
  // Denying it for this origin overrides what the earlier takes had.
  const browser = await page.context().browser()!.newBrowserCDPSession();
  const { origin } = new URL(page.url());
  await browser.send('Browser.setPermission', {
    permission: { name: 'microphone' },
    setting: 'denied',
    origin,
  });
  // By keyboard: a click that lasts long counts as push-to-talk, whose end is no refusal.
  await button('hold to talk').press('Enter');
  await expect.poll(() => page.getByText('Microphone permission denied.').count()).toBe(2);
});

// The client is built anew within the test, which is why it has more time than the others.
test('a call opens, speaks with the box, is parked and hung up', { timeout: 180_000 }, async () => {
  // With `-e` there is no script path among the arguments, so `process.argv[1]` is the folder for
  // the build. The relative import is resolved from `cwd`.
  const build = `import('./scripts/bundle.mjs').then(code => code.buildClient(process.argv[1]))`;
  await promisify(execFile)(process.execPath, ['-e', build, join(dist, 'voice')], {
    cwd: join(dist, '..'),
    env: { ...process.env, NODE_ENV: 'production', VITE_BRELO_VOICE: '1' },
  });
  const { box, page, button } = await startSpeaking('voice/host/main.js');
  const { heard } = box.voiceCalls;
  const opening = page.context().waitForEvent('page');
  // A double click must still give one call. The count of pages below would show a second window.
  await button('Call the CTO').dblclick();
  const call = await opening;
  const press = (name: string) => call.getByRole('button', { name }).click();

  await press('Talk');
  await call.getByText('It is on staging. The backfill is half through.').first().waitFor();
  await expect.poll(() => heard.some(({ type, ms }) => type === 'played' && ms === 0)).toBe(true);
  expect(heard.find(({ type }) => type === 'audio')?.delta).toHaveLength(1280);
  await press('Mute');
  await expectAccessible(call);

  await press('Park');
  // `heard` collects what the box got from the call, and its last entry must be the parking, with
  // nothing sent after it.
  await expect.poll(() => heard.at(-1)).toEqual({ type: 'control', action: 'park' });
  await button('Call the CTO').click();
  // The client and the call window. A click while the call is parked goes back to that call and
  // opens no other.
  expect(page.context().pages()).toHaveLength(2);
  // The window may be gone before the click is over.
  await Promise.all([call.waitForEvent('close'), press('Hang up').catch(() => {})]);
  await expect.poll(() => heard.at(-1)).toEqual({ type: 'control', action: 'hangup' });

  // A call whose line has gone promises nothing, and opens no microphone.
  const reopening = page.context().waitForEvent('page');
  await button('Call the CTO').click();
  const next = await reopening;
  // The call has to be up before its state is changed, or the later messages would have no window
  // to show them.
  await next.getByText('Listening').waitFor();
  box.voiceCalls.say({ type: 'state', state: 'reconnecting' });
  await next.getByText('reconnecting…').waitFor();
  box.voiceCalls.drop();
  await next.getByText('Call dropped.').waitFor();
  expect(await next.getByRole('button', { name: 'Talk' }).isDisabled()).toBe(true);
});
