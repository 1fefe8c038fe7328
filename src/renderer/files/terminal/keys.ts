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
  press: KeyPress & Partial<Pick<KeyboardEvent, 'code'>>,
  isMac: boolean,
  { hasSelection = false, runsAgent = false },
): Shortcut | 'new-line' | 'caret' | 'leave-to-page' | undefined {
  const { key, code = '', metaKey, ctrlKey, altKey, shiftKey } = press;
  // To any other program it is Escape and Enter: an editor would leave its writing.
  if (runsAgent && key === 'Enter' && shiftKey && !metaKey && !ctrlKey && !altKey) return 'new-line';
  if (terminalPassesSidebarKey(press, isMac)) return 'leave-to-page';
  // They step from session to session, and would end at the first terminal on their way.
  if ((ctrlKey || metaKey) && altKey && !shiftKey && /^Arrow(Up|Down)$/.test(key)) return 'leave-to-page';
  if (ctrlKey && !metaKey && !altKey) {
    // They lead to sessions. The widget would make signs of them that end a program, and goes by their place.
    if (!shiftKey && (/^[1-9]$/.test(key) || /^Digit[1-9]$/.test(code))) return 'leave-to-page';
    // The widget knows this one as Ctrl+6 only.
    if (key === '^') return 'caret';
  }
  // The way out by keyboard.
  if (ctrlKey && key === 'F6') return 'leave-to-page';
  const shortcut = terminalShortcut(press, isMac);
  return shortcut === 'copy' && !hasSelection ? undefined : shortcut;
}

/** What a program gets for a pasted text. One that asked for brackets acts on nothing within them. */
export function pastedKeys(text: string, isBracketed: boolean): string {
  const keys = text.replace(/\r?\n/g, '\r');
  // The text itself could hold the closing bracket.
  return text && isBracketed ? `\x1b[200~${keys.replaceAll('\x1b', '␛')}\x1b[201~` : keys;
}
