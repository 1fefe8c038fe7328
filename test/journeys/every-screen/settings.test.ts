/** Every page of the settings, and what they lead to. */
import { open, openSettings, page, press, shown, visitEach } from '../../support/visit-screens.ts';

// Opens the settings at a named page and waits for words, or a picture, found there. Some rows go
// on from the page: to the setup, to a sign-in, and by showDial to the seat table, which is
// reached from a chat.
visitEach([
  ['the general settings', () => openSettings('General'), () => shown('Reset all')],
  ['the extensions', () => openSettings('Extensions'), () => shown('Open plugins folder')],
  ['the knowledge settings', () => openSettings('Knowledge'), () => shown(/^Undo$/)],
  ['all secrets', () => openSettings('Secrets'), () => shown('chat closed')],
  ['the code for a phone', () => openSettings('Box'), () => page.getByAltText(/^Pairing QR/).waitFor()],
  [
    "the setup's providers",
    () => openSettings('Box'),
    () => press('Run setup again'),
    () => shown('not connected'),
  ],
  [
    'a sign-in',
    () => openSettings('Accounts'),
    () => press('Claude accounts & seats'),
    () => press('Add seat to'),
    () => shown('authorize?'),
  ],
  ['the seat table', () => openSettings('Models'), showDial, () => shown('Manage seats')],
  ['the models and their spend', () => openSettings('Models'), () => shown('tok/s'), () => shown('Activity')],
]);

/**
 * Starts on the Models page and ends in a chat. Checking a box that is checked already changes
 * nothing, so a repeated visit does not turn the dial off again.
 */
async function showDial() {
  await page.getByRole('checkbox', { name: 'Always show plan usage' }).check();
  await page.keyboard.press('Escape');
  await open('Deploy billing service');
  await press('plan usage');
}
