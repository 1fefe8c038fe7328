/** Writing to the overseeing agent: whatever happens on the way, a message arrives once or is still in hand. */
import { expect, onTestFinished, test } from 'vitest';
import { ctoBinding, rebindCto } from '../box/answers/cto-conversation.ts';
import { type Fixture, startBox } from '../box/box.ts';
import { hardConversation } from '../box/cto-conversation-fixture.ts';
import { workday } from '../box/fixtures.ts';
import { reply } from '../box/line.ts';
import { bash } from '../box/script.ts';
import { expectAccessible } from '../support/axe.ts';
import { pairByHand, startPaired } from '../support/paired.ts';
import { tapToTalk } from '../support/tap-to-talk.ts';

const QUEUED = 'Queued — after the current turn';

/**
 * Builds what a test here works with and hands back helpers bound to that one box and page. The
 * stop is registered with the running test, so this must be called from inside a test and not from
 * a hook.
 */
async function start(fixture: Fixture, flags?: string) {
  const { box, page, stop } = await startPaired(fixture, 0, { flags });
  onTestFinished(stop);
  // Timers that began before the install would stay on the real clock, so the page is loaded again
  // under the fake one. Time still flows by itself there; fastForward only jumps it.
  await page.clock.install();
  await page.reload();
  await page.getByRole('treeitem').first().waitFor();
  // A click on this locator fails when two visible buttons share the name, whereas see settles for
  // the first match.
  const button = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true });
  const see = (text: string) => page.getByText(text).filter({ visible: true }).first().waitFor();
  const field = page.getByLabel('Message the CTO');
  // Fills the field in one go, so whatever stood in it is replaced. It also waits until an earlier
  // send is through; a test that wants to write during a send has to type with the keyboard
  // instead.
  const write = async (text: string, file?: string) => {
    await expect.poll(() => field.getAttribute('placeholder')).not.toBe('Sending…');
    if (file) {
      // The wait begins before the click, as the event could otherwise fire with nobody listening.
      const chooser = page.waitForEvent('filechooser');
      await button('Attach files').click();
      await (await chooser).setFiles({ name: file, mimeType: 'image/png', buffer: Buffer.from('picture') });
      // Until the box has it, it would stay behind.
      await page.locator(`li[title$="/${file}"]`).waitFor();
    }
    await field.fill(text);
    await field.press('Enter');
  };
  /** What the user has sent, as the box holds it. */
  const admitted = () =>
    box.state.ctoDesk.submissions
      .filter(({ origin }) => origin === 'human')
      .map(({ input }) => [input.text, ...(input.attachments ?? []).map(file => file.filename)].join(' + '));
  const isWriting = () => field.evaluate(element => element.matches(':focus'));
  // The clock jumps only once the call with exactly this text has reached the box. An earlier jump
  // could pass before the send has begun to wait, and nothing would time out.
  const timeOut = async (text: string) => {
    await box.waitForCall('cto:conversation-submit', input => input.text === text);
    await page.clock.fastForward(20_000);
  };
  return { box, page, button, see, field, write, timeOut, admitted, isWriting };
}

test('sends queue up and are stopped; through time-outs, a rebind and a dropped line each arrives once', async () => {
  const { box, page, button, see, field, write, timeOut, admitted, isWriting } =
    await start(hardConversation);
  await button('Open the CTO overview').click();
  // The turn must be seen running before the first write, or the message could start a turn of its
  // own instead of queueing.
  await see('Working — sends queue up');

  await write('Never mind');
  await see(QUEUED);
  await page.getByRole('button', { name: /1 queued · 0 active · 1 dropped by policy/ }).click();
  await see('never ran');
  await expectAccessible(page);
  await button('Stop the running turn').click();
  // A locator looks the list up anew on each use, so this one serves for its disappearance here
  // and for its return further down.
  const pending = page.getByRole('list', { name: 'Pending sends' });
  await pending.waitFor({ state: 'detached' });
  // Stopping hands the queued words back to the composer. They stay among the box's submissions,
  // though, which is why the list at the end begins with them.
  expect(await field.inputValue()).toBe('Never mind');

  await write('Its answer is lost');
  await timeOut('Its answer is lost');
  // The open list of the whole queue has others that wait.
  await pending.getByText(QUEUED).waitFor();

  await write('It is lost itself', 'lost.png');
  await timeOut('It is lost itself');
  // Unlike the message before it, which settled in the queue after its time-out, this one is left
  // for the user to send again.
  await button('Retry send').waitFor();
  await box.goOffline();
  await write('The line is down');
  // One button belongs to the lost message with the picture, the other to the one written offline.
  await expect.poll(() => button('Retry send').count()).toBe(2);
  await box.comeBack();
  // The older of the two goes first. Waiting for the count to fall to one also makes the next
  // plain click on the button unambiguous.
  await button('Retry send').first().click();
  await expect.poll(() => button('Retry send').count()).toBe(1);

  // The rebind lets what waits run, and meets the retry.
  box.script([{ say: 'One.' }]);
  box.script([{ say: 'Two.' }]);
  await button('Retry send').click();
  await see('Your text is back in the composer');
  await see('Noted.');
  await expect.poll(isWriting).toBe(true);
  // The retry met the rebind, so these words were not admitted; they are back in the field with
  // the focus on it.
  expect(await field.inputValue()).toBe('The line is down');

  // The failure counts for one call, so the Enter further down gets through. The hold delays the
  // refusal until the user has gone to the dashboard, where it must still be seen.
  box.fail('cto:conversation-submit', 'binding unavailable', 1);
  const declining = box.hold('cto:conversation-submit');
  await write('The line is up', 'back.png');
  await button('Dashboard').click();
  await button('Back to the conversation').waitFor();
  declining.end();
  await see('The CTO declined the send: binding unavailable');
  // An Enter that is still down sends nothing.
  await button('Back to the conversation').focus();
  await page.keyboard.down('Enter');
  await expect.poll(isWriting).toBe(true);
  // A second down without an up in between is an auto-repeat to the page. The first one pressed
  // the button and moved the focus, so this one lands in the field.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  expect(await field.inputValue()).toBe('The line is up');
  // The scripted turn stays open, so there is still something active for Escape to abort.
  box.script([{ hold: 'last' }]);
  await page.keyboard.press('Enter');
  await page.locator('[data-role=user]', { hasText: 'The line is up' }).waitFor();
  await see('0 queued · 1 active');
  await page.keyboard.press('Escape');
  await see('Abort outcome unknown — admission held for this session');
  await expectAccessible(page);

  // The whole list is compared, so a message that arrived twice would show as an extra entry. "The
  // line is down" is absent because it came back to the composer and was overwritten by the next
  // write. Both pictures are there: they outlasted a retry and a refusal.
  expect(admitted()).toEqual([
    'Never mind',
    'Its answer is lost',
    'It is lost itself + lost.png',
    'The line is up + back.png',
  ]);
});

test('it is followed before anybody looks; words said twice arrive twice; the field outlasts a rebind', async () => {
  const { box, page, button, see, field, write, timeOut, admitted, isWriting } = await start(agents => {
    workday(agents);
    // These three count as sent by the user, so admitted() starts with three old entries and the
    // check further down slices from index 3.
    for (const id of ['long', 'since', 'gone']) {
      const input = { id, text: 'Older than the transcript' };
      agents.core.state.ctoDesk.submissions.push({
        id,
        origin: 'human',
        status: 'completed',
        messageID: id,
        input,
      });
    }
    const needs = { permission: 'bash' };
    agents.ask(agents.core.session(ctoBinding(agents.core).sessionId), 'Release it.', [
      bash('npm run release', '', { needs }),
      { say: 'It is released.' },
    ]);
  });
  // Small on purpose: the last part needs the cards to run out of room.
  await page.setViewportSize({ width: 800, height: 500 });
  const { sessionId } = ctoBinding(box.core);
  const loads = () =>
    box.calls.filter(({ channel, args }) => channel === 'opencode:messages' && args[0] === sessionId).length;
  // One load while the composer isn't even in the page shows that the conversation is followed
  // before it is opened. The count must still be one after opening.
  await expect.poll(loads).toBe(1);
  expect(await field.count()).toBe(0);

  await button('Open the CTO overview').click();
  await button('Reject').waitFor();
  await see('0 queued · 0 active');
  await page.clock.fastForward(1000);
  await expect.poll(isWriting).toBe(true);
  // The keyboard alone goes from the field to the waiting request and answers it.
  await page.keyboard.press('Tab');
  expect(loads()).toBe(1);
  await page.keyboard.press('Enter');
  await see('It is released.');

  box.state.ctoAdmission.mishaps.push('late-answer');
  // One answer for each "continue". The second is written only when the first has left the pending
  // list, so the two can't be told apart by their text, only by their number.
  for (const say of ['Going on.', 'Still going.']) box.script([{ say }]);
  await write('continue');
  await timeOut('continue');
  await see('Going on.');
  await page.getByRole('list', { name: 'Pending sends' }).waitFor({ state: 'detached' });
  await write('continue');
  await see('Still going.');
  // One entry would mean that the second was taken for a repeat of the first, three that the
  // time-out had sent it again.
  expect(admitted().slice(3)).toEqual(['continue', 'continue']);

  // Typed without touching the field again: if the rebind replaced it or took its focus, the
  // second half would be lost.
  await page.keyboard.type('Half a ');
  rebindCto(box.agents);
  await page.clock.fastForward(5000);
  await see('Welcome. Type a message below to start.');
  await page.keyboard.type('thought');
  expect(await field.inputValue()).toBe('Half a thought');

  // The second click meets the inspector's button.
  await button('Dashboard').click();
  await button('Back to the conversation').dblclick({ delay: 200 });
  expect(await field.inputValue()).toBe('Half a thought');
  expect(await page.getByRole('region', { name: 'Work inspector' }).count()).toBe(0);

  // Where the cards need more room than there is, a send in doubt is still seen.
  box.script([bash('npm run deploy', '', { needs: { permission: 'bash' } })]);
  await write('Deploy it');
  await button('Reject').waitFor();
  box.fail('cto:conversation-submit', 'network', 1);
  await write('And tell me');
  // Runs inside the page, so it can use nothing from the test around it. It asks what lies at the
  // button's centre: at x 600 and width 100 that is 650. Outside the window elementFromPoint gives
  // null, and contains(null) is false, so a button scrolled out of view fails as well as a covered
  // one.
  const isOnTop = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  };
  await expect.poll(() => button('Retry send').evaluate(isOnTop)).toBe(true);
  const question = page.waitForEvent('dialog');
  // With runBeforeUnload the close only asks the page, and the dialog shows that it objects while
  // a send is in doubt. Dismissing it keeps the page open.
  await page.close({ runBeforeUnload: true });
  await (await question).dismiss();
});

test('words keep their plan mode and model, go out one after the other, and are never in doubt unheard', async () => {
  const { box, page, button, see, field, write, admitted } = await start(workday);
  const inputs = () =>
    box.state.ctoDesk.submissions.map(({ input: { text, agent, model } }) => [text, agent, model?.modelID]);
  await button('Open the CTO overview').click();
  await see('0 queued · 0 active');
  await button('Plan').click();
  await page.getByTitle('Pick model for next prompt').filter({ visible: true }).click();
  await page.getByText('GPT-5.4', { exact: true }).first().click();

  // Another device binds the conversation to a session that knows of neither.
  box.state.ctoAdmission.mishaps.push('rebind');
  await write('Look into the outage');
  // The words are not sent on to the new session by themselves; they return to the field and wait
  // for another Enter.
  await see('submit it again');
  await button('Dashboard').click();
  await button('Back to the conversation').click();
  await expect.poll(() => field.inputValue()).toBe('Look into the outage');
  await see('0 queued · 0 active');

  const sends = box.hold('cto:conversation-submit');
  await field.press('Enter');
  await sends.arrived();
  // Typed by keyboard since write would wait for the held send to finish.
  await page.keyboard.type('And tell me');
  await page.keyboard.press('Enter');
  await see('Waiting — sent after the one above');
  await page.keyboard.type('Half a ');
  sends.end();
  // Plan mode and model were picked before the rebind, yet both messages carry them, and in the
  // order in which they were written.
  await expect.poll(inputs).toEqual([
    ['Look into the outage', 'plan', 'gpt-5.4'],
    ['And tell me', 'plan', 'gpt-5.4'],
  ]);
  // Finishing the two sends must not clear the draft begun meanwhile.
  expect(await field.inputValue()).toBe('Half a ');

  // A refused token is an answer.
  const refuse = box.intercept('cto:conversation-submit', async () => reply(401, {}));
  await write('For you alone');
  await see('The CTO declined the send: authentication required');
  expect(await field.inputValue()).toBe('For you alone');
  // Lifted before the next write, which would be refused as well.
  refuse();

  // Without a project nothing of the CTO is left in the window while another screen shows.
  box.state.projects = [];
  // Replacing the state tells nobody; this call does. The tree item's disappearance then shows
  // that the window has caught up.
  box.core.projectsChanged();
  await page.getByRole('treeitem', { name: 'Investigate 500s' }).first().waitFor({ state: 'detached' });
  await button('Open the CTO overview').click();
  // Without a count the failure lasts until broken() is called, which has to come before the
  // retry.
  const broken = box.fail('cto:conversation-submit', 'network');
  const last = box.hold('cto:conversation-submit');
  await write('Is it done?');
  await last.arrived();
  await button('Open Routines').click();
  await field.waitFor({ state: 'hidden' });
  last.end();
  // The composer is hidden by now, so the notice has to appear on the other screen.
  await see('Your message to the CTO got no answer');
  broken();
  await button('Open the CTO overview').click();
  await button('Retry send').click();
  await expect.poll(admitted).toContain('Is it done?');
});

test('nothing that was written for one box reaches the next', async () => {
  const speaking = '--use-fake-device-for-media-stream --mute-audio';
  const { box, page, button, see, field, write } = await start(agents => {
    workday(agents);
    agents.core.state.config.groqApiKey = 'key';
  }, speaking);
  const rules = page.getByLabel('CTO house rules');
  // Held on the first box until the page is paired with the second, so that its answer comes as
  // late as it can.
  const begun = box.hold('tmux:new-window');
  await page.keyboard.press('Control+t');
  await page.getByRole('textbox', { name: 'Prompt' }).fill('Old words, for a new session');
  await page.keyboard.press('Enter');
  await begun.arrived();
  await button('Open the CTO overview').click();
  await write('Old words, sent');
  await page.locator('[data-role=user]', { hasText: 'Old words, sent' }).waitFor();
  box.fail('POST /api/voice', 'disk full');
  await tapToTalk(page);
  // Waits for a take of at least two seconds: 0:01 doesn't match, 0:02 does.
  await page.locator('[data-take]', { hasText: /0:0[2-9]/ }).waitFor();
  await page.keyboard.press('Enter');
  await button('Retry').waitFor();
  await field.fill('Old words, half');
  await button('Dashboard').click();
  await button('Open CTO settings & health').click();
  box.fail('config:update', 'read-only disk');
  await rules.fill('Old words, refused');
  await page.keyboard.press('Tab');
  await see('Not saved.');

  await page.keyboard.press('Control+,');
  await page.getByRole('dialog', { name: 'Settings' }).getByRole('tab', { name: 'Box', exact: true }).click();
  await button('Remove server').click();
  await button('Remove').click();
  await page.getByText('Connect your server').waitFor();
  // Each text left behind starts with "Old words", so one search through all stored entries finds
  // any of them: the prompt, the sent message, the draft and the refused rules.
  expect(await page.evaluate(() => JSON.stringify({ ...localStorage }))).not.toContain('Old words');

  const next = await startBox({ fixture: workday });
  onTestFinished(() => next.stop());
  await pairByHand(page, next.url, next.pairingCode);
  // The first box's answer is let go only now, when the page already belongs to the next one.
  begun.end();
  await button('Open the CTO overview').click();
  await see('0 queued · 0 active');
  expect(await field.inputValue()).toBe('');
  expect(await button('Retry').count()).toBe(0);
  await button('Dashboard').click();
  await button('Open CTO settings & health').click();
  expect(await rules.inputValue()).toBe('');
  await rules.focus();
  await page.keyboard.press('Tab');
  // A change made after the Tab through the empty rules. Once it has reached the box, the missing
  // ctoHouseRules shows that the Tab saved nothing.
  await page.getByRole('switch', { name: 'Push digest to phone' }).click();
  await expect.poll(() => next.state.config.ctoDigestPush).toBe(true);
  expect(next.state.config.ctoHouseRules).toBeUndefined();
  // Looked at again because the late answer and the new pairing have come since.
  expect(await page.evaluate(() => JSON.stringify({ ...localStorage }))).not.toContain('Old words');
});
