/*
 * Checks which wider secret each one replaces, how many chats replace it in turn, and how chats
 * are ordered and labelled. Secrets are written as short words and parsed into records of one key,
 * so that only scope and owner differ.
 */
import { expect, test } from 'vitest';
import { projectWindow } from '../../../test/support/projects.ts';
import type { SecretMeta, SecretSessionInfo } from '../../shared/box-services.ts';
import type { Project } from '../../shared/workspace.ts';
import { computeOverrides, groupSecrets, overriddenInCount } from './groups.ts';

const projects: Project[] = [
  { tmuxSession: 'A', defaultCwd: '/a', windows: [{ ...projectWindow(0, 'in-a'), name: 'chat' }] },
  { tmuxSession: 'b', defaultCwd: '/b', windows: [projectWindow(0, 'in-b')] },
];

/** "shared", "project:A" or "session:in-a", all of one name. */
const parse = (text: string): SecretMeta[] =>
  text.split(' ').map(id => {
    const [scope, owner] = id.split(':') as [SecretMeta['scope'], string];
    return { id, key: 'KEY', scope, [scope === 'project' ? 'project' : 'sessionID']: owner };
  });

// In the first row in-a lies in project A, so its secret replaces the project's, and that one the
// shared. The shared one still counts 1, since only chats are counted.
test.each([
  ['shared project:A session:in-a', '-/1 shared/1 project/0'],
  ['shared project:A session:gone', '-/1 shared/0 shared/0'],
  ['project:A session:in-b', '-/0 -/0'],
])('of %s each replaces, and is replaced so often: %s', (text, told) => {
  const secrets = parse(text);
  const overrides = computeOverrides(secrets, projects);
  const tell = (secret: SecretMeta) =>
    `${overrides.get(secret.id) ?? '-'}/${overriddenInCount(secrets, secret, projects)}`;
  expect(secrets.map(tell).join(' ')).toBe(told);
});

test('chats with a window come first, then those that the box has found, then the rest by id', () => {
  // "constructor" is also a property of every plain object, so it would trip a lookup that used
  // one as a map.
  const secrets = parse('session:z-15-characters session:constructor session:cto session:in-a');
  const info = new Map<string, SecretSessionInfo>([
    ['cto', { state: 'found', title: 'CTO' }],
    ['z-15-characters', { state: 'missing' }],
  ]);
  const told = (known: Project[]) =>
    groupSecrets(secrets, known, info).sessions.map(({ kind, label }) => `${kind} ${label}`);
  expect(told(projects)).toEqual([
    'window A / chat',
    'found CTO',
    'unknown constructor',
    'missing z-15-cha…ters',
  ]);
  // Without projects even a found chat counts as unknown and loses its title.
  expect(told([])).toContain('unknown cto');
});
