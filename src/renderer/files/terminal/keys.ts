/** The keys that are the terminal's own, and not its program's. */
import { type KeyPress, terminalPassesSidebarKey } from '../../rules/keyboard.ts';

type Shortcut = 'copy' | 'paste' | 'find' | 'clear';

const SHORTCUTS = new Map<string, Shortcut>([
  ['c', 'copy'],
  ['v', 'paste'],
  ['f', 'find'],
  ['k', 'clear'],
]);

/** Plain Ctrl belongs to the program, so without a Cmd key the shortcuts take Shift too. */
function terminalShortcut({ key, metaKey, ctrlKey, altKey, shiftKey }: KeyPress, isMac: boolean) {
  const held = isMac ? metaKey && !ctrlKey && !shiftKey : ctrlKey && shiftKey && !metaKey;
  return held && !altKey ? SHORTCUTS.get(key.toLowerCase()) : undefined;
}

/** Nothing for a key that goes to the program. */
export function terminalKeyAction(
  press: KeyPress,
  isMac: boolean,
  hasSelection: boolean,
): Shortcut | 'new-line' | 'leave-to-page' | undefined {
  const { key, metaKey, ctrlKey, altKey, shiftKey } = press;
  if (key === 'Enter' && shiftKey && !metaKey && !ctrlKey && !altKey) return 'new-line';
  if (terminalPassesSidebarKey(press, isMac)) return 'leave-to-page';
  const shortcut = terminalShortcut(press, isMac);
  return shortcut === 'copy' && !hasSelection ? undefined : shortcut;
}
