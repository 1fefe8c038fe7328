/** What the system's own programs are asked to do, on the systems that no test runs on, too. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Command } from './command.ts';
import { chooseFile } from './dialog.ts';
import { systemFolders } from './folders.ts';
import { openCommand, revealCommands } from './open.ts';
import { desktopEntry, registerUrlScheme, registryCommands } from './scheme.ts';

// The expected address is the parsed form, not the typed one: the space becomes %20 and a bare
// host gains its slash. `$(id)` and `&` stay as they are, inside a single argument of the command.
test.each([
  ['linux', 'https://example.com/a b?x=$(id)&y', ['xdg-open', 'https://example.com/a%20b?x=$(id)&y']],
  ['darwin', 'mailto:me@example.com', ['open', 'mailto:me@example.com']],
  ['win32', 'https://example.com', ['rundll32', 'url.dll,FileProtocolHandler', 'https://example.com/']],
])('%s opens %s', (platform, address, command) => {
  expect(openCommand(platform, address)).toEqual(command);
});

// A leading dash would reach the opener as an option, and an empty text is no address, so both get
// the same refusal as a foreign scheme. The error comes while the command is built, before there
// is anything to run.
test.each(['file:///etc/passwd', 'smb://host/share', 'javascript:alert(1)', '-version', ''])(
  'no system opens "%s"',
  address => expect(() => openCommand('linux', address)).toThrow('Only web and mail'),
);

// In the `array:string:` notation a comma parts two items, so one left unescaped in the file name
// would cut the path in two. The folder is the second choice, and it loses sight of the file
// itself.
test('shows a file in its folder', () => {
  const [manager, folder] = revealCommands('linux', '/home/me/a, b.txt');
  expect(manager).toContain('array:string:file:///home/me/a%2C%20b.txt');
  expect(folder).toEqual(['xdg-open', '/home/me']);
  expect(revealCommands('darwin', '/a')).toEqual([['open', '-R', '/a']]);
});

// A numeric code is the exit of a dialog that did run, so 1 means cancelled and gives null. ENOENT
// means that the program isn't there, which must not pass for a cancel. The newline that ends the
// dialog's output is no part of the path.
test('a file dialog gives a path, nothing when it is cancelled, and fails where there is none', async () => {
  const ended = (code: unknown) => Promise.reject(Object.assign(new Error('ended'), { code }));
  const choose = (run: () => Promise<string>) => chooseFile('linux', '/home/me/.ssh', run);
  expect(await choose(async () => '/home/me/a key\n')).toBe('/home/me/a key');
  expect(await choose(() => ended(1))).toBeNull();
  await expect(choose(() => ended('ENOENT'))).rejects.toThrow();
});

test.each([
  ['linux', {}, '/me/.local/share'],
  ['linux', { XDG_DATA_HOME: '/data' }, '/data'],
  ['darwin', { XDG_DATA_HOME: '/data' }, '/me/Library/Application Support'],
  ['win32', { APPDATA: 'D:\\Roaming', LOCALAPPDATA: 'D:\\Local' }, 'D:\\Local'],
])('on %s with %j releases lie below %s', (platform, env, data) => {
  expect(systemFolders(platform, '/me', env).data).toBe(data);
});

const handler = {
  scheme: 'brelo',
  appName: 'Brelo UI',
  name: 'brelo',
  icon: '/opt/icon.svg',
  command: ['/opt/my node', '/a$b/100%.js'] as Command,
};

// In the desktop entry `%` is doubled first, then `$` gets a backslash, and that backslash is
// doubled again: `/a$b/100%.js` ends as two backslashes before the `$` and `100%%`. The registry
// takes the same path unchanged between quotes.
test('links of our scheme start this program, whatever its path holds', () => {
  expect(desktopEntry(handler)).toContain('\nExec="/opt/my node" "/a\\\\$b/100%%.js" %u\n');
  expect(registryCommands(handler).at(-1)).toContain('"/opt/my node" "/a$b/100%.js" "%1"');
});

// Three calls ask twice. The first fails and leaves an entry with the marker line, which differs
// from the wanted text, so the second asks again and writes the plain entry. The third finds that
// one and returns early.
test('Linux is asked to take our scheme until it has done so', async () => {
  const entries = mkdtempSync(join(tmpdir(), 'brelo-scheme-'));
  const asked: Command[] = [];
  const run = async (command: Command) => {
    asked.push(command);
    if (asked.length === 1) throw new Error('no such program');
    return '';
  };
  const register = () => registerUrlScheme(handler, { platform: 'linux', entries, choices: entries, run });
  await expect(register()).rejects.toThrow('no such program');
  await register();
  await register();
  expect(asked).toEqual(Array(2).fill(['xdg-mime', 'default', 'brelo.desktop', 'x-scheme-handler/brelo']));
  rmSync(entries, { recursive: true });
});
