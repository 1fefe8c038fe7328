/** The place of the work inbox: issues, reviews and red checks that wait for the user. */
export const InboxPalette = (_props: { onClose: () => void }) => null;
