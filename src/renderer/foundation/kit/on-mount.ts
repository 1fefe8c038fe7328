/** For a notice that may lie far from what has caused it. */
export const comeIntoSight = (element: HTMLElement | null): void =>
  void element?.scrollIntoView?.({ block: 'nearest' });
