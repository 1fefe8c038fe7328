/**
 * Which of the screens that the sidebar leads to are there. A way to a screen that isn't stays away; whoever
 * builds the screen turns its word.
 */
export const BUILT = {
  cto: false,
  routines: false,
  settings: false,
  usageResume: false,
  inbox: false,
};
