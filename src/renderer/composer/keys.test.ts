/*
 * Drives composerKeyAction from a table whose rows name a situation, a key combination and the
 * expected action, with null where the key is left to the field. A press is built from the
 * combination, and the situation's entry is laid over the defaults of an idle composer with text
 * in it. The same press is then repeated as part of an input method's work, where no action may
 * come out. A held Escape needs an extra flag, so it has a test outside the table.
 */
import { expect, test } from 'vitest';
import { composerKeyAction, type KeySituation } from './keys.ts';

const MODIFIERS = { Shift: 'shiftKey', Alt: 'altKey', Ctrl: 'ctrlKey', Cmd: 'metaKey' } as const;

const press = (keys: string) => {
  const names = keys.split('+');
  // 'Ctrl+Alt+ArrowUp' sets ctrlKey and altKey to true and leaves shiftKey and metaKey false; the
  // last name, ArrowUp, becomes the key.
  const flags = Object.entries(MODIFIERS).map(([name, flag]) => [flag, names.includes(name)]);
  return { key: names.at(-1)!, keyCode: 0, isComposing: false, ...Object.fromEntries(flags) };
};

/**
 * Each entry holds only what differs from the defaults in the test below. 'in the list' is running
 * as well, so its Escape row proves that closing the list comes before stopping the turn.
 */
const SITUATIONS: Record<string, Partial<KeySituation>> = {
  idle: {},
  running: { running: true },
  'running, blank': { running: true, blank: true },
  'in the list': { typeaheadOpen: true, running: true },
  'at a full match': { typeaheadOpen: true, typeaheadExactMatch: true },
  'in the middle row': { caretRows: () => ({ atFirstRow: false, atLastRow: false }) },
  unmeasured: { caretRows: () => null },
  'without plan agent': { planAvailable: false },
  'without queue': { afterTurnAvailable: false },
};

test.each([
  ['idle', 'Enter', 'submit'],
  ['idle', 'Shift+Enter', null],
  ['idle', 'Ctrl+Enter', null],
  ['idle', 'Alt+Enter', 'submit-after-turn'],
  ['without queue', 'Alt+Enter', null],
  ['idle', 'Escape', null],
  ['running', 'Escape', 'abort'],
  ['idle', 'ArrowUp', 'history-back'],
  ['idle', 'ArrowDown', 'history-forward'],
  ['idle', 'Shift+ArrowUp', null],
  ['idle', 'Ctrl+Alt+ArrowUp', null],
  ['running', 'ArrowUp', 'history-back'],
  ['running, blank', 'ArrowUp', 'pop-pending'],
  ['in the middle row', 'ArrowUp', null],
  ['in the middle row', 'ArrowDown', null],
  ['unmeasured', 'ArrowUp', 'history-back'],
  ['idle', 'Tab', null],
  ['idle', 'Shift+Tab', 'toggle-plan'],
  ['without plan agent', 'Shift+Tab', null],
  ['in the list', 'ArrowDown', 'next-row'],
  ['in the list', 'ArrowUp', 'previous-row'],
  ['in the list', 'Tab', 'apply-row'],
  ['in the list', 'Enter', 'apply-row'],
  ['in the list', 'Shift+Enter', null],
  ['in the list', 'Escape', 'close-typeahead'],
  ['in the list', 'Shift+Tab', 'toggle-plan'],
  ['at a full match', 'Enter', 'submit'],
  ['at a full match', 'Tab', 'apply-row'],
  ['idle', 'a', null],
])('%s: %s does %s', (name, keys, action) => {
  const situation = {
    planAvailable: true,
    typeaheadOpen: false,
    typeaheadExactMatch: false,
    afterTurnAvailable: true,
    running: false,
    blank: false,
    // As in a text of one row: the caret is on the first and the last at once, so both arrows may
    // leave for the history.
    caretRows: () => ({ atFirstRow: true, atLastRow: true }),
    ...SITUATIONS[name],
  };
  expect(composerKeyAction(press(keys), situation)).toBe(action);
  // The same keys end a word, or take it back, while an input method puts it together.
  expect(composerKeyAction({ ...press(keys), isComposing: true }, situation)).toBeNull();
  // isComposing is false here, since the code 229 must be enough by itself.
  expect(composerKeyAction({ ...press(keys), keyCode: 229 }, situation)).toBeNull();
});

test('an Escape that is still down from closing a screen stops no turn', () => {
  // Without repeat the same press would give 'abort', because the turn is running and no list is
  // open.
  const held = { ...press('Escape'), repeat: true };
  expect(composerKeyAction(held, { running: true } as KeySituation)).toBeNull();
});
