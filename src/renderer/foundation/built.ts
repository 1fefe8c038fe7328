/**
 * Which of the page's screens are there. A way to a screen that isn't stays away; whoever builds the screen turns
 * its word.
 */
export const BUILT = {
  cto: false,
};
