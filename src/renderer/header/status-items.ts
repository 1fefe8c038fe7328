/** Which of the session header's items show, and which go into its overflow menu. */

import type { ReactNode } from 'react';

export interface StatusItem {
  id: string;
  /** The higher, the longer it stays in the bar. */
  priority: number;
  control: ReactNode;
}

/** Items of this priority or more never leave the header by themselves. */
const STATUS_NEVER_AUTO_HIDE = 80;
/** Widths in pixels, and the priority that goes below the wider one. */
const STATUS_CUT_560 = 560;
const STATUS_CUT_420 = 420;
const STATUS_CUT_HIDE_BELOW_560 = 60;

function overflowFor({ priority }: Pick<StatusItem, 'priority'>, containerWidth: number): boolean {
  if (priority >= STATUS_NEVER_AUTO_HIDE || containerWidth >= STATUS_CUT_560) return false;
  return containerWidth < STATUS_CUT_420
    ? priority <= STATUS_CUT_HIDE_BELOW_560
    : priority < STATUS_CUT_HIDE_BELOW_560;
}

export function selectStatusItems<I extends Omit<StatusItem, 'control'>>(
  items: readonly I[],
  containerWidth: number,
  hiddenIds: readonly string[],
): { visible: I[]; overflow: I[] } {
  const wanted = items.filter(({ id }) => !hiddenIds.includes(id));
  return {
    visible: wanted.filter(item => !overflowFor(item, containerWidth)),
    overflow: wanted.filter(item => overflowFor(item, containerWidth)),
  };
}
