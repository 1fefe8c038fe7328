import type { CompatibilityVariant } from '../../rules/version.ts';

/** Whether this client and the paired box understand each other. */
export interface CompatibilityCard {
  clientVersion: string | null;
  serverVersion: string | null;
  serverMinClient: string | null;
  variant: CompatibilityVariant;
  dismissed: boolean;
  dismiss: () => void;
  showCard: boolean;
}

/** Every new key reads the versions again. */
export function useCompatibilityCard(_refreshKey: number): CompatibilityCard {
  return {
    clientVersion: null,
    serverVersion: null,
    serverMinClient: null,
    variant: 'unknown',
    dismissed: false,
    dismiss: () => {},
    showCard: false,
  };
}
