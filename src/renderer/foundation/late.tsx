/** Code that the first frame can do without. */
import { type ComponentType, type ReactNode, useState } from 'react';
import { create } from 'zustand';

interface Late<Props> {
  (props: Props): ReactNode;
  /** Fetches the code ahead of its first use. */
  fetch: () => void;
}

/**
 * Draws nothing until the view's code is there, and throws when it can't be had. Not by `lazy` and `Suspense`: React
 * holds back what follows a fallback for 300 ms.
 */
export function late<Props extends object>(load: () => Promise<ComponentType<Props>>): Late<Props> {
  const useCode = create<{ View?: ComponentType<Props>; failure?: unknown }>(() => ({}));
  let asked = false;
  function fetch(): void {
    if (asked) return;
    asked = true;
    load().then(
      View => useCode.setState({ View }),
      failure => useCode.setState({ failure }),
    );
  }
  function LateView(props: Props): ReactNode {
    const { View, failure } = useCode();
    if (failure) throw failure;
    if (View) return <View {...props} />;
    fetch();
    return null;
  }
  return Object.assign(LateView, { fetch });
}

/** For a late view that stays mounted so that it can animate out: true from its first opening on. */
export function useEverOpened(open: boolean): boolean {
  const [opened, setOpened] = useState(open);
  if (open && !opened) setOpened(true);
  return open || opened;
}
