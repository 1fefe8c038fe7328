import type { Ref } from 'react';
import type { CtoState } from '../../../shared/box-services.ts';

/** What the window's shortcuts ask of the sidebar. */
export interface SidebarHandle {
  openNewProject(): void;
  openNewSessionInActive(): void;
  openPalette(): void;
}

export interface SidebarProps {
  ref?: Ref<SidebarHandle>;
  hidden: boolean;
  onOpenSettings: () => void;
  onNewProject: () => void;
  onNewSessionInProject: (project: string) => void;
  onOpenResumeModal: () => void;
  onOpenCto: () => void;
  ctoState: CtoState | null;
  onOpenRoutines: () => void;
  routinesBadge: { needsYou: number; unread: number };
  routinesOpen: boolean;
}

export const Sidebar = (_props: SidebarProps) => null;
