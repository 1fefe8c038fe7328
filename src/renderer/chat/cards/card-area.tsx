/**
 * The keyboard's way between the composer's field and the cards above it. Shift+Tab can't be that way, since it
 * switches plan mode there: so Tab leads from the field through the cards, and then on to what follows the field.
 */
import {
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
} from 'react';
import type { ComposerController, ComposerFields } from '../../composer/controller.ts';
import { firstFocusable, leavesByTab } from '../../foundation/kit/focus-trap.ts';
import { PANE } from '../../foundation/kit/panes.ts';
import { READ_FIRST } from '../../foundation/kit/stray-presses.ts';
import { focusedField } from '../../foundation/kit/take-focus.ts';

/** Marks a card on which the agent is answered. */
export const ASKS = { ...READ_FIRST, 'data-asks': '', tabIndex: -1 };

/** Those with something to press in them. Other chats are there too, but hidden. */
const shown = (selector: string): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>(selector)].filter(
    element => element.checkVisibility?.() !== false && firstFocusable(element),
  );
const shownAreas = () => shown('[data-card-area]');

const hasModifier = ({ shiftKey, altKey, ctrlKey, metaKey }: KeyPress) =>
  shiftKey || altKey || ctrlKey || metaKey;
type KeyPress = Pick<globalThis.KeyboardEvent, 'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey'>;

/**
 * From an empty composer Tab leads into the cards, and Enter to one that asks. Enter lands on the card and on none of
 * its buttons, so that no key of somebody who types on allows anything. Out of a half-written message Tab leads to
 * "Send", as everywhere.
 */
export function useKeysIntoCards(composer: ComposerController): void {
  useEffect(() => {
    const { inputRef } = composer;
    const isEmpty = () => !inputRef.current?.value.trim() && composer.fields.attachments.length === 0;
    /** Tab was pressed before the box had told its commands. The next one leaves the field. */
    let awaited: ComposerFields['typeahead'] = null;
    const isPlain = (event: globalThis.KeyboardEvent, key: string) =>
      event.key === key &&
      event.target === inputRef.current &&
      !event.isComposing &&
      !event.repeat &&
      !hasModifier(event);
    const onEnter = (event: globalThis.KeyboardEvent) => {
      if (!isPlain(event, 'Enter') || !isEmpty()) return;
      const [card] = shown('[data-asks]');
      if (!card) return;
      event.preventDefault();
      card.focus({ preventScroll: true });
      card.scrollIntoView({ block: 'nearest' });
      // One that is higher than its room is read from the top.
      card.firstElementChild?.scrollIntoView({ block: 'nearest' });
    };
    const onTab = (event: globalThis.KeyboardEvent) => {
      if (!isPlain(event, 'Tab') || event.defaultPrevented) return;
      const { typeahead, commands } = composer.fields;
      const isEarly = typeahead?.mode === 'command' && commands === null && awaited !== typeahead;
      const [area] = !isEarly && isEmpty() ? shownAreas() : [];
      if (isEarly) awaited = typeahead;
      if (isEarly || area) event.preventDefault();
      if (area) firstFocusable(area)?.focus();
    };
    // Enter is looked at before the field sends and is empty; Tab after the field has had its use of it.
    document.addEventListener('keydown', onEnter, true);
    document.addEventListener('keydown', onTab);
    return () => {
      document.removeEventListener('keydown', onEnter, true);
      document.removeEventListener('keydown', onTab);
    };
  }, [composer]);
}

/** When the transcript is drawn anew, so are the cards in it: whoever wrote on one goes on at the same letter. */
function goOnIn(left: HTMLInputElement): void {
  const { ariaLabel, value, selectionStart, selectionEnd } = left;
  const cardOf = (field: Element) => field.closest('[data-asks]')?.textContent;
  const fields = shownAreas().flatMap(area => [...area.querySelectorAll('input')]);
  const field = fields.find(
    each => each.ariaLabel === ariaLabel && each.value === value && cardOf(each) === cardOf(left),
  );
  field?.focus();
  field?.setSelectionRange(selectionStart, selectionEnd);
}

interface CardAreaProps extends Pick<ComposerController, 'inputRef'> {
  className?: string;
  children?: ReactNode;
}

/** Around cards that can be used. It has to be drawn again, or go, whenever one of them leaves. */
export function CardArea({ inputRef, className, children }: CardAreaProps) {
  const holdsFocus = useRef(false);

  // An answered card takes the focus along: the user goes on in the field.
  const leave = useEffectEvent(() => {
    if (holdsFocus.current) inputRef.current?.focus();
    holdsFocus.current = false;
  });
  useLayoutEffect(() => {
    const focused = document.activeElement;
    if (focused === document.body || focused?.closest('[inert]')) leave();
  });
  useLayoutEffect(
    () => () => {
      const field = holdsFocus.current ? focusedField() : null;
      leave();
      if (field) queueMicrotask(() => goOnIn(field as HTMLInputElement));
    },
    [],
  );

  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    const { key, target, currentTarget, nativeEvent } = event;
    const field = inputRef.current;
    const isInside = currentTarget.contains(target as Node);
    if (!field || !isInside || event.defaultPrevented || nativeEvent.isComposing) return;
    if (key === 'Escape') {
      event.preventDefault();
      field.focus();
    } else if (key === 'Tab') {
      // The key itself then goes on from the field.
      if (!event.shiftKey && leavesByTab(event, currentTarget) && shownAreas().at(-1) === currentTarget) {
        field.focus();
      }
    }
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only leads the keys that its controls leave over.
    <div
      data-card-area=""
      {...PANE}
      className={className}
      onFocus={() => {
        holdsFocus.current = true;
      }}
      onBlur={() => {
        holdsFocus.current = false;
      }}
      onKeyDown={onKeyDown}
    >
      {children}
    </div>
  );
}
