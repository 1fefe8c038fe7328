/** Pairs this desktop with a box. */
export const Onboarding = (_props: { onDone: () => void }) => null;
