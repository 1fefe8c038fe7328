/**
 * What somebody is writing belongs to a place, not to a view: it stays until it is sent or meant to be thrown away, for
 * as long as the page lives. It is stored nowhere: whoever closes the window over it is asked. A secret or a key is never
 * kept here. Composers have `composer/writing.ts`, which also holds files.
 */
import { useCallback, useMemo } from 'react';
import { create } from 'zustand';
import { isEqual } from '../rules/keep-same.ts';
import { ofBox } from './box-left.ts';
import { holdWindowWhile } from './unsent.ts';

const useTexts = ofBox(create<Readonly<Record<string, unknown>>>(() => ({})));
/** What stood in a field when somebody last wrote there. */
const before = ofBox(new Map<string, unknown>());

export interface Writing<T> {
  /** What was written, else what stands there untouched. */
  value: T;
  /** A field that nobody has changed sends nothing. */
  isChanged: boolean;
  change: (next: T) => void;
  /** After it was sent, or by a meant Cancel. With what was sent: whatever was written since then stays. */
  forget: (sent?: T) => void;
}

/** `place` names the thing and the field, as in "routine r1, memory". */
export function useWriting<T>(place: string, untouched: T): Writing<T> {
  const held = useTexts(texts => texts[place]) as T | undefined;
  const change = useCallback(
    (next: T) => {
      before.set(place, untouched);
      useTexts.setState({ [place]: next });
    },
    [place, untouched],
  );
  const forget = useCallback(
    (sent?: T) => {
      if (sent === undefined || useTexts.getState()[place] === sent)
        useTexts.setState({ [place]: undefined });
    },
    [place],
  );
  return useMemo(
    () => ({ value: held ?? untouched, isChanged: held !== undefined, change, forget }),
    [held, untouched, change, forget],
  );
}

/** Also a choice, or a field that is only open: for a restart that comes by itself. */
export const isAnythingWritten = (): boolean =>
  Object.values(useTexts.getState()).some(
    text => text !== undefined && !(Array.isArray(text) && text.length === 0),
  );

/** Without the sets: what was chosen on a card is no text. */
const wordsIn = (value: unknown): unknown =>
  JSON.parse(JSON.stringify(value ?? null, (_, part) => (part instanceof Set ? null : part)));

// Nobody is asked for a field that was emptied again.
holdWindowWhile(() =>
  [...before].some(
    ([place, untouched]) => !isEqual(wordsIn(writtenAt(place) ?? untouched), wordsIn(untouched)),
  ),
);

/** For an object that sends a text whether or not its view is there. Undefined where nothing was written. */
export const writtenAt = <T>(place: string): T | undefined => useTexts.getState()[place] as T | undefined;

export const keepWriting = (place: string, text: unknown): void => useTexts.setState({ [place]: text });

/** For whoever ends a text from outside its view. */
export const forgetWriting = (place: string): void => useTexts.setState({ [place]: undefined });

/** For whoever takes a text elsewhere. */
export function takeWriting<T>(place: string): T | undefined {
  const held = useTexts.getState()[place] as T | undefined;
  if (held !== undefined) forgetWriting(place);
  return held;
}
