/**
 * Runs in every frame, out of its content's reach. A frame gets no bridge: it only loses the browser's keys and menu, and
 * the keys that were meant for somebody else, and one of the box sends files.
 */
import { guardInput } from './guard-input.ts';
import { hearOnlyMeantKeys } from './meant-keys.ts';
import { sendFilesForPage } from './send-files.ts';

// Before the content hears of them, since it may do with an event whatever it likes.
if (window !== window.top) {
  // The browser's own PDF viewer passes the focus among its frames.
  if (location.protocol !== 'chrome-extension:') hearOnlyMeantKeys();
  sendFilesForPage();
  guardInput((type, act) => window.addEventListener(type, act, true), false);
}
