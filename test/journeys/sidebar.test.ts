/** What only a real window shows of the sidebar: where its parts lie. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { workday } from '../box/fixtures.ts';
import { startPaired } from '../support/paired.ts';

let window: Awaited<ReturnType<typeof startPaired>>;

beforeAll(async () => {
  window = await startPaired(workday);
  // A fixed size, because the tests measure where things lie and what fits.
  await window.page.setViewportSize({ width: 1200, height: 500 });
});

afterAll(() => window?.stop());

const row = (name: string) => window.page.getByRole('treeitem', { name }).first();

test('the highlight lies under the row that the pointer is on, and headers have none', async () => {
  const glide = window.page.locator('.rail-glide');
  for (const name of ['Rotate database keys', 'Price table', 'Deploy billing service']) {
    await row(name).hover();
    // Measured after the hover, which may have scrolled the row. The highlight may take a while to
    // arrive, so its place is polled until it equals the row's.
    const place = await row(name).boundingBox();
    await expect.poll(() => glide.boundingBox(), { message: name }).toEqual(place);
    expect(await glide.getAttribute('data-shown'), name).toBe('true');
  }
  await row('infra').hover();
  await expect.poll(() => glide.getAttribute('data-shown')).toBe('false');
});

test('a name that is cut off moves until its end shows, and stands still once it fits', async () => {
  const name = row('Investigate 500s');
  const moving = name.locator('.brelo-marquee > [aria-hidden]');
  // The distance between the right edge of the text and that of its frame. A text from 20 with a
  // width of 200 ends at 220, its frame from 20 with 150 at 170, so 50 are cut off. When the end
  // shows, this is close to 0.
  const end = async () => {
    const [text, frame] = await Promise.all([moving.boundingBox(), moving.locator('..').boundingBox()]);
    return Math.abs(text!.x + text!.width - frame!.x - frame!.width);
  };
  expect(await end()).toBeGreaterThan(10);
  await name.hover();
  await expect.poll(end).toBeLessThan(1);

  await name.getByText('Investigate').last().dblclick();
  await window.page.keyboard.type('Errors');
  await window.page.keyboard.press('Enter');
  await row('Errors').waitFor();
  // A name that fits gets no moving part at all.
  expect(await row('Errors').locator('.brelo-marquee').count()).toBe(0);
});

test('a row that moves while it is pressed is the one that opens', async () => {
  const { box, page } = window;
  const { windows } = box.state.projects[0]!;
  const tree = page.getByRole('tree');
  // A copy is walked, because `reverse()` turns the list itself round in every pass and the loop
  // would then meet some names twice.
  for (const { name } of [...windows]) {
    await page.mouse.move(0, 0);
    await row(name).hover();
    await page.mouse.down();
    const before = await tree.textContent();
    windows.reverse();
    box.core.projectsChanged();
    // The button is released after the rows have changed places on the screen. Released sooner,
    // the press would begin and end on a row that hadn't moved.
    await expect.poll(() => tree.textContent()).not.toBe(before);
    await page.mouse.up();
    await expect.poll(() => row(name).getAttribute('aria-selected'), { message: name }).toBe('true');
  }
});

test('a finger presses once', async () => {
  const { page } = window;
  const project = row('infra');
  const isOpen = () => project.getAttribute('aria-expanded');
  const wasOpen = await isOpen();
  const { x, y, width, height } = (await project.boundingBox())!;
  // Touches are sent through Chromium's own protocol, so the browser adds the mouse events that
  // follow a real tap.
  const finger = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    finger.send('Input.dispatchTouchEvent', { type, touchPoints });
  await touch('touchStart', { x: x + width / 2, y: y + height / 2 });
  await touch('touchEnd');
  await expect.poll(isOpen).not.toBe(wasOpen);
  // A tap handled twice would open the project and close it again. The pause leaves time for a
  // late second press to show.
  await page.waitForTimeout(500);
  expect(await isOpen()).not.toBe(wasOpen);
});

test('the keyboard brings the row it rests on into view', async () => {
  await window.page.getByRole('tree').focus();
  // "End" and "Home" go to both ends of the list, and "ArrowUp" is pressed at the very top, where
  // there is no row above. The focused row has to lie within the tree's frame after each.
  for (const key of ['End', 'Home', 'ArrowUp']) {
    await window.page.keyboard.press(key);
    const [focused, rail] = await Promise.all(
      [':focus', '[role="tree"]'].map(selector => window.page.locator(selector).boundingBox()),
    );
    expect(focused!.y, key).toBeGreaterThanOrEqual(rail!.y);
    expect(focused!.y + focused!.height, key).toBeLessThanOrEqual(rail!.y + rail!.height);
  }
});
