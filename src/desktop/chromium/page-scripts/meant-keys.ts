/**
 * A widget may call `focus()` while somebody types elsewhere. Its content hears only keys that are meant for it, and
 * the focus goes back to where it was taken from.
 */

const UNASKED = 'brelo-unasked-focus';
/** A frame that loses the focus asks where it went: out of the whole window, or elsewhere in it. */
const LEFT = 'brelo-focus-left';
const OUT = 'brelo-focus-out';
const ELSEWHERE = 'brelo-focus-elsewhere';
/** The focus came by the Tab key, whose end a busy page may have kept from the frame. */
const TABBED = 'brelo-focus-tabbed';
/** From a press on the frame to the focus that it brings. */
const PRESS_MS = 1000;
const HEARD = ['keydown', 'keypress', 'keyup', 'beforeinput', 'input', 'compositionupdate'] as const;

/** In a frame, before its content listens. It is entered by a press on it, or by the Tab that leads into it. */
export function hearOnlyMeantKeys(): void {
  let isMeant = false;
  /** Somebody was at work here when the focus went. */
  let isLeaving = false;
  /** They went to another window, and find the focus here again, though it may come and go a few times. */
  let isAwaited = false;
  let pressed = -PRESS_MS;
  let tabBeganHere = false;
  const press = ({ isTrusted, timeStamp }: Event) => {
    if (!isTrusted) return;
    isMeant = true;
    isAwaited = false;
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
      if (target !== window) return;
      if (isAwaited) isMeant = true;
      else if (timeStamp - pressed > PRESS_MS) window.parent.postMessage(UNASKED, '*');
    },
    true,
  );
  window.addEventListener(
    'blur',
    ({ target }) => {
      if (target !== window) return;
      isLeaving = isMeant;
      isMeant = false;
      // A press brings the focus once.
      pressed = -PRESS_MS;
      window.top?.postMessage(LEFT, '*');
    },
    true,
  );
  window.addEventListener(
    'message',
    event => {
      const { data, source, isTrusted } = event;
      if (!isTrusted || source !== window.top || ![OUT, ELSEWHERE, TABBED].includes(data)) return;
      event.stopImmediatePropagation();
      if (data === TABBED) isMeant = true;
      else if (isAwaited && data === ELSEWHERE) isMeant = false;
      isAwaited = data === OUT && (isAwaited || isLeaving);
      isLeaving = false;
    },
    true,
  );
}

/** In the page. */
export function takeFocusBack(): void {
  let last: HTMLElement | undefined;
  /** The latest key, if it was a Tab and has led to nothing in the page itself. */
  let tab: KeyboardEvent | undefined;
  window.addEventListener(
    'focusin',
    ({ target }) => {
      if (!(target instanceof HTMLElement) || target instanceof HTMLIFrameElement) return;
      last = target;
      tab = undefined;
      for (let at = 0; at < window.length; at++) window[at]?.postMessage(ELSEWHERE, '*');
    },
    true,
  );
  window.addEventListener('keydown', event => (tab = event.key === 'Tab' ? event : undefined), true);
  window.addEventListener('message', ({ data, source }) => {
    const answer = (word: string) => source?.postMessage(word, { targetOrigin: '*' });
    const { activeElement } = document;
    const isHere = activeElement instanceof HTMLIFrameElement && activeElement.contentWindow === source;
    if (data === LEFT && !document.hasFocus()) answer(OUT);
    else if (data === LEFT && !isHere) answer(ELSEWHERE);
    if (data !== UNASKED) return;
    if (!(activeElement instanceof HTMLIFrameElement)) {
      // A hidden frame gets the keys, too, though nothing here shows it.
      window.focus();
    } else if (isHere) {
      if (tab && !tab.defaultPrevented) return answer(TABBED);
      activeElement.blur();
      last?.focus({ preventScroll: true });
    }
  });
}
