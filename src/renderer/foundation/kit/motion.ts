/** The page's motion scale, in seconds; the style sheet has the same values in --motion-*. */
export const MOTION_FAST = 0.12;
export const MOTION_BASE = 0.2;
export const MOTION_SLOW = 0.3;
export const MOTION_EASE = [0.22, 1, 0.36, 1] as const;

/** For a transcript row that arrives while its view is shown. */
export const MESSAGE_IN_ENTER = {
  initial: { opacity: 0, y: 12 },
  animate: { opacity: 1, y: 0 },
  transition: { duration: MOTION_SLOW, ease: MOTION_EASE },
};
