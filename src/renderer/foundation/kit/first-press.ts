import type { MouseEvent } from 'react';

/** For `onClickCapture`: the second press of a double click was meant for the button that stood here before. */
export function onlyFirstPress(event: MouseEvent): void {
  if (event.detail > 1) event.stopPropagation();
}
