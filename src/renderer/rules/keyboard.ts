/** Where keys lead: in menus, in the composer's history, out of the terminal. */

/** The next highlighted row of a menu, around both its ends. -1 is none. */
export function moveMenuHighlight(index: number, direction: number, length: number): number {
  if (length <= 0) return -1;
  if (index < 0) return direction > 0 ? 0 : length - 1;
  return (index + direction + length) % length;
}

/** Which of the input's rows, as they are wrapped, the caret is in. */
export interface CaretRows {
  atFirstRow: boolean;
  atLastRow: boolean;
}

export const arrowUpNavigatesHistory = ({ atFirstRow }: CaretRows): boolean => atFirstRow;
export const arrowDownNavigatesHistory = ({ atLastRow }: CaretRows): boolean => atLastRow;

export type KeyPress = Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>;

/** On macOS Cmd+B is the page's; elsewhere Ctrl+B belongs to the program in the terminal. */
export const terminalPassesSidebarKey = (press: KeyPress, isMac: boolean): boolean =>
  isMac &&
  press.metaKey &&
  !press.ctrlKey &&
  !press.altKey &&
  !press.shiftKey &&
  press.key.toLowerCase() === 'b';
