import type { KeyboardEvent } from 'react';

/** An Enter that is still held from before answers nothing. */
export function dropHeldEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter' || !event.repeat) return;
  event.preventDefault();
  event.stopPropagation();
}
