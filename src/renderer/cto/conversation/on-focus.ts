/** For `useRead`'s `changes`: whoever comes back to the window wants to see how things stand now. */
export function onComingBack(_api: unknown, changed: () => void) {
  window.addEventListener('focus', changed);
  document.addEventListener('visibilitychange', changed);
  return [
    () => window.removeEventListener('focus', changed),
    () => document.removeEventListener('visibilitychange', changed),
  ];
}
