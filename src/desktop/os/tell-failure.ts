/** Tells somebody who clicked in a menu why no window comes. */
import type { Command, Run } from './command.ts';

const TITLE = "Brelo couldn't start";

const TELL_ON_WINDOWS = `
Add-Type -AssemblyName System.Windows.Forms
[System.Windows.Forms.MessageBox]::Show($env:BRELO_MESSAGE, $env:BRELO_TITLE)`;

/** The best one first. A desktop has one of them at least; a notification is easily missed. */
function commandsFor(platform: string, message: string): Command[] {
  if (platform === 'win32') return [['powershell', '-NoProfile', '-STA', '-Command', TELL_ON_WINDOWS]];
  if (platform === 'darwin') {
    const script = 'on run words\ndisplay alert (item 1 of words) message (item 2 of words)\nend run';
    return [['osascript', '-e', script, TITLE, message]];
  }
  const notify = ['org.freedesktop.Notifications', '/org/freedesktop/Notifications'] as const;
  return [
    ['zenity', '--error', '--no-markup', `--title=${TITLE}`, `--text=${message}`],
    ['kdialog', '--title', TITLE, '--error', message],
    ['notify-send', '--urgency=critical', TITLE, message],
    [
      'gdbus',
      ...['call', '--session', '--dest', notify[0], '--object-path', notify[1]],
      ...['--method', `${notify[0]}.Notify`, 'Brelo', '0', '', TITLE, message, '[]', '{}', '0'],
    ],
    ['xmessage', '-center', `${TITLE}\n\n${message}`],
  ];
}

/** Settles when one of the system's programs has told it, or none can. */
export async function tellFailure(platform: string, message: string, run: Run): Promise<void> {
  for (const command of commandsFor(platform, message)) {
    try {
      await run(command, { BRELO_TITLE: TITLE, BRELO_MESSAGE: message });
      return;
    } catch (error) {
      // A dialog that was closed by its frame has been read.
      if ((error as { code?: unknown }).code === 1 && /zenity|kdialog/.test(command[0])) return;
    }
  }
}
