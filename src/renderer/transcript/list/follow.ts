/** Whether a scrolling transcript keeps to its tail. Only the user's own upward scroll lets go of it. */

/** This close to the bottom counts as there. */
export const FOLLOW_THRESHOLD_PX = 2;
/** How long after the last wheel, key or touch a scroll still counts as the user's. */
const USER_SCROLL_INTENT_WINDOW_MS = 250;

export interface ScrollMetrics {
  scrollTop: number;
  scrollHeight: number;
  clientHeight: number;
}

const distanceFromTail = ({ scrollTop, scrollHeight, clientHeight }: ScrollMetrics): number =>
  scrollHeight - scrollTop - clientHeight;

export const isAtTail = (metrics: ScrollMetrics): boolean => distanceFromTail(metrics) <= FOLLOW_THRESHOLD_PX;

/** Undefined leaves the decision as it is. */
export function classifyFollowOnScroll(
  metrics: ScrollMetrics,
  previousTop: number,
  userIntends: boolean,
): boolean | undefined {
  if (isAtTail(metrics)) return true;
  return userIntends && metrics.scrollTop < previousTop ? false : undefined;
}

export function scrollElementToTail(scroller: Pick<Element, 'scrollTop' | 'scrollHeight'> | null): void {
  if (scroller) scroller.scrollTop = scroller.scrollHeight;
}

/** What the user's hands did last, changed in place. */
export interface UserScrollIntent {
  lastInputAt: number;
  pointerDown: boolean;
  pointerScrolled: boolean;
}

export const createUserScrollIntent = (): UserScrollIntent => ({
  lastInputAt: Number.NEGATIVE_INFINITY,
  pointerDown: false,
  pointerScrolled: false,
});

export const hasUserScrollIntent = (intent: UserScrollIntent, now: number): boolean =>
  intent.pointerDown || now - intent.lastInputAt <= USER_SCROLL_INTENT_WINDOW_MS;

export function releaseUserScrollIntent(intent: UserScrollIntent, now: number): void {
  if (intent.pointerScrolled) intent.lastInputAt = now;
  intent.pointerDown = false;
  intent.pointerScrolled = false;
}
