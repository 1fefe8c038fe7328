/** The fields in which somebody writes beside the chats, as their user reaches them: with one routine, "Sweep". */
import type { Locator, Page } from 'playwright-core';
import type { TestBox } from '../box/box.ts';
import type { Asked } from '../box/controls.ts';

/**
 * One place to write, driven in a fixed order: `open` brings the field up, the words go into
 * `field`, and `send` does what is left to do. `onBox` is optional, so a caller must cope with
 * desks that lack it.
 */
export interface Desk {
  /** From a chat, to the field. */
  open: () => Promise<unknown>;
  /**
   * Gives a locator, which Playwright resolves anew at each use, so it may be asked for before the
   * field is on the page.
   */
  field: () => Locator;
  /** The call that brings its words to the box, and the press that asks for it. */
  channel: Asked;
  send: () => Promise<unknown>;
  /** What has arrived and doesn't stand in the field any more. */
  onBox?: () => unknown;
}

/**
 * Reads the box's state at once but touches the page only when a desk's functions are called.
 * Steps shared by several desks come first, the desks by name after them.
 */
export function desksOf({ page, box }: { page: Page; box: TestBox }): Record<string, Desk> {
  // Hidden elements of the same name are filtered out, and `exact` keeps "Routines" from matching
  // "Open Routines".
  const button = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true });
  const input = (name: string) =>
    page.getByRole('textbox', { name, exact: true }).filter({ visible: true }).first();
  /** As by keyboard. */
  const pressOn = (target: Locator) =>
    target.evaluate(
      (element: HTMLElement) => {
        // Focus and click happen inside the page, so Playwright waits for the element to exist but
        // doesn't check that it is uncovered or holds still.
        element.focus();
        element.click();
      },
      undefined,
      { timeout: 8000 },
    );
  const press = (name: string) => pressOn(button(name).first());
  const enter = () => page.keyboard.press('Enter');
  const openRoutine = async () => {
    await press('Open Routines');
    // `isVisible` answers at once without waiting, so this extra press is made just when the
    // button already shows.
    if (await button('Routines').isVisible()) await press('Routines');
    await pressOn(
      page.getByRole('region', { name: 'Your routines' }).getByRole('button', { name: /Sweep/ }).first(),
    );
  };
  const openReview = async () => {
    await page.keyboard.press('Control+k');
    await pressOn(page.getByRole('button', { name: /^Inbox/ }));
    await press('Open review');
  };
  const openCto = async () => {
    await press('Open the CTO overview');
    // The overview may come up on an inner view with one of two back buttons. Waiting for any of
    // the three matters, as the loop's own look doesn't wait; `first` is needed because several
    // may match at once.
    const back = button('Back to the CTO overview').or(button('Back to the conversation'));
    await button('Dashboard').or(back).first().waitFor({ timeout: 8000 });
    // Goes back one view at a time until the dashboard button shows. If no back button is left
    // either, the press times out after 8 seconds and ends the loop with an error.
    while (!(await button('Dashboard').isVisible())) await pressOn(back.first());
  };
  const { forge, ctoDesk } = box.state;
  // The box needs at least one pull before this function is called; `onBox` of the comment and the
  // reply read this same object later.
  const pull = forge.pulls[0]!;
  // Counts from zero, so this is the second visible line that can be commented on.
  const line = page.getByRole('group', { name: 'Comment on this line' }).filter({ visible: true }).nth(1);
  return {
    'a new routine': {
      open: async () => {
        await press('Open Routines');
        if (await button('Routines').isVisible()) await press('Routines');
        await press('New routine');
      },
      field: () => input('What should it do each time?'),
      channel: 'routines:create',
      // Presses nothing: this desk has no step between the writing and its call.
      send: async () => {},
    },
    'a routine': {
      open: async () => {
        await openRoutine();
        await press('Edit');
      },
      field: () => input('What should it do each time?'),
      channel: 'routines:update',
      // Looks inside the dialog, so a Save button elsewhere on the page isn't taken.
      send: () => pressOn(page.getByRole('dialog').getByRole('button', { name: 'Save', exact: true })),
    },
    'its memory': {
      open: async () => {
        await openRoutine();
        await button('Edit memory').waitFor({ timeout: 8000 });
        // The wait above shows that the routine has been drawn; after it, a memory field that is
        // already open is left as it is.
        if (!(await input('Memory').isVisible())) await press('Edit memory');
      },
      field: () => input('Memory'),
      channel: 'routines:memory-set',
      send: () => press('Save'),
    },
    'a comment': {
      open: async () => {
        await openReview();
        await line.press('Enter', { timeout: 8000 });
      },
      field: () => input('Comment on this line…'),
      channel: 'forge:draft-comment',
      send: enter,
      onBox: () => pull.draft,
    },
    'a reply': {
      open: async () => {
        await openReview();
        await line.waitFor({ timeout: 8000 });
        // With several threads in view, the last visible Reply button is taken.
        if (!(await input('Reply…').isVisible())) await pressOn(button('Reply').last());
      },
      field: () => input('Reply…'),
      channel: 'forge:thread-reply',
      send: enter,
      onBox: () => pull.threads,
    },
    'the CTO': {
      open: openCto,
      field: () => page.getByLabel('Message the CTO').filter({ visible: true }),
      channel: 'cto:conversation-submit',
      send: enter,
      onBox: () => ctoDesk.submissions.filter(({ status }) => status !== 'cancelled'),
    },
    'house rules': {
      open: async () => {
        await openCto();
        await press('Dashboard');
        await press('Open CTO settings & health');
      },
      field: () => page.getByLabel('CTO house rules').filter({ visible: true }),
      channel: 'config:update',
      // Tab moves the focus out of the field; no button is pressed for the house rules.
      send: () => page.keyboard.press('Tab'),
    },
  };
}
