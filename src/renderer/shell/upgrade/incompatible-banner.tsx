/*
 * Takes the compatibility card and a dismiss callback, and draws nothing.
 */
import type { CompatibilityCard } from './compatibility.ts';

export const IncompatibleBanner = (_props: { card: CompatibilityCard; onDismiss: () => void }) => null;
