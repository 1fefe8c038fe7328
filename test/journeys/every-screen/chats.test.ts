/** Every screen of a chat: what it shows, what opens in its field, and its end. */
import { promptField } from '../../support/paired.ts';
import { box, open, page, press, shown, visitEach } from '../../support/visit-screens.ts';

// Leads to the screens of a chat by rows of steps, most of them from one of three chats. A turn
// and a handoff need a conversation first, so runTurn and handOff type a prompt and wait for the
// words that answer it. The model menu and the effort menu are told apart by place alone: the
// first and the last visible button that opens a listbox.
visitEach([
  ['a chat that asks for leave', () => open('Deploy billing service'), () => shown('Allow once')],
  ['a chat with all it can hold', () => open('Investigate 500s'), () => shown('Each request takes')],
  ['a turn as it runs', () => open('Investigate 500s'), runTurn],
  [
    'the model menu',
    () => open('Investigate 500s'),
    () => page.locator('[aria-haspopup=listbox]:visible').first().click(),
    () => shown('Server default'),
  ],
  [
    'the commands',
    () => open('Investigate 500s'),
    () => promptField(page).fill('/'),
    () => page.getByRole('listbox').waitFor(),
  ],
  [
    'the effort menu',
    () => open('Investigate 500s'),
    () => page.locator('[aria-haspopup=listbox]:visible').last().click(),
    () => shown('Let the model decide'),
  ],
  ['a handoff', handOff, () => press('Edit first'), () => shown('Edit in:')],
  [
    'a previous session',
    handOff,
    () => press('Clear & start'),
    () => shown('I have read the handoff'),
    () => press('Session actions'),
    () => shown('Previous sessions'),
    () => page.getByRole('menuitem').nth(-2).click(),
    () => shown('Viewing a previous session'),
  ],
]);

/**
 * Leaves the handoff written but not yet taken up, so that one row can go on to edit it and the
 * other to clear and start.
 */
async function handOff() {
  await open('Price table');
  await promptField(page).fill('/handoff go on');
  await promptField(page).press('Enter');
  await shown('Look at git status first');
}

/**
 * This line must have run before runTurn does, since a let can't be read earlier; the table above
 * only passes the function on.
 */
let turns = 0;

/**
 * The number makes the last words differ from run to run. On a second run it waits for "Turn 2 is
 * over.", which the first answer, still in the chat, can't satisfy.
 */
async function runTurn() {
  turns += 1;
  const todos = [{ content: 'Count the rows', status: 'in_progress' }];
  // The script has to be in place before Enter sends the prompt it answers.
  box.script([
    { think: 'Hm.' },
    { todos },
    { call: 'bash', output: '41' },
    { say: `Turn ${turns} is over.` },
  ]);
  await promptField(page).fill('Count them');
  await promptField(page).press('Enter');
  await shown(`Turn ${turns} is over.`);
}
