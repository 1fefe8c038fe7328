/** The place of the list of conversations that a limit stopped. */
export const UsageResumeModal = (_props: { open: boolean; onClose: () => void }) => null;
