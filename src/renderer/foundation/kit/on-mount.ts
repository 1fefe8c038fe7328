/** Refs for what has just appeared. */

export const takeFocus = (element: HTMLElement | null): void => element?.focus();

/** For a notice that may lie far from what has caused it. */
export const comeIntoSight = (element: HTMLElement | null): void =>
  void element?.scrollIntoView?.({ block: 'nearest' });
