/** Which keys the browser may not act on. The page gets every key all the same. */

export interface Key {
  key: string;
  code: string;
  ctrlKey: boolean;
  altKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
  getModifierState(name: 'AltGraph'): boolean;
}

export interface KeyRules {
  mac: boolean;
  /** The page comes from a development server. */
  devTools: boolean;
}

const OF_THEIR_OWN = /^(F\d+|Browser\w+|New|Open|Close|Save|Print|Find|Help)$/;
/** With the system's command key: editing and zoom. */
const SPARED = /^([acvxyz0+=_-]|Arrow\w+|Home|End|Backspace|Delete|Insert|Enter)$/;
const SPARED_WITH_SHIFT = /^([vz0+=_-]|Arrow\w+|Home|End|Backspace|Enter)$/;

/** Under a layout of another script, a browser goes by where the key lies. */
function nameOf({ key, code }: Key): string {
  if (key.length > 1) return key;
  return (key > '~' || code === 'Digit0' ? code.replace(/^(Key|Digit)/, '') : key).toLowerCase();
}

export function isBrowserKey(event: Key, { mac, devTools }: KeyRules): boolean {
  const { ctrlKey, altKey, metaKey, shiftKey } = event;
  const name = nameOf(event);
  const chord = ctrlKey || altKey || metaKey;
  if (devTools && (name === 'F12' || (chord && (shiftKey || altKey) && name === 'i'))) return false;
  if (!chord) {
    if (shiftKey) return name === 'Escape' || (name !== 'F10' && OF_THEIR_OWN.test(name));
    return name !== 'F11' && OF_THEIR_OWN.test(name);
  }
  // These write characters, or move the caret.
  if (event.getModifierState('AltGraph') || (mac && !metaKey)) return false;
  if (mac && (/^[qhm]$/.test(name) || (ctrlKey && name === 'f'))) return false;
  if (altKey || (metaKey && !mac)) return true;
  return !(shiftKey ? SPARED_WITH_SHIFT : SPARED).test(name);
}
