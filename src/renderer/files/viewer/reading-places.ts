/** Where its reader was in each file that an explorer leads back to: by Back, or from a visit to another chat. */
import { useLayoutEffect } from 'react';
import type { FileTarget } from '../../foundation/explorer-layout.ts';

interface ReadingPlace {
  /** In the rendered page, in px from its top. */
  page?: number;
  /** In the source: the first line in sight, and how far it has scrolled out, in px. */
  line?: { number: number; hidden: number };
}

/** The history holds on to its targets. A link that is opened anew makes another, which starts at its own line. */
const places = new WeakMap<FileTarget, ReadingPlace>();

export const placeIn = (file: FileTarget): ReadingPlace => places.get(file) ?? {};

export const keepPlace = (file: FileTarget, place: ReadingPlace): void =>
  void places.set(file, { ...placeIn(file), ...place });

/** Takes the reader of a rendered page to their place or, when they are new, to `start`. */
export function usePagePlace(page: () => HTMLElement, file: FileTarget, start: () => void): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: each target has one place.
  useLayoutEffect(() => {
    const element = page();
    const held = placeIn(file).page;
    if (held === undefined) start();
    else element.scrollTop = held;
    const keep = () => keepPlace(file, { page: element.scrollTop });
    element.addEventListener('scroll', keep, { passive: true });
    return () => element.removeEventListener('scroll', keep);
  }, [file]);
}
