/*
 * Checks the demo API through its public object, built once for the "full" state and shared by the
 * tests. They cover the fallbacks for members without an answer of their own, the lookup of
 * messages across sessions, and the lifetimes of the pages.
 */
import { expect, test } from 'vitest';
import type { WindowApi } from '../../shared/api.ts';
import { createDemoApi } from './demo-api.ts';
import { demoActiveSessionId } from './fixtures/workspace.ts';

const api = createDemoApi('full') as WindowApi;

test('it has every member, and can be awaited all the same', async () => {
  expect(await Promise.resolve(api)).toBe(api);
  expect('webhookList' in api).toBe(true);
  expect(await api.webhookList('any')).toBeNull();
  expect(api.onUpgrade(() => expect.unreachable())).toBeTypeOf('function');
});

test('only the opening chat has a transcript, but its messages are found under any session', async () => {
  expect(await api.opencodeMessages(demoActiveSessionId)).toHaveLength(5);
  expect(await api.opencodeMessages('other')).toEqual([]);
  expect((await api.opencodeMessage('other', 'msg_a1'))?.parts).toHaveLength(7);
});

test('of its three pages one has expired', async () => {
  // Hours are rounded up. A page that expired less than an hour ago gives -0, which toEqual tells
  // apart from 0, so `|| 0` evens it out.
  const hoursLeft = (await api.servePageList()).map(({ subdomain, expiresAt }) => [
    subdomain,
    Math.ceil((Number(expiresAt) - Date.now()) / 3_600_000) || 0,
  ]);
  expect(Object.fromEntries(hoursLeft)).toEqual({
    'artifacts-panel': 23,
    'composer-v2': 2,
    'sidebar-density': 0,
  });
});
