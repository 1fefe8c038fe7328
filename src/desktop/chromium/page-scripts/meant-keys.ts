/**
 * A widget may call `focus()` while somebody types elsewhere. Its content hears only keys that are meant for it, and
 * the focus goes back to where it was taken from.
 */

const UNASKED = 'brelo-unasked-focus';
/** From a press on the frame to the focus that it brings. */
const PRESS_MS = 1000;
const HEARD = ['keydown', 'keypress', 'keyup', 'beforeinput', 'input', 'compositionupdate'] as const;

/** In a frame, before its content listens. It is entered by a press on it, or by the Tab that leads into it. */
export function hearOnlyMeantKeys(): void {
  let isMeant = false;
  let pressed = -PRESS_MS;
  let tabBeganHere = false;
  const press = ({ isTrusted, timeStamp }: Event) => {
    if (!isTrusted) return;
    isMeant = true;
    pressed = timeStamp;
  };
  const guard = (event: Event) => {
    const isTab = event instanceof KeyboardEvent && event.key === 'Tab' && event.isTrusted;
    if (isTab && event.type === 'keyup' && !tabBeganHere) isMeant = true;
    if (isTab) tabBeganHere = event.type === 'keydown';
    if (isMeant || isTab) return;
    event.stopImmediatePropagation();
    event.preventDefault();
  };
  window.addEventListener('pointerdown', press, true);
  for (const type of HEARD) window.addEventListener(type, guard, true);
  window.addEventListener(
    'focus',
    ({ target, timeStamp }) => {
      if (target === window && timeStamp - pressed > PRESS_MS) window.parent.postMessage(UNASKED, '*');
    },
    true,
  );
  window.addEventListener(
    'blur',
    ({ target }) => {
      if (target === window) isMeant = false;
    },
    true,
  );
}

/** In the page. */
export function takeFocusBack(): void {
  let last: HTMLElement | undefined;
  let isTabbing = false;
  window.addEventListener(
    'focusin',
    ({ target }) => {
      if (target instanceof HTMLElement && !(target instanceof HTMLIFrameElement)) last = target;
    },
    true,
  );
  window.addEventListener('keydown', ({ key }) => (isTabbing = key === 'Tab'), true);
  window.addEventListener('message', ({ data, source }) => {
    if (data !== UNASKED || isTabbing) return;
    const { activeElement } = document;
    if (!(activeElement instanceof HTMLIFrameElement)) {
      // A hidden frame gets the keys, too, though nothing here shows it.
      window.focus();
    } else if (activeElement.contentWindow === source) {
      activeElement.blur();
      last?.focus({ preventScroll: true });
    }
  });
}
