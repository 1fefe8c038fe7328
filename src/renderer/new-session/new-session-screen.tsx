/** Where a new session is written, for the draft it names. */
export const NewSessionScreen = (_props: { draftId: string }) => null;
