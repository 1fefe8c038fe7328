/** For `useRead`'s `changes`: whoever comes back to the window wants to see how things stand now. */
export function onWindowFocus(_api: unknown, changed: () => void) {
  window.addEventListener('focus', changed);
  return [() => window.removeEventListener('focus', changed)];
}
