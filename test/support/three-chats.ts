/** A project with three chats, a pull request and a routine: for whoever writes in several places. */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { routine } from '../../src/renderer/demo/routines/fixtures.ts';
import { addProject } from '../box/fixtures.ts';
import { onTheForge } from '../box/forge-fixture.ts';
import { startPaired } from './paired.ts';

export const CHATS = ['Billing', 'Newsletter', 'Key rotation'];

export const startChats = () =>
  startPaired(agents => {
    addProject(agents, 'infra', 'main', CHATS);
    onTheForge(agents.core);
    const { projects, routines } = agents.core.state;
    const directory = projects[0]!.defaultCwd;
    const sweep = { id: 'sweep', name: 'Sweep', cron: '0 6 * * *', directory, projectName: 'infra' };
    routines.routines.push(routine(sweep));
  });

/** Its row may move away under the pointer: then another chat opens, and its user tries again. */
export async function openChat(page: Page, name: string) {
  const title = page.getByTitle(`infra / ${name}`).filter({ visible: true });
  const tryIt = async () => {
    await page.getByRole('treeitem', { name }).first().click();
    return title.waitFor({ timeout: 3000 }).then(
      () => true,
      () => false,
    );
  };
  await expect.poll(tryIt).toBe(true);
}
