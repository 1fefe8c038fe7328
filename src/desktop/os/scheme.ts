/** Makes the system hand links of our own scheme to this program. On Linux the same entry is its name and icon. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Command, Run } from './command.ts';

export interface SchemeHandler {
  scheme: string;
  appName: string;
  /** Of the desktop entry, and the class of our windows: by it a dock finds the one for the other. */
  name: string;
  /** A file. */
  icon: string;
  /** What starts this program; the link is added to it. */
  command: Command;
}

/** Quoted only where it must be: the simplest openers take quotes for a part of the name. */
function entryWord(word: string): string {
  const text = word.replaceAll('%', '%%');
  if (/^[\w%+,./:=@-]+$/.test(text)) return text;
  return `"${text.replace(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\')}"`;
}

export const desktopEntry = ({
  scheme,
  appName,
  name,
  icon,
  command,
}: SchemeHandler): string => `[Desktop Entry]
Type=Application
Name=${appName}
Comment=Drive and watch the coding agents on your box
Icon=${icon.replaceAll('\\', '\\\\')}
Exec=${command.map(entryWord).join(' ')} %u
MimeType=x-scheme-handler/${scheme};
Categories=Development;
StartupWMClass=${name}
`;

export function registryCommands({ scheme, appName, command }: SchemeHandler): Command[] {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const start = [...command, '%1'].map(part => `"${part}"`).join(' ');
  return [
    ['reg', 'add', key, '/ve', '/d', `URL:${appName}`, '/f'],
    ['reg', 'add', key, '/v', 'URL Protocol', '/d', '', '/f'],
    ['reg', 'add', `${key}\\shell\\open\\command`, '/ve', '/d', start, '/f'],
  ];
}

export interface SchemeSystem {
  platform: string;
  /** Where a Linux desktop looks for the user's own entries. */
  entries: string;
  /** Where it keeps which entry opens what. */
  choices: string;
  run: Run;
}

/** On macOS only an application's bundle can say this. */
export async function registerUrlScheme(handler: SchemeHandler, system: SchemeSystem): Promise<void> {
  const { platform, entries, run } = system;
  if (platform === 'win32') for (const command of registryCommands(handler)) await run(command);
  if (platform !== 'linux') return;
  const name = `${handler.name}.desktop`;
  const path = join(entries, name);
  const entry = desktopEntry(handler);
  if (readIfThere(path) === entry) return;
  mkdirSync(entries, { recursive: true });
  // With this line it isn't the wanted entry yet, so a start after a failure tries again.
  writeFileSync(path, `${entry}# Not registered yet\n`);
  // It fails where the folder for the user's choices isn't there yet.
  mkdirSync(system.choices, { recursive: true });
  await run(['xdg-mime', 'default', name, `x-scheme-handler/${handler.scheme}`]);
  writeFileSync(path, entry);
}

function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return undefined;
  }
}
