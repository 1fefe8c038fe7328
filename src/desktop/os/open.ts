/** Opens addresses and shows files in the user's own programs. */
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { openableUrlOrNull } from '../../shared/outgoing-links.ts';
import type { Command } from './command.ts';

export function openCommand(platform: string, address: string): Command {
  const url = openableUrlOrNull(address);
  if (url === null) throw new Error('Only web and mail addresses can be opened.');
  if (platform === 'darwin') return ['open', url];
  if (platform === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler', url];
  return ['xdg-open', url];
}

/** The ways to show a file in its folder, the best one first. */
export function revealCommands(platform: string, path: string): Command[] {
  if (platform === 'darwin') return [['open', '-R', path]];
  if (platform === 'win32') return [['explorer', `/select,${path}`]];
  // A comma would end the address: this program separates a list's entries by it.
  const file = pathToFileURL(path).href.replaceAll(',', '%2C');
  const manager = ['--dest=org.freedesktop.FileManager1', '/org/freedesktop/FileManager1'];
  const show = ['org.freedesktop.FileManager1.ShowItems', `array:string:${file}`, 'string:'];
  return [
    ['dbus-send', '--session', '--print-reply', ...manager, ...show],
    ['xdg-open', dirname(path)],
  ];
}
