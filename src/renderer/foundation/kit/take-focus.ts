/**
 * The one way for a field that appears to take the focus: it leaves it where somebody is writing. Whoever has just
 * pressed a button or a shortcut has asked for the field, and gets it.
 */

import { useState } from 'react';

const TEXT_FIELDS =
  'textarea, [contenteditable="true"], input:not([type="checkbox"], [type="radio"], [type="button"])';

/** The user has gone into a field since they last asked for something. */
let isWriting = false;
/** When they last pressed a key in one. */
let lastKeyAt = Number.NEGATIVE_INFINITY;
/** The same without the keys that write nothing, such as the Alt that leads to another program. */
let lastWrittenAt = Number.NEGATIVE_INFINITY;

export const textFieldAt = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(TEXT_FIELDS) : null;

/** The text field that has the focus. */
export const focusedField = (): HTMLElement | null => textFieldAt(document.activeElement);

export const hasWords = (field: Element): boolean =>
  ('value' in field ? String(field.value) : field.textContent).trim() !== '';

/** Enter sends a field of one line. In a longer text its writer goes on. */
const endsWriting = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent, field: Element): boolean =>
  // AltGr writes letters.
  ((ctrlKey || metaKey) && !altKey) ||
  /^(Escape|F\d+)$/.test(key) ||
  (key === 'Enter' && field.matches('input'));

/** Returns a function that stops it. */
export function watchWriting(): () => void {
  const ending = new AbortController();
  const options = { capture: true, signal: ending.signal };
  window.addEventListener(
    'keydown',
    event => {
      const field = textFieldAt(event.target);
      if (field) lastKeyAt = performance.now();
      if (/^(Control|Shift|Alt|AltGraph|Meta|Tab)$/.test(event.key)) return;
      isWriting = field !== null && !endsWriting(event, field);
      if (isWriting) lastWrittenAt = performance.now();
    },
    options,
  );
  // A stray half of a double click is dropped as a "mousedown", and takes nobody out of their field.
  for (const type of ['mousedown', 'focusin'] as const) {
    window.addEventListener(
      type,
      ({ target }) => {
        isWriting = textFieldAt(target) !== null;
      },
      options,
    );
  }
  return () => ending.abort();
}

/** In a field that still shows. A palette that is closing is done with. */
export function isSomebodyWriting(): boolean {
  const field = focusedField();
  return (
    isWriting && field !== null && !field.closest('[data-closing]') && field.checkVisibility?.() !== false
  );
}

/**
 * Somebody has written in their field since this time, of `performance.now`, and goes on there: a click beside their
 * words leaves them in it.
 */
export function hasWrittenSince(time: number): boolean {
  if (lastWrittenAt <= time) return false;
  const field = focusedField();
  return field !== null && (hasWords(field) || isSomebodyWriting());
}

/** So long a writer may pause between two letters. */
const PAUSE_MS = 3000;

/**
 * They have just typed in their field, or it holds words: what takes the focus now swallows the rest of a sentence.
 * Words that were left there may not count, for something that its user waits for.
 */
export function isSomebodyInMidText(wordsCount = true): boolean {
  if (!isSomebodyWriting()) return false;
  if (performance.now() - lastKeyAt < PAUSE_MS) return true;
  // Those that stand there since an earlier window are nobody's sentence.
  return wordsCount && lastWrittenAt > Number.NEGATIVE_INFINITY && hasWords(document.activeElement!);
}

/** Fits a ref. */
export function takeFocus(element: HTMLElement | null): void {
  if (element && !isSomebodyWriting()) element.focus();
}

function selectAll(field: HTMLInputElement | null): void {
  field?.focus();
  field?.select();
}

/**
 * The ref of a field in which something gets another name: the old one is selected. Its row may be drawn anew while it is
 * being typed, or while its user writes elsewhere. Decided once: whoever writes the old name again on the way to a longer
 * one would lose it.
 */
export function useNameRef(isUntouched: boolean) {
  const [begin] = useState(() => (isUntouched ? selectAll : takeFocus));
  return begin;
}

/** For the ref of a card that a button far from it has opened: whoever pressed that by a key goes on in the card. */
export function takeKeys(card: HTMLElement | null): void {
  if (document.activeElement?.matches('button:focus-visible')) card?.focus();
}

let restedAt = Number.NEGATIVE_INFINITY;

/** For a field that its user has not gone into: so far nobody writes there. */
export function restIn(field: HTMLElement): void {
  field.focus();
  isWriting = false;
  restedAt = performance.now();
}

export const hasRestedSince = (time: number): boolean => restedAt >= time;
