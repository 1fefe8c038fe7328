import type { ReactNode } from 'react';

export interface ExplorerSplitProps {
  sessionId: string;
  cwd: string;
  active: boolean;
  children: ReactNode;
}

/** Puts the file explorer beside a chat, once there is one. */
export const ExplorerSplit = ({ children }: ExplorerSplitProps) => children;
