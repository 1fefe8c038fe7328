/** What a key does in the composer's field. */
import { arrowDownNavigatesHistory, arrowUpNavigatesHistory, type CaretRows } from '../rules/keyboard.ts';

export type ComposerKeyAction =
  | 'toggle-plan'
  | 'next-row'
  | 'previous-row'
  | 'apply-row'
  | 'close-typeahead'
  | 'submit'
  | 'submit-after-turn'
  | 'pop-pending'
  | 'history-back'
  | 'history-forward'
  | 'abort';

export interface KeySituation {
  planAvailable: boolean;
  /** The list shows at least one row. */
  typeaheadOpen: boolean;
  typeaheadExactMatch: boolean;
  afterTurnAvailable: boolean;
  running: boolean;
  blank: boolean;
  /** Measured only when an arrow asks for it. Null when that isn't possible. */
  caretRows: () => CaretRows | null;
}

export type ComposerKeyPress = Pick<
  KeyboardEvent,
  'key' | 'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey' | 'isComposing' | 'keyCode'
> & { repeat?: boolean };

/** While an input method puts a word together, its keys are its own. One that ends the word comes with code 229. */
const belongsToInputMethod = ({ isComposing, keyCode }: ComposerKeyPress): boolean =>
  isComposing || keyCode === 229;

function typeaheadAction(press: ComposerKeyPress, exactMatch: boolean): ComposerKeyAction | null {
  const { key, shiftKey, altKey } = press;
  if (shiftKey || (altKey && key !== 'Enter')) return null;
  switch (key) {
    case 'ArrowDown':
      return 'next-row';
    case 'ArrowUp':
      return 'previous-row';
    case 'Tab':
      return 'apply-row';
    case 'Enter':
      return exactMatch ? 'submit' : 'apply-row';
    case 'Escape':
      return 'close-typeahead';
    default:
      return null;
  }
}

/** Null leaves the key to the field. */
export function composerKeyAction(
  press: ComposerKeyPress,
  situation: KeySituation,
): ComposerKeyAction | null {
  if (belongsToInputMethod(press) || press.ctrlKey || press.metaKey) return null;
  const { key, shiftKey, altKey } = press;
  const { running, caretRows } = situation;
  if (key === 'Tab' && shiftKey) return situation.planAvailable ? 'toggle-plan' : null;
  const inList = situation.typeaheadOpen && typeaheadAction(press, situation.typeaheadExactMatch);
  if (inList) return inList;
  if (altKey) {
    return key === 'Enter' && !shiftKey && situation.afterTurnAvailable ? 'submit-after-turn' : null;
  }
  // One that is still down was meant for what it has closed.
  if (key === 'Escape') return running && !press.repeat ? 'abort' : null;
  if (shiftKey) return null;
  switch (key) {
    case 'Enter':
      return 'submit';
    case 'ArrowUp': {
      const rows = caretRows();
      if (rows && !arrowUpNavigatesHistory(rows)) return null;
      return running && situation.blank ? 'pop-pending' : 'history-back';
    }
    case 'ArrowDown': {
      const rows = caretRows();
      return rows && !arrowDownNavigatesHistory(rows) ? null : 'history-forward';
    }
    default:
      return null;
  }
}
