import type { CtoState } from '../../shared/box-services.ts';

export interface CtoPanelProps {
  state: CtoState | null;
  onOpenSession: (sessionId: string) => void;
  /** False when no chat is active to show them in. */
  onOpenSecrets: (key?: string) => boolean;
}

/** The overseeing agent's place in the window. */
export const CtoPanel = (_props: CtoPanelProps) => null;
