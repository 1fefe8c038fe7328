/** The system's own dialog for one file. */
import type { Command, Run } from './command.ts';

const CHOOSE_ON_WINDOWS = `
Add-Type -AssemblyName System.Windows.Forms
$dialog = New-Object System.Windows.Forms.OpenFileDialog
$dialog.InitialDirectory = $env:BRELO_START_FOLDER
if ($dialog.ShowDialog() -eq 'OK') { [Console]::Out.Write($dialog.FileName) }`;

const CHOOSE_ON_MACOS = `on run folder
  return POSIX path of (choose file default location POSIX file (item 1 of folder))
end run`;

function dialogCommand(platform: string, folder: string): Command {
  if (platform === 'darwin') return ['osascript', '-e', CHOOSE_ON_MACOS, folder];
  if (platform === 'win32') return ['powershell', '-NoProfile', '-STA', '-Command', CHOOSE_ON_WINDOWS];
  return ['zenity', '--file-selection', `--filename=${folder}/`];
}

/** Null when the user chose nothing. Fails where the system has no such program. */
export async function chooseFile(platform: string, folder: string, run: Run): Promise<string | null> {
  try {
    const output = await run(dialogCommand(platform, folder), { BRELO_START_FOLDER: folder });
    return output.replace(/\r?\n$/, '') || null;
  } catch (error) {
    // These programs end with 1 when the user cancels.
    if ((error as { code?: unknown }).code === 1) return null;
    throw error;
  }
}
