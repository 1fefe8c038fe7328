/*
 * Holds isBrowserKey against lists of chords written as text. Each row names the rules that differ
 * from the default, the expected verdict and the chords, which press turns into the few event
 * fields that the function reads.
 */
import { expect, test } from 'vitest';
import { isBrowserKey } from './browser-keys.ts';

/** As in "Ctrl+Shift+C"; the key's place follows a slash. */
function press(chord: string) {
  const parts = chord.split('+');
  // "Ctrl+к/KeyR" gives the key "к" and the code "KeyR"; without a slash the code stays empty, and
  // the key alone decides.
  const [key = '', code = ''] = parts.pop()!.split('/');
  const has = (name: string) => parts.includes(name);
  const held = { ctrlKey: has('Ctrl'), altKey: has('Alt'), metaKey: has('Cmd'), shiftKey: has('Shift') };
  return { key, code, ...held, getModifierState: has };
}

test.each([
  [{}, true, 'F1 F5 F12 Shift+F5 Ctrl+r Ctrl+w Ctrl+Shift+C Ctrl+Shift+I Ctrl+Shift+A Ctrl+Shift+Delete'],
  [{}, true, 'Alt+ArrowLeft Shift+Escape BrowserBack Ctrl+к/KeyR Ctrl+Tab'],
  [{}, false, 'a Shift+A Escape Tab F11 Shift+F10 Ctrl+c Ctrl+с/KeyC Ctrl+Shift+V Ctrl+Shift+ArrowLeft'],
  [{}, false, 'Ctrl+Delete Ctrl+Enter Ctrl+= Ctrl+- Ctrl+à/Digit0 Ctrl+Alt+AltGraph+@'],
  [{ mac: true }, true, 'Cmd+r Cmd+w Cmd+Alt+ˆ/KeyI Cmd+Shift+C'],
  [{ mac: true }, false, 'Cmd+c Cmd+q Cmd+h Cmd+m Alt+ArrowLeft Alt+é Ctrl+e Ctrl+Cmd+f'],
  [{ devTools: true }, false, 'F12 Ctrl+Shift+I'],
  [{ devTools: true }, true, 'F5'],
])('under %j held back is %s for %s', (rules, held, chords) => {
  const isWrong = (chord: string) =>
    isBrowserKey(press(chord), { mac: false, devTools: false, ...rules }) !== held;
  // Comparing the chords that went wrong with an empty list makes a failure name them.
  expect(chords.split(' ').filter(isWrong)).toEqual([]);
});
