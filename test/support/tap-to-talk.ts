import type { Page } from 'playwright-core';

/** In one go: on a busy machine a press in steps lasts so long that it counts as push-to-talk. */
export const tapToTalk = (page: Page): Promise<void> =>
  page.evaluate(() => {
    const keys = { key: 'M', code: 'KeyM', ctrlKey: true, shiftKey: true, bubbles: true, cancelable: true };
    const press = ['keydown', 'keyup'].map(type => new KeyboardEvent(type, keys));
    for (const event of press) (document.activeElement ?? document.body).dispatchEvent(event);
  });
