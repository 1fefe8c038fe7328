/*
 * Compares two lists of projects written as short texts and checks what windowChanges tells of
 * each window. Both texts are built into projects, and every change is turned back into text, so a
 * case reads as before, after and told. An empty told means that no change was reported. The cases
 * pass no earlier sessions, so only the two lists decide.
 */
import { expect, test } from 'vitest';
import { projectWindow } from '../../../test/support/projects.ts';
import type { Project } from '../../shared/workspace.ts';
import { windowPinId } from './place.ts';
import { windowChanges } from './window-changes.ts';

/** "app 0a 2b! 3": a project with two chats and a bare terminal, each with its number. One with "!" has another name. */
const list = (text: string): Project[] =>
  text
    .split(', ')
    .filter(Boolean)
    .map(project => {
      // "2b!" becomes window 2 with session "b" and the name "another"; a bare "3" has null for
      // its session. An empty text was filtered out before, which leaves a list without projects.
      const [name = '', ...windows] = project.split(' ');
      return {
        tmuxSession: name,
        defaultCwd: '/src',
        windows: windows.map(each =>
          projectWindow(Number.parseInt(each, 10), each.replace(/\d+|!/g, '') || null, {
            name: each.endsWith('!') ? 'another' : 'same',
          }),
        ),
      };
    });

test.each([
  ['nothing', 'app 0a 1b', 'app 0a 1b 2c', ''],
  ['an end', 'app 0a 1b', 'app 0a', '1b: gone'],
  ['numbers that close up', 'app 0a 1b 2c 3', 'app 0a 1c 2', '1b: gone, 2c: app/1c, 3: gone'],
  ['a cleared session', 'app 0a 1b', 'app 0a 1x', '1b: app/1x'],
  ['another chat under its number', 'app 0a 1b', 'app 0a 1x!', '1b: gone'],
  ['a terminal that runs something else', 'app 0a 1', 'app 0a 1!', ''],
  ['a new name', 'app 0a 1, web 0b', 'web 0b, shop 0a 1', '0a: shop/0a, 1: shop/1'],
  ['a new name for terminals alone', 'app 0 1, web 0b', 'shop 0 1, web 0b', '0: shop/0, 1: shop/1'],
  ['a new name and a cleared session', 'app 0a 1b', 'shop 0a 1x', '0a: shop/0a, 1b: shop/1x'],
  ['the old name for another project', 'app 0a', 'shop 0a, app 0x', '0a: shop/0a'],
  ['two that changed places', 'app 0a 1b', 'app 0b 1a', '0a: app/1a, 1b: app/0b'],
  ['one session in two windows', 'app 0a 1a', 'app 1a', '0a: app/1a'],
  ['a chat whose session the box can’t tell', 'app 0a', 'app 0', '0a: app/0'],
  ['the last project', 'app 0a', '', '0a: gone'],
])('%s', (_, before, after, told) => {
  // Both lists are built anew, so no project is skipped as the same object. "1b: app/1x" says that
  // window 1 with session b is now at app/1 and shows x.
  const changes = windowChanges(list(before), list(after)).map(
    ({ from, to, session, successor }) =>
      `${from.window}${session ?? ''}: ${to ? windowPinId(to) + (successor ?? '') : 'gone'}`,
  );
  expect(changes.join(', ')).toBe(told);
});
