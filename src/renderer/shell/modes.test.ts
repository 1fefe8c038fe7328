/*
 * Checks which visited chats stay mounted, and in what order, as windows vanish and sessions come
 * to the front.
 */
import { expect, test } from 'vitest';
import type { Project } from '../../shared/workspace.ts';
import { keepVisited } from './modes.ts';

/** "s1 s2 -": windows from 0 on, each with its chat session; "-" is a bare terminal. */
const project = (tmuxSession: string, sessions: string): Project => ({
  tmuxSession,
  defaultCwd: '~',
  windows: sessions.split(' ').map((id, index) => ({
    index,
    name: id,
    active: index === 0,
    paneCurrentPath: '/src',
    opencodeSessionId: id === '-' ? null : id,
  })),
});

test.each([
  ['a b', 'b', 'a b'],
  ['a b', 'c', 'a b c'],
  ['a gone b', 'a', 'a b'],
  ['a gone', 'gone', 'a gone'],
  ['a', '', 'a'],
])('of the visited %s with %s active, %s stay', (visited, active, kept) => {
  // Only a, b and c have windows; "-" gives a null id. So "gone" stays just while it is the active
  // one.
  const projects = [project('one', 'a b'), project('two', 'c -')];
  expect(keepVisited(visited.split(' '), projects, active ? [active] : []).join(' ')).toBe(kept);
});
