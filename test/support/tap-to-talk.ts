import type { Page } from 'playwright-core';

/** In one go: on a busy machine a press in steps lasts so long that it counts as push-to-talk. */
export const tapToTalk = (page: Page): Promise<void> =>
  page.evaluate(() => {
    const keys = { key: 'M', code: 'KeyM', ctrlKey: true, shiftKey: true, bubbles: true, cancelable: true };
    for (const type of ['keydown', 'keyup'])
      (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent(type, keys));
  });
