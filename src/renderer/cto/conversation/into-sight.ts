/** A `ref` for what comes up above the composer: in a low window not all of that fits at once. */
export const bringIntoSight = (element: HTMLElement | null) =>
  void element?.scrollIntoView({ block: 'nearest' });
