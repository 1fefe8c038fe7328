/*
 * Scrolls a list of 500 session rows with the wheel while the page times 200 frames of its own,
 * then hands those times to `judge` with a limit of 16.
 */
import { expect, test } from 'vitest';
import { manySessions } from '../box/fixtures.ts';
import { startPaired } from '../support/paired.ts';
import { judge, timeFrames } from './measure.ts';

const FRAME = 16;

test('while 500 sessions scroll under the pointer, each frame is ready in time', async () => {
  const { page, stop } = await startPaired(manySessions(500));
  try {
    const rail = page.getByRole('tree', { name: 'Sessions' });
    await expect.poll(() => rail.getByText(/^Session /).count(), { timeout: 20_000 }).toBe(500);
    await page.getByText('Syncing…').waitFor({ state: 'detached' });
    await rail.hover();
    const frames = page.evaluate(timeFrames, 200);
    let measuring = true;
    void frames.finally(() => {
      measuring = false;
    });
    // The page's timing is not awaited until the loop ends, so that wheel turns fall into the
    // measured frames.
    while (measuring) await page.mouse.wheel(0, 60);
    judge('frame while scrolling, 500 sessions', FRAME, await frames);
  } finally {
    await stop();
  }
});
