/** As in the desktop's own fields, the caret stops blinking when nobody types: each blink wakes four processes. */

const BLINKS_MS = 10_000;

export function restCaret(): void {
  let timer: number | undefined;
  let resting: Animation | undefined;
  const rest = () => {
    // An animation that is over changes one style without touching the page's own.
    resting = document.activeElement?.animate({ caretAnimation: 'manual' }, { fill: 'forwards' });
  };
  const wake = () => {
    resting?.cancel();
    resting = undefined;
    clearTimeout(timer);
    timer = window.setTimeout(rest, BLINKS_MS);
  };
  for (const type of ['focus', 'keydown', 'pointerdown']) window.addEventListener(type, wake, true);
}
