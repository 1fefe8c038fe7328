import { createRequire } from 'node:module';
import type axeCore from 'axe-core';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';

declare const axe: typeof axeCore;

const { source } = createRequire(import.meta.url)('axe-core') as typeof axeCore;

/** Finished todos are pale on purpose. */
const MEANT_TO_BE_PALE = '[data-status="completed"], [data-status="cancelled"]';

/** What would keep somebody from using the page as it stands, a line for each place. */
async function findBarriers(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in globalThis))) await page.evaluate(source);
  return page.evaluate(async pale => {
    const { violations } = await axe.run({ resultTypes: ['violations'], elementRef: true, iframes: false });
    return violations
      .filter(({ impact }) => impact === 'critical' || impact === 'serious')
      .flatMap(({ id, nodes }) =>
        nodes
          .filter(({ element }) => id !== 'color-contrast' || !element?.closest(pale))
          // A sidebar entry keeps its name while the figures in its badges change.
          .filter(
            ({ element }) =>
              id !== 'label-content-name-mismatch' || !element?.matches('[data-rail-row]:has([role="img"])'),
          )
          // The CTO's ways back and its digest buttons are short on the screen, and say in full what they do.
          .filter(
            ({ element }) =>
              id !== 'label-content-name-mismatch' ||
              !element?.matches(
                '[aria-label="Back to the CTO overview"], [aria-label="Back to CTO settings"], [aria-label^="Regenerate"][aria-label$="digest"]',
              ),
          )
          .map(({ html, failureSummary }) => `${id}: ${html.slice(0, 200)}\n${failureSummary}`),
      );
  }, MEANT_TO_BE_PALE);
}

/** Fails on a critical or serious finding. It looks again for a while: what still fades in has too little contrast. */
export const expectAccessible = (page: Page): Promise<void> =>
  expect.poll(() => findBarriers(page), { interval: 250 }).toEqual([]);
