/*
 * Runs three boxes, reads their sessions and jobs, and passes the result to the page as `BOXES`,
 * so the page itself needs no box.
 */
import { type Fixture, startBox } from '../../box/box.ts';
import { BoxClient } from '../../box/client.ts';
import { askingForYou, workday } from '../../box/fixtures.ts';
import { pageConfig } from '../config.ts';
import { everyTool } from './every-tool.ts';

async function readBox(fixture: Fixture) {
  const box = await startBox({ fixture });
  const client = new BoxClient(box.pair());
  // Sessions with a parent are left out; the page shows top-level ones.
  const shown = [...box.state.sessions.values()].filter(({ parentId }) => !parentId);
  const sessions = shown.map(async ({ id, title }) => ({
    title,
    messages: await client.call('opencode:messages', id, { limit: 1000, view: true }),
  }));
  const read = { sessions: await Promise.all(sessions), jobs: await client.call('delegate:list') };
  // Stops only after every call has been answered.
  await box.stop();
  return read;
}

/** The transcript's tool calls. */
export default async () =>
  pageConfig('tools', { BOXES: await Promise.all([everyTool, workday, askingForYou].map(readBox)) });
