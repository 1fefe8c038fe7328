import type { Page } from 'playwright-core';

/** The keys go out together: on a busy machine a press in steps lasts so long that it counts as push-to-talk. */
export async function tapToTalk({ keyboard }: Page): Promise<void> {
  await Promise.all([
    keyboard.down('Control'),
    keyboard.down('Shift'),
    keyboard.down('M'),
    keyboard.up('M'),
    keyboard.up('Shift'),
    keyboard.up('Control'),
  ]);
}
