/** A secret goes to the box, from the settings or from a chat, and never comes out on this side again. */
import { expect, test } from 'vitest';
import { workday } from '../box/fixtures.ts';
import { expectAccessible } from '../support/axe.ts';
import { filesWith } from '../support/if-there.ts';
import { startPaired } from '../support/paired.ts';

/** Every value in this journey holds it. */
const MARK = 'pl41nt3xt';
/** It is worth nothing without its line ends. */
const privateKey = (name: string) => `-----BEGIN KEY-----\n${MARK}-${name}\n-----END KEY-----\n`;

test('secrets are added, renamed, replaced and deleted, and their values are afterwards nowhere', async () => {
  // `close` and `stop` are separate because the files are searched after the window has closed,
  // but before everything is cleared away.
  const { box, home, page, close, stop } = await startPaired(workday);
  // Collected from the start, as messages to the console can't be asked for afterwards.
  const printed: string[] = [];
  page.on('console', message => printed.push(message.text()));
  // `last()` takes the match furthest down in the document, for names such as "Delete" or "Close"
  // that may stand in several places at once.
  const button = (name: string) =>
    page.getByRole('button', { name, exact: true }).filter({ visible: true }).last();
  // Scope and value in one string, so one comparison checks both, for example "shared x". A list
  // with one entry also proves that nothing was stored twice, and an empty one that the name is
  // gone.
  const held = (key: string) =>
    box.state.secrets
      .filter(({ meta }) => meta.key === key)
      .map(({ meta, value }) => `${meta.scope} ${value}`);

  // The clipboard is used because of the line ends: a one-line input drops them from its value, so
  // the page has to take them from the paste itself.
  async function paste(text: string) {
    await page.evaluate(text => navigator.clipboard.writeText(text), text);
    await page.keyboard.press('Control+v');
  }

  // Nothing is clicked or cleared between the steps. The editor has to open with the old name
  // ready to be typed over, and the field for the new value has to take the focus.
  async function renameAndReplace(key: string) {
    await button(`Edit ${key}`).click();
    await page.keyboard.type(`${key}_2`);
    await button('Replace value…').click();
    await paste(privateKey('new'));
    await page.keyboard.press('Enter');
    await button(`Edit ${key}_2`).waitFor();
  }

  try {
    await page.getByRole('treeitem', { name: 'Rotate database keys' }).click();
    // A name that is taken isn't taken over unsaid, however late the list of them is.
    const list = box.hold('secrets:list');
    await button('secrets').click();
    // The first argument of the call is the id of the session, which the request from the chat
    // needs further down.
    const [sessionId] = (await box.waitForCall('secrets:list')).args;
    await button('+ Add secret').click();
    await page.keyboard.type('SMTP_PASSWORD');
    await page.getByLabel('Value').fill('x');
    await page.getByLabel('Value').press('Enter');
    list.end();
    await button('Replace').waitFor();
    // Enter was pressed while the list was held back. Had the name been taken as free, the box
    // would now hold "shared x".
    expect(held('SMTP_PASSWORD')).not.toContain('shared x');
    await button('Cancel').click();

    // Asked for by name, also a second time, the value is typed into the form and not to the agent.
    const askForSecret = async () => {
      await page.evaluate(detail => dispatchEvent(new CustomEvent('brelo-open-secrets', { detail })), {
        sessionId,
        key: 'FROM_CHAT',
      });
      // Waiting for the focus matters: what is typed next goes to whatever has it, and a secret
      // must not end up in the prompt.
      await page.locator('[type=password]:focus').waitFor();
    };
    await askForSecret();
    await button('Cancel').click();
    await askForSecret();
    await askForSecret();
    await page.keyboard.type(`${MARK}-chat`);
    await page.getByLabel('Available to').selectOption('this project');
    // The error repeats the value, so the page has to mask it before showing it. It is set for one
    // call, and the next save goes through.
    box.fail('secrets:set', `can't store ${MARK}-chat`, 1);
    await button('Save').click();
    await page.getByText("can't store ••••").waitFor();
    await expectAccessible(page);
    await page.getByLabel('Value').selectText();
    await paste(privateKey('chat'));
    // The double click has to store one secret: the list expected next has a single entry.
    await button('Save').dblclick();
    await expect.poll(() => held('FROM_CHAT')).toEqual([`project ${privateKey('chat')}`]);
    await renameAndReplace('FROM_CHAT');
    // The scope was chosen when the secret was added, and neither a new name nor a new value may
    // change it.
    expect(held('FROM_CHAT_2')).toEqual([`project ${privateKey('new')}`]);
    await button('Delete FROM_CHAT_2').click();
    await button('Delete').click();
    await expect.poll(() => held('FROM_CHAT_2')).toEqual([]);

    // The same name elsewhere is another secret.
    await button('+ Add secret').click();
    await page.keyboard.type('SMTP_PASSWORD');
    await page.getByLabel('Value').fill('x');
    // With the scope first offered, the name is free and the button says "Save". Under "shared" it
    // is taken, and the same button turns into "Replace".
    await button('Save').waitFor();
    await page.getByLabel('Available to').selectOption('shared');
    await button('Replace').waitFor();
    await button('Cancel').click();

    await button('Manage all in Settings ↗').click();
    await page.getByText('chat closed').waitFor();
    await page.getByText('no open window').waitFor();
    // The event is sent straight to the button inside a `section`, without Playwright's checks on
    // whether something covers it.
    await button('Close').and(page.locator('section *')).dispatchEvent('click');
    await expectAccessible(page);
    // Another device has stored one since the list was read.
    const later = box.hold('secrets:list');
    const meta = { id: 'other', key: 'SEEN_LATE', scope: 'shared', updatedAt: 1 } as const;
    box.state.secrets.push({ meta, value: 'theirs' });
    await button('+ Add secret').click();
    await page.keyboard.type('SEEN_LATE');
    await page.getByLabel('Value', { exact: true }).fill('x');
    await page.keyboard.press('Enter');
    later.end();
    await button('Replace').waitFor();
    // The question alone changes nothing: the value stored elsewhere is still there.
    expect(held('SEEN_LATE')).toEqual(['shared theirs']);
    await button('Cancel').click();

    // The rounds use the same name, so each has to delete its secret before the next begins.
    // Otherwise `held` would return two entries.
    for (const [chip, scope] of [
      ['Every session', 'shared'],
      ['A project', 'project'],
      ['One chat', 'session'],
    ] as const) {
      await button('+ Add secret').click();
      await page.keyboard.type('TOKEN');
      await button(chip).click();
      await page.getByLabel('Value', { exact: true }).focus();
      await paste(privateKey(scope));
      await page.keyboard.press('Enter');
      await expect.poll(() => held('TOKEN')).toEqual([`${scope} ${privateKey(scope)}`]);
      await renameAndReplace('TOKEN');
      expect(held('TOKEN_2')).toEqual([`${scope} ${privateKey('new')}`]);
      await button('Delete TOKEN_2').click();
      await button('Delete').click();
      await page.getByRole('dialog', { name: 'Delete TOKEN_2?' }).waitFor({ state: 'detached' });
      expect(held('TOKEN_2')).toEqual([]);
      // The row that was deleted takes its button with it, so the focus has to go to one that is
      // still there.
      await button('+ Add secret').and(page.locator(':focus')).waitFor();
    }

    // A deletion that takes its time, its question closed, leaves alone what is done meanwhile.
    const deleting = box.hold('secrets:delete');
    await button('Delete PAGER_KEY').click();
    await button('Delete').click();
    await deleting.arrived();
    await button('Close').click();
    await button('Delete DATABASE_URL').click();
    // A second deletion can't start while the first is under way. Pressing the button does
    // nothing, and DATABASE_URL is still there to be edited.
    await button('Waiting for another deletion…').click();
    await button('Close').click();
    await button('Edit DATABASE_URL').click();
    await button('Replace value…').click();
    // The value is typed in two parts, "ha" before the deletion ends and "lf" after it. The box
    // gets "half" only if the editor keeps both its text and its focus while a row disappears.
    await page.keyboard.type(`${MARK}-ha`);
    deleting.end();
    await button('Edit PAGER_KEY').waitFor({ state: 'detached' });
    await page.keyboard.type('lf\n');
    await button('Edit DATABASE_URL').waitFor();
    expect(held('DATABASE_URL')).toEqual([`project ${MARK}-half`]);

    // Whoever has sent a value too early types it to its end, and a search leaves a value that is being typed alone.
    const saving = box.hold('secrets:set', 'replies');
    // Enter sends the value ending in "ha", and "lf" is typed while the reply is held. When it
    // comes, the form stays open, and since EARLY now exists the button says "Replace". A second
    // Enter stores the value ending in "half".
    await button('+ Add secret').click();
    await page.keyboard.type('EARLY');
    await page.getByLabel('Value', { exact: true }).fill(`${MARK}-ha`);
    await page.keyboard.press('Enter');
    await saving.arrived();
    await page.keyboard.type('lf');
    saving.end();
    await button('Replace').waitFor();
    await page.keyboard.press('Enter');
    await expect.poll(() => held('EARLY')).toEqual([`shared ${MARK}-half`]);
    await button('Edit EARLY').click();
    await button('Replace value…').click();
    await page.keyboard.type(`${MARK}-whole`);
    await page.getByLabel('Search secrets').fill('SMTP');
    // This row has to go first, as the sign that the search has taken effect. The row being edited
    // doesn't match "SMTP" either, but stays.
    await button('Edit DATABASE_URL').waitFor({ state: 'detached' });
    await page.getByLabel('New value').press('Enter');
    await expect.poll(() => held('EARLY')).toEqual([`shared ${MARK}-whole`]);
    await page.getByLabel('Search secrets').fill('');

    // Escape, even held, closes the editor and no more, and a deletion that fails says what is left.
    await button('Edit SMTP_PASSWORD').click();
    await page.keyboard.down('Escape');
    await page.locator('[aria-label="Edit SMTP_PASSWORD"]:focus').waitFor();
    // A held Escape repeats after the editor has closed and the focus is back on its button. The
    // settings must not take the repeat as a wish to close them too.
    await page.keyboard.down('Escape');
    await page.keyboard.up('Escape');
    box.fail('secrets:delete', 'locked', 1);
    await button('Delete all').click();
    await page
      .getByRole('dialog', { name: 'Delete 1 secret from a closed chat?' })
      .getByText('Delete all')
      .click();
    await page.getByText("Couldn't delete 1 of 1 secret (locked). They are still on the server.").waitFor();
    await button('Open chat ↗').click();
    await page.getByRole('dialog', { name: 'Settings' }).waitFor({ state: 'detached' });

    // `innerHTML` leaves out what was typed into inputs, so their values are read separately,
    // together with what the page keeps in its local storage.
    const inPage = await page.evaluate(() =>
      JSON.stringify([
        document.body.innerHTML,
        [...document.querySelectorAll('input')].map(({ value }) => value),
        { ...localStorage },
      ]),
    );
    expect(inPage + printed.join()).not.toContain(MARK);
    // The window is closed before its folder is searched, so that what it writes on the way out is
    // searched too.
    await close();
    expect(filesWith(home.folder, MARK)).toEqual([]);
    // The search does find what the page keeps.
    expect(filesWith(home.folder, 'brelo_server')).not.toEqual([]);
  } finally {
    await stop();
  }
});
